import { THINKING_OFF } from "@/agent/loop/config";
import type { AgentMessage } from "@/agent/loop/messages";
import type { CallRetryPolicy, RetryHooks } from "@/agent/standalone/model-calls/retry";
import { CompactionError } from "@/agent/standalone/results/errors";
import { ok, type Result } from "@/agent/standalone/results/result";
import type { FileLists } from "@/agent/standalone/sessions/entries";
import type { Model } from "@/agent/transport/messages/model";
import type { Random } from "@/platform/platform";
import { computeFileLists, formatFileOperations } from "./file-operations";
import type { CompactionPreparation } from "./preparation";
import {
  INITIAL_SUMMARY_PROMPT,
  TURN_PREFIX_PROMPT,
  UPDATE_SUMMARY_PROMPT,
  withFocus,
} from "./prompts";
import {
  requestSummary,
  type Summarizer,
  type Summary,
  type SummaryModels,
} from "./summary-request";
import { combineUsage, type SummaryUsage } from "./usage";

/** But for `usage`, the fields of the "compaction" entry that the caller appends. */
export interface CompactionResult {
  readonly summary: string;
  readonly tokensBefore: number;
  readonly usage: SummaryUsage;
  readonly retainedTail: readonly AgentMessage[];
  readonly details: FileLists;
}

interface CompactionRequest extends Summarizer {
  readonly reserveTokens: number;
  readonly customInstructions: string | undefined;
  readonly previousSummary: string | undefined;
  readonly thinkingLevel: string | undefined;
}

type Outcome<Value> = Promise<Result<Value, CompactionError>>;

export async function compact(
  preparation: CompactionPreparation,
  models: SummaryModels,
  model: Model,
  random: Random,
  customInstructions?: string,
  signal?: AbortSignal,
  thinkingLevel?: string,
  retry?: CallRetryPolicy,
  callbacks?: RetryHooks,
): Outcome<CompactionResult> {
  const { previousSummary, tokensBefore, retainedTail, settings } = preparation;
  const summarizer = { models, model, random, signal, thinkingLevel, retry, callbacks };
  const request = { ...summarizer, ...settings, customInstructions, previousSummary };
  const written =
    preparation.isSplitTurn && preparation.turnPrefixMessages.length > 0
      ? await summarizeSplitTurn(preparation, request)
      : await summarizeHistory(preparation.messagesToSummarize, request);
  if (!written.ok) return written;
  const { text, usage } = written.value;
  const details = computeFileLists(preparation.fileOps);
  const summary = text + formatFileOperations(details.readFiles, details.modifiedFiles);
  return ok({ summary, tokensBefore, usage, retainedTail, details });
}

export function generateSummaryWithUsage(
  messages: readonly AgentMessage[],
  models: SummaryModels,
  model: Model,
  random: Random,
  reserveTokens: number,
  signal?: AbortSignal,
  customInstructions?: string,
  previousSummary?: string,
  thinkingLevel?: string,
  retry?: CallRetryPolicy,
  callbacks?: RetryHooks,
): Outcome<Summary> {
  const summarizer = { models, model, random, signal, thinkingLevel, retry, callbacks };
  const request = { ...summarizer, reserveTokens, customInstructions, previousSummary };
  return summarizeHistory(messages, request);
}

export async function generateSummary(
  ...request: Parameters<typeof generateSummaryWithUsage>
): Outcome<string> {
  const written = await generateSummaryWithUsage(...request);
  return written.ok ? ok(written.value.text) : written;
}

async function summarizeSplitTurn(
  { messagesToSummarize, turnPrefixMessages }: CompactionPreparation,
  request: CompactionRequest,
): Outcome<Summary> {
  const hasHistory = messagesToSummarize.length > 0 || Boolean(request.previousSummary);
  const history = hasHistory ? await summarizeHistory(messagesToSummarize, request) : ok(undefined);
  if (!history.ok) return history;
  const prefix = await requestSummary(request, {
    messages: turnPrefixMessages,
    instructions: TURN_PREFIX_PROMPT,
    options: requestOptions(request, 0.5),
    name: "Turn prefix summarization",
    errorKind: CompactionError,
  });
  if (!prefix.ok) return prefix;
  const { text, usage } = prefix.value;
  const before = history.value?.text ?? "No prior history.";
  return ok({
    text: `${before}\n\n---\n\n**Turn Context (split turn):**\n\n${text}`,
    usage: history.value ? combineUsage(history.value.usage, usage) : usage,
  });
}

function summarizeHistory(messages: readonly AgentMessage[], request: CompactionRequest) {
  const { previousSummary, customInstructions } = request;
  const prompt = previousSummary
    ? `<previous-summary>\n${previousSummary}\n</previous-summary>\n\n${UPDATE_SUMMARY_PROMPT}`
    : INITIAL_SUMMARY_PROMPT;
  return requestSummary(request, {
    messages,
    instructions: withFocus(prompt, customInstructions),
    options: requestOptions(request, 0.8),
    name: "Summarization",
    errorKind: CompactionError,
  });
}

function requestOptions(request: CompactionRequest, shareOfReserve: number) {
  const { model, reserveTokens, thinkingLevel } = request;
  const limit = Math.floor(shareOfReserve * reserveTokens);
  const reasoning = model.reasoning && thinkingLevel !== THINKING_OFF ? thinkingLevel : undefined;
  return {
    maxTokens: model.maxTokens > 0 ? Math.min(limit, model.maxTokens) : limit,
    ...(reasoning && { reasoning }),
  };
}
