/*
 * Turns a model's limits and the author's setting into the token amounts that steer a
 * conversation, and refuses a prompt that is too large for them. The limits give a hard limit, the
 * setting caps it to the working budget, and the other thresholds are shares of that. The prompt
 * check resolves the model's capabilities, takes the working budget and compares nine tenths of it
 * with an estimate of message and attachments.
 */
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { estimateAttachmentTokens, estimateTextTokens } from "@/domain/conversation/token-estimate";
import { type AppError, QuillmereError } from "@/domain/core/app-error";
import { type CapabilityQuery, resolveModelCapabilities } from "./capabilities";
import { formatContextTokens } from "./context-format";

/** How much of a conversation goes to a model, in tokens. */
export interface ContextBudget {
  /** The most that a request may take: the window less room for the reply and a safety margin. */
  readonly hardLimit: number;
  /** What takes effect: the author's setting, unless the model can't hold that much. */
  readonly working: number;
  /** With compaction switched off, older turns are dropped down to this. */
  readonly pruneAt: number;
  readonly summarizeAt: number;
  /** How much of the recent turns stays verbatim beside a summary. */
  readonly keepRecentTokens: number;
  /**
   * At most 6144 and at least 128; the minimum holds even when the model's reply limit is lower.
   */
  readonly summaryTargetTokens: number;
  readonly rehydrateTokens: number;
}

export interface ConversationPrompt {
  readonly message: string;
  readonly attachments?: readonly PromptAttachment[] | undefined;
}

/**
 * Both fallbacks also stand in for a limit of 0 or less, not just for an absent one.
 */
const FALLBACK_CONTEXT_WINDOW = 128_000;
const FALLBACK_MAX_TOKENS = 16_384;
const MIN_SHARE_TOKENS = 128;

export function resolveContextBudget(
  { contextWindow = 0, maxTokens = 0 }: { contextWindow?: number; maxTokens?: number },
  { budgetTokens }: { readonly budgetTokens: number },
): ContextBudget {
  const window = contextWindow > 0 ? contextWindow : FALLBACK_CONTEXT_WINDOW;
  const output = maxTokens > 0 ? maxTokens : FALLBACK_MAX_TOKENS;
  // A quarter of the window caps the reserve, so a small window isn't eaten up by a large reply
  // limit: a window of 1000 with replies of 16,384 reserves 250.
  const replyReserve = Math.min(output, 32_768, Math.floor(window * 0.25));
  // Five percent, which reaches its cap of 8000 at a window of 160,000.
  const safetyReserve = Math.min(8000, Math.floor(window * 0.05));
  const hardLimit = Math.max(1, window - replyReserve - safetyReserve);
  const working = Math.min(budgetTokens, hardLimit);
  // Shares are taken from the working budget, so lowering the setting moves the thresholds even
  // when the window is large.
  const share = (ratio: number) => Math.floor(working * ratio);
  return {
    hardLimit,
    working,
    pruneAt: share(0.5),
    summarizeAt: share(0.8),
    keepRecentTokens: Math.max(MIN_SHARE_TOKENS, share(0.25)),
    summaryTargetTokens: Math.max(MIN_SHARE_TOKENS, Math.min(6144, output, share(0.15))),
    rehydrateTokens: Math.min(10_000, share(0.06)),
  };
}

export function modelWorkingBudget(model: CapabilityQuery, budgetTokens: number): number {
  return resolveContextBudget(resolveModelCapabilities(model), { budgetTokens }).working;
}

export function assertConversationPromptBudget(
  prompt: ConversationPrompt,
  model: CapabilityQuery,
  budgetTokens: number,
): void {
  const error = conversationPromptBudgetError(prompt, modelWorkingBudget(model, budgetTokens));
  if (error) throw new QuillmereError(error.code, error.message);
}

/**
 * Returns the error for the caller to throw. An estimate equal to the limit still passes.
 */
function conversationPromptBudgetError(
  prompt: ConversationPrompt,
  working: number,
): AppError | undefined {
  const estimate = estimateConversationPromptTokens(prompt);
  const limit = conversationPromptTokenLimit(working);
  if (estimate <= limit) return undefined;
  return {
    code: "configuration",
    message:
      `消息和附件约 ${formatContextTokens(estimate)} token，` +
      `超过当前可用的 ${formatContextTokens(limit)} token。` +
      `已按压缩上下文上限 ${formatContextTokens(working)} token 预留 10% 余量，请缩短内容或调整设置。`,
  };
}

function estimateConversationPromptTokens(prompt: ConversationPrompt): number {
  // The trimmed message is the starting value, so a prompt without attachments costs just its
  // text.
  return (prompt.attachments ?? []).reduce(
    (sum, attachment) => sum + estimateAttachmentTokens(attachment),
    estimateTextTokens(prompt.message.trim()),
  );
}

/**
 * Rounds down: nine tenths of 105,216 is 94,694.4, so 94,694 tokens are allowed.
 */
function conversationPromptTokenLimit(working: number): number {
  return Math.floor(working * 0.9);
}
