import type { ToolDeclaration } from "@/agent/transport/messages/message";
import type { ModelRunSettings } from "@/agent/transport/providers/request-options";
import type { ContextCompactionRun } from "@/domain/agent/run-request";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import {
  fitHistoryAttachments,
  historyAttachmentsFit,
} from "@/domain/conversation/attachments/history";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  coveredMessagesFingerprint,
  restoreConversationContext,
  withCheckpoint,
} from "@/domain/conversation/compaction/checkpoints";
import {
  type ConversationCheckpoint,
  conversationCheckpointSchema,
} from "@/domain/conversation/compaction/context-compaction";
import type { ContextCompactionEvent } from "@/domain/conversation/compaction/records";
import {
  estimateChatMessagesTokens,
  estimateChatMessageTokens,
  estimateTextTokens,
} from "@/domain/conversation/token-estimate";
import { fitCompleteTurns } from "@/domain/conversation/turns";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import { type ContextBudget, resolveContextBudget } from "@/domain/models/context-budget";
import type { CustomModelConfig } from "@/domain/models/settings";
import { summarizeConversation } from "./summarize";
import { failIfStopped } from "./summary-failure";
import { type ApiKeyLookup, resolveSummaryModel, type SummaryModel } from "./summary-model";
import type { SummaryRuntime } from "./summary-request";
import type { ContextTaskKind } from "./task-kind";

type Messages = readonly ChatMessage[];

export interface ContextPreparation
  extends Pick<SummaryRuntime, "platform" | "usage" | "module" | "diagnostic"> {
  /** Oldest first, without the checkpoint. */
  readonly history: Messages;
  readonly contextCompaction?: ContextCompactionRun | undefined;
  readonly model: CustomModelConfig;
  readonly runSettings: ModelRunSettings;
  readonly attachments?: readonly PromptAttachment[] | undefined;
  /** By `estimateFixedTokens`: for the system prompt, the tools and the new prompt. */
  readonly fixedTokens: number;
  readonly runId: string;
  readonly task: ContextTaskKind;
  readonly secrets: ApiKeyLookup;
  readonly signal: AbortSignal;
}

interface Compaction extends ContextPreparation {
  readonly contextCompaction: ContextCompactionRun;
  readonly budget: ContextBudget;
  readonly previous: ConversationCheckpoint | undefined;
  readonly tokensBefore: number;
}

/**
 * Returns the messages with which a run starts, after summarising the older ones if there are too
 * many. It goes on only when its next event is asked for, so the consumer can store a checkpoint
 * before anything is built on it.
 */
export async function* prepareContext<Event>(
  input: ContextPreparation,
  toEvent: (progress: ContextCompactionEvent) => Event,
): AsyncGenerator<Event, Messages> {
  const { history, contextCompaction, attachments = [], signal } = input;
  if (!contextCompaction) return history;
  const { settings, sourceMessages } = contextCompaction;
  const budget = resolveContextBudget(resolveModelCapabilities(input.model), settings);
  const previous = restoreConversationContext(sourceMessages).checkpoint;
  const unchanged = withCheckpoint(history, previous);
  const tokensBefore = requestTokens(unchanged, input);
  const compaction = { ...input, contextCompaction, budget, previous, tokensBefore };

  const isTooLong =
    tokensBefore >= budget.summarizeAt || !historyAttachmentsFit(history, attachments);
  // A shorter history, as of a new chat whose work takes most of the room, would gain nothing.
  const canShrink = estimateChatMessagesTokens(history) > budget.summaryTargetTokens;
  if (settings.enabled && isTooLong && canShrink) {
    for (const run of summaryAttempts(compaction)) {
      const summarized = yield* compact({ ...compaction, contextCompaction: run }, toEvent);
      failIfStopped(signal);
      if (summarized) return summarized;
    }
  }
  if (fits(unchanged, compaction)) return unchanged;
  return yield* omitOldestTurns(compaction, toEvent);
}

/** When the model chosen for summaries fails, the run's own has a try. */
function summaryAttempts({
  model,
  contextCompaction,
}: Compaction): readonly ContextCompactionRun[] {
  const { summaryModel, ...run } = contextCompaction;
  const hasOther = summaryModel !== undefined && summaryModel.id !== model.id;
  return hasOther
    ? [contextCompaction, { ...run, summaryModelFallback: true }]
    : [contextCompaction];
}

const WAY_OUT = "可在“设置 · 上下文压缩”中更换摘要模型，或关闭“自动压缩上下文”。";

/** Reports its start and its end. Returns nothing when no summary could be made. */
async function* compact<Event>(
  compaction: Compaction,
  toEvent: (progress: ContextCompactionEvent) => Event,
): AsyncGenerator<Event, Messages | undefined> {
  const { contextCompaction, model, secrets, signal, platform, tokensBefore } = compaction;
  let fallback = contextCompaction.summaryModelFallback === true;
  const progress = (step: Omit<ContextCompactionEvent, "reason">) =>
    toEvent({
      reason: "threshold",
      level: "summary",
      tokensBefore,
      ...(fallback && { summaryModelFallback: true }),
      ...step,
    });

  yield progress({ phase: "started" });
  let checkpoint: ConversationCheckpoint;
  let messages: Messages;
  try {
    failIfStopped(signal);
    const { older, kept } = splitHistory(compaction);
    const chosen = contextCompaction.summaryModel;
    const writer = await resolveSummaryModel(model, chosen, secrets, signal, platform.clock);
    fallback ||= writer.fallback;
    checkpoint = createCheckpoint(await summarize(older, writer, compaction), kept, compaction);
    messages = assertFits(withCheckpoint(kept, checkpoint), compaction);
    if (requestTokens(messages, compaction) >= tokensBefore) {
      throw new QuillmereError("configuration", "摘要没有释放上下文空间。原上下文已保留。");
    }
  } catch (failure) {
    const errorMessage = toAppError(failure).message + (signal.aborted ? "" : WAY_OUT);
    yield progress({ phase: "failed", errorMessage });
    return undefined;
  }
  const tokensAfter = requestTokens(messages, compaction);
  yield progress({ phase: "completed", checkpoint, tokensAfter });
  return messages;
}

/** Without a summary, the conversation goes on with its newest turns. */
async function* omitOldestTurns<Event>(
  compaction: Compaction,
  toEvent: (progress: ContextCompactionEvent) => Event,
): AsyncGenerator<Event, Messages> {
  const { history, previous, attachments = [], budget, tokensBefore } = compaction;
  const room = budget.hardLimit - requestTokens(withCheckpoint([], previous), compaction);
  const newest = fitCompleteTurns(history, Math.min(room, budget.pruneAt));
  const kept = fitHistoryAttachments(newest, attachments);
  const messages = assertFits(withCheckpoint(kept, previous), compaction);
  const omittedTurns = (history.length - kept.length) / 2;
  const tokensAfter = requestTokens(messages, compaction);
  yield toEvent({
    phase: "completed",
    reason: "threshold",
    level: "prune",
    tokensBefore,
    tokensAfter,
    omittedTurns,
  });
  return messages;
}

/** The kept turns take at most half of the history, so there is always something to summarise. */
function splitHistory({ history, budget }: Compaction): { older: Messages; kept: Messages } {
  const half = Math.floor(estimateChatMessagesTokens(history) / 2);
  const kept = fitCompleteTurns(history, Math.min(budget.keepRecentTokens, half));
  return { older: history.slice(0, history.length - kept.length), kept };
}

async function summarize(
  messages: Messages,
  { model: config, apiKey }: SummaryModel,
  compaction: Compaction,
): Promise<string> {
  const { platform, usage, module, diagnostic, task, signal } = compaction;
  const settings = config.id === compaction.model.id ? compaction.runSettings : undefined;
  const summary = await summarizeConversation({
    runtime: { platform, config, apiKey, settings, usage, module, diagnostic },
    messages,
    previousSummary: compaction.previous?.summary,
    task,
    targetTokens: compaction.budget.summaryTargetTokens,
    signal,
  });
  failIfStopped(signal);
  return summary;
}

/** When nothing is kept, the boundary is this run's own prompt, which follows all source messages. */
function createCheckpoint(
  summary: string,
  [firstKept]: Messages,
  { contextCompaction: { sourceMessages }, runId, tokensBefore, platform }: Compaction,
): ConversationCheckpoint {
  const boundary = firstKept
    ? sourceMessages.findIndex(({ id }) => id === firstKept.id)
    : sourceMessages.length;
  if (boundary < 0) throw new QuillmereError("protocol", "上下文边界已变化，原上下文已保留。");
  return parse(conversationCheckpointSchema, {
    summary,
    ...(firstKept && firstKept.runId === undefined
      ? { firstKeptCreatedAt: firstKept.createdAt }
      : { firstKeptRunId: firstKept?.runId ?? runId }),
    tokensBefore,
    createdAt: new Date(platform.clock.now()).toISOString(),
    coveredFingerprint: coveredMessagesFingerprint(sourceMessages.slice(0, boundary)),
  });
}

function assertFits(messages: Messages, compaction: Compaction): Messages {
  if (fits(messages, compaction)) return messages;
  throw new QuillmereError(
    "configuration",
    "当前上下文仍超过模型或附件容量，压缩未能释放足够空间。请缩小本轮内容或选择更大窗口的模型；原会话已保留。",
  );
}

function fits(messages: Messages, compaction: Compaction): boolean {
  const { budget, attachments = [] } = compaction;
  const fitsWindow = requestTokens(messages, compaction) <= budget.hardLimit;
  return fitsWindow && historyAttachmentsFit(messages, attachments);
}

function requestTokens(messages: Messages, { fixedTokens }: ContextPreparation): number {
  return fixedTokens + estimateChatMessagesTokens(messages);
}

/** Of all that a run's first request carries besides the history. */
export function estimateFixedTokens(
  agent: { readonly systemPrompt: string; readonly tools: readonly ToolDeclaration[] },
  run: Pick<ContextPreparation, "attachments"> & { readonly userMessage: string },
): number {
  const { userMessage: content, attachments = [] } = run;
  const declared = agent.tools.map(({ name, description, parameters }) => ({
    name,
    description,
    parameters,
  }));
  return (
    estimateTextTokens(agent.systemPrompt + JSON.stringify(declared)) +
    estimateChatMessageTokens({ content, attachments })
  );
}
