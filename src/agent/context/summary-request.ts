import { record } from "@/agent/transport/http/json-values";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import {
  type ModelRunSettings,
  mobileRequestOptions,
} from "@/agent/transport/providers/request-options";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { createMobileModelRuntime } from "@/agent/transport/runtime/model-runtime";
import type { TransportDiagnosticSink } from "@/agent/transport/runtime/transport-diagnostics";
import type { Payload, StreamOptions } from "@/agent/transport/stream/model-api";
import { CONTEXT_CHECKPOINT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/compaction/context-compaction";
import {
  CONSERVATIVE_TEXT_TOKEN_WEIGHTS,
  estimateTextTokens,
} from "@/domain/conversation/token-estimate";
import type { CustomModelConfig, WireApi } from "@/domain/models/settings";
import {
  type ModelUsageModule,
  type ModelUsageRecord,
  type ModelUsageRecorder,
  modelUsageModel,
  recordModelUsage,
} from "@/domain/models/usage-records";
import type { Platform } from "@/platform/platform";
import { SummaryFailure } from "./summary-failure";
import { observeSummaryMetadata, type SummaryMetadata } from "./summary-metadata";
import { SUMMARY_SYSTEM_PROMPT } from "./summary-prompts";
import { streamSummary } from "./summary-stream";
import { emptyStreamTiming } from "./summary-watchdog";

/** What every request of one summarisation runs with. */
export interface SummaryRuntime {
  readonly platform: Pick<Platform, "fetch" | "random" | "clock">;
  readonly config: CustomModelConfig;
  readonly apiKey: string;
  /** The run's own; absent when another model summarises. */
  readonly settings?: ModelRunSettings | undefined;
  readonly usage?: ModelUsageRecorder | undefined;
  readonly module: ModelUsageModule;
  readonly diagnostic?: TransportDiagnosticSink | undefined;
}

/** Kept free in the model's window, as all sizes are estimates. */
export const SUMMARY_WINDOW_RESERVE = 4096;
const MESSAGE_FRAMING_TOKENS = 16;
/** Weak models answer the chat in a few words, and sum up nothing. A short fact may be all there was. */
const MERE_ANSWER = /^(?:好|嗯|明白|了解|知道了|收到|没问题|抱歉|对不起|无|ok).{0,60}$/is;

/** One model turn without tools or retries. Anything but a whole summary is a `SummaryFailure`. */
export async function requestSummary(
  runtime: SummaryRuntime,
  text: string,
  signal: AbortSignal,
): Promise<string> {
  const { platform, config, apiKey } = runtime;
  const { stream, model } = createMobileModelRuntime(platform, config, apiKey);
  const requestOptions = mobileRequestOptions(config, runtime.settings);
  const requestId = platform.random.uuid();
  const generationLimit = summaryGenerationLimit(model, text);
  const metadata: SummaryMetadata = {};
  const timing = emptyStreamTiming();
  // The transport turns what a hook throws into a general error, so the reason is kept here.
  let refusal: SummaryFailure | undefined;

  const options: StreamOptions = {
    ...requestOptions,
    maxTokens: generationLimit,
    maxRetries: 0,
    cacheRetention: "none",
    sessionId: requestId,
    onPayload(body) {
      const payload = requestOptions.onPayload(body);
      if (thinkingTakesAll(payload, config.api, generationLimit)) {
        refusal = new SummaryFailure("incomplete");
        throw refusal;
      }
      return withOutputCap(payload, config.api, generationLimit);
    },
    onResponse({ status }) {
      metadata.responseStatus = status;
    },
    onRecord: (event) => observeSummaryMetadata(event, metadata),
  };
  const context = {
    systemPrompt: SUMMARY_SYSTEM_PROMPT,
    messages: [{ role: "user", content: text, timestamp: platform.clock.now() } as const],
  };
  const start = (stop: AbortSignal) => stream(model, context, { ...options, signal: stop });

  let failure: SummaryFailure | undefined;
  try {
    const reply = await streamSummary(start, signal, timing, platform.clock);
    if (refusal) throw refusal;
    return acceptedSummary(reply, metadata, config);
  } catch (cause) {
    failure =
      cause instanceof SummaryFailure
        ? cause
        : new SummaryFailure(signal.aborted ? "cancelled" : "transport", { cause });
    throw failure;
  } finally {
    const outcome = outcomeOf(failure);
    recordModelUsage(runtime.usage, usageRecord(runtime, requestId, outcome, metadata));
    runtime.diagnostic?.({
      operation: "context-summary",
      requestId,
      outcome,
      contextWindow: model.contextWindow,
      modelMaxTokens: model.maxTokens,
      generationLimit,
      ...timing,
      ...metadata,
      ...(failure && { failure: failure.kind }),
    });
  }
}

/** All the output that the window has room for: thinking and text share it. */
function summaryGenerationLimit(
  { contextWindow, maxTokens }: Pick<Model, "contextWindow" | "maxTokens">,
  text: string,
): number {
  const input = estimateSummaryRequestTokens(text) + MESSAGE_FRAMING_TOKENS;
  return Math.min(maxTokens, Math.max(1, contextWindow - input - SUMMARY_WINDOW_RESERVE));
}

export function estimateSummaryRequestTokens(text: string): number {
  return estimateTextTokens(`${SUMMARY_SYSTEM_PROMPT}${text}`, CONSERVATIVE_TEXT_TOKEN_WEIGHTS);
}

function thinkingTakesAll({ thinking }: Payload, api: WireApi, limit: number): boolean {
  const budget = record(thinking).budget_tokens;
  return api === "anthropic-messages" && typeof budget === "number" && budget >= limit;
}

/** Set last, because a provider's dialect may have raised the cap to make room for thinking. */
function withOutputCap(payload: Payload, api: WireApi, limit: number): Payload {
  if (api === "google-generative-ai") {
    const generationConfig = { ...record(payload.generationConfig), maxOutputTokens: limit };
    return { ...payload, generationConfig };
  }
  if (api === "openai-responses") return { ...payload, max_output_tokens: limit };
  return api === "openai-completions" && "max_completion_tokens" in payload
    ? { ...payload, max_completion_tokens: limit }
    : { ...payload, max_tokens: limit };
}

function acceptedSummary(
  reply: AssistantMessage,
  { finishReason }: SummaryMetadata,
  config: CustomModelConfig,
): string {
  const { stopReason, content } = reply;
  if (stopReason === "aborted") throw new SummaryFailure("cancelled");
  if (stopReason === "error" && !finishReason) {
    const { message: reason } = safeAgentMessageError(reply, config);
    throw new SummaryFailure("transport", { reason });
  }
  const callsTool = content.some(({ type }) => type === "toolCall");
  if (stopReason !== "stop" || finishReason !== "stop" || callsTool) {
    throw new SummaryFailure("incomplete");
  }
  const texts = content.flatMap((block) => (block.type === "text" ? [block.text] : []));
  const summary = texts.join("\n").trim();
  if (summary === "" || MERE_ANSWER.test(summary)) throw new SummaryFailure("empty");
  if (summary.length > CONTEXT_CHECKPOINT_SUMMARY_MAX_LENGTH) throw new SummaryFailure("oversized");
  return summary;
}

function outcomeOf(failure: SummaryFailure | undefined): ModelUsageRecord["status"] {
  if (!failure) return "completed";
  return failure.kind === "cancelled" ? "cancelled" : "failed";
}

function usageRecord(
  { platform, config, module }: SummaryRuntime,
  requestId: string,
  status: ModelUsageRecord["status"],
  { inputTokens, outputTokens, cacheTokens = 0, cacheWriteTokens = 0 }: SummaryMetadata,
): ModelUsageRecord | undefined {
  if (inputTokens === undefined || outputTokens === undefined) return undefined;
  return {
    id: `${requestId}:summary`,
    occurredAt: new Date(platform.clock.now()).toISOString(),
    model: modelUsageModel(config),
    module,
    actor: "main",
    status,
    tokens: {
      input: Math.max(0, inputTokens - cacheTokens - cacheWriteTokens),
      output: outputTokens,
      cacheRead: cacheTokens,
      cacheWrite: cacheWriteTokens,
      total: inputTokens + outputTokens,
    },
  };
}
