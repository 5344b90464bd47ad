// Read from the provider's own records, because a finished message can't tell a count of zero from
// a missing one, nor a stated finish reason from one that the transport assumed.
import { type JsonRecord, list, record, str } from "@/agent/transport/http/json-values";
import { isRecord } from "@/domain/core/is-record";

type FinishReason = "stop" | "length" | "tool-use" | "other";

/** Each field is set only once it was seen. */
export interface SummaryMetadata {
  responseStatus?: number;
  finishReason?: FinishReason;
  /** With the cached tokens. */
  inputTokens?: number;
  outputTokens?: number;
  cacheTokens?: number;
  cacheWriteTokens?: number;
  thinkingTokens?: number;
}

type TokenCounts = Partial<
  Record<Exclude<keyof SummaryMetadata, "responseStatus" | "finishReason">, number | undefined>
>;

const FINISH_REASONS: ReadonlyMap<string, FinishReason> = new Map([
  ["STOP", "stop"],
  ["stop", "stop"],
  ["eos", "stop"], // Together's word for it
  ["end_turn", "stop"],
  ["stop_sequence", "stop"],
  ["MAX_TOKENS", "length"],
  ["length", "length"],
  ["max_tokens", "length"],
  ["tool_calls", "tool-use"],
  ["tool_use", "tool-use"],
]);

/** Takes in one record of a response in any of the four wire formats. */
export function observeSummaryMetadata(event: JsonRecord, metadata: SummaryMetadata): void {
  const reason = statedFinishReason(event);
  if (reason !== "") metadata.finishReason = FINISH_REASONS.get(reason) ?? "other";
  const counts = Object.entries(tokenCounts(event, metadata));
  Object.assign(metadata, Object.fromEntries(counts.filter(([, value]) => value !== undefined)));
}

function statedFinishReason({ type, candidates, choices, delta }: JsonRecord): string {
  if (type === "response.completed") return "stop";
  if (type === "response.incomplete") return "length";
  return str(
    record(list(candidates)[0]).finishReason ??
      record(list(choices)[0]).finish_reason ??
      record(delta).stop_reason,
  );
}

function tokenCounts(event: JsonRecord, known: SummaryMetadata): TokenCounts {
  if (isRecord(event.usageMetadata)) return googleCounts(event.usageMetadata);
  if (event.type === "message_start") {
    return anthropicCounts(record(record(event.message).usage), known);
  }
  if (event.type === "message_delta") return anthropicCounts(record(event.usage), known);
  // Some providers report theirs in the choice, Groq in a field of its own.
  const holders = [event, event.response, list(event.choices)[0], event.x_groq];
  return openAICounts(record(holders.map((holder) => record(holder).usage).find(isRecord)));
}

function googleCounts(usage: JsonRecord): TokenCounts {
  const thinkingTokens = count(usage.thoughtsTokenCount);
  return {
    inputTokens: count(usage.promptTokenCount),
    cacheTokens: count(usage.cachedContentTokenCount),
    thinkingTokens,
    outputTokens: plus(count(usage.candidatesTokenCount), thinkingTokens),
  };
}

function anthropicCounts(usage: JsonRecord, known: SummaryMetadata): TokenCounts {
  const cacheTokens = count(usage.cache_read_input_tokens) ?? known.cacheTokens;
  const cacheWriteTokens = count(usage.cache_creation_input_tokens) ?? known.cacheWriteTokens;
  return {
    cacheTokens,
    cacheWriteTokens,
    inputTokens: plus(plus(count(usage.input_tokens), cacheTokens), cacheWriteTokens),
    outputTokens: count(usage.output_tokens),
  };
}

function openAICounts(usage: JsonRecord): TokenCounts {
  const cached =
    count(record(usage.prompt_tokens_details).cached_tokens) ??
    count(record(usage.input_tokens_details).cached_tokens) ??
    count(usage.prompt_cache_hit_tokens);
  // A gateway's `cache_tokens`, unlike the others, is not part of its input count.
  const cachedApart = cached === undefined ? count(usage.cache_tokens) : undefined;
  return {
    cacheTokens: cached ?? cachedApart,
    inputTokens: plus(count(usage.prompt_tokens) ?? count(usage.input_tokens), cachedApart),
    outputTokens: count(usage.completion_tokens) ?? count(usage.output_tokens),
    thinkingTokens:
      count(record(usage.completion_tokens_details).reasoning_tokens) ??
      count(record(usage.output_tokens_details).reasoning_tokens),
  };
}

function count(value: unknown): number | undefined {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0 ? value : undefined;
}

function plus(tokens: number | undefined, extra = 0): number | undefined {
  return tokens === undefined ? undefined : tokens + extra;
}
