import { type AgentMessage, userTextMessage } from "@/agent/loop/messages";
import { convertToLlm } from "@/agent/standalone/messages";
import {
  type CallRetryPolicy,
  type RetryHooks,
  retryAssistantCall,
} from "@/agent/standalone/model-calls/retry";
import type { Models } from "@/agent/standalone/models/registry";
import { err, ok, type Result } from "@/agent/standalone/results/result";
import { uuidv7 } from "@/agent/standalone/uuidv7";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import { type Context, contentText } from "@/agent/transport/messages/system-messages";
import type { StreamOptions } from "@/agent/transport/stream/model-api";
import type { Random } from "@/platform/platform";
import { SUMMARIZATION_SYSTEM_PROMPT } from "./prompts";
import { serializeConversation } from "./transcript";
import type { SummaryUsage } from "./usage";

export type SummaryModels = Pick<Models, "completeSimple">;

/** Who writes a summary. */
export interface Summarizer {
  readonly models: SummaryModels;
  readonly model: Model;
  readonly random: Random;
  readonly signal?: AbortSignal | undefined;
  readonly retry?: CallRetryPolicy | undefined;
  readonly callbacks?: RetryHooks | undefined;
}

export interface Summary {
  readonly text: string;
  readonly usage: SummaryUsage;
}

type CompletionOptions = StreamOptions & { readonly reasoning?: string };

interface SummaryRequest<Failure> {
  readonly messages: readonly AgentMessage[];
  /** All that follows the conversation in the request. */
  readonly instructions: string;
  readonly options: CompletionOptions;
  /** What the error texts call this request. */
  readonly name: string;
  readonly errorKind: new (code: "aborted" | "summarization_failed", message: string) => Failure;
}

export async function requestSummary<Failure>(
  { models, model, random, signal, retry, callbacks }: Summarizer,
  { messages, instructions, options, name, errorKind }: SummaryRequest<Failure>,
): Promise<Result<Summary, Failure>> {
  const conversation = serializeConversation(convertToLlm(messages));
  const text = `<conversation>\n${conversation}\n</conversation>\n\n${instructions}`;
  const context = { systemPrompt: SUMMARIZATION_SYSTEM_PROMPT, messages: [userTextMessage(text)] };
  const { stopReason, errorMessage, content, usage } = await completeSimpleWithRetries(
    models,
    model,
    random,
    context,
    { ...options, signal },
    retry,
    callbacks,
  );
  if (stopReason === "aborted") {
    return err(new errorKind("aborted", errorMessage || `${name} aborted`));
  }
  if (stopReason === "error") {
    const message = `${name} failed: ${errorMessage || "Unknown error"}`;
    return err(new errorKind("summarization_failed", message));
  }
  return ok({ text: contentText(content), usage });
}

/** A request that stands alone: no later one shares its prompt, so it is not cached. */
export function completeSimpleWithRetries(
  models: SummaryModels,
  model: Model,
  random: Random,
  context: Context,
  options: CompletionOptions,
  retry?: CallRetryPolicy,
  callbacks?: RetryHooks,
): Promise<AssistantMessage> {
  const uncached = { ...options, cacheRetention: "none", sessionId: uuidv7(random) } as const;
  const attempt = () => models.completeSimple(model, context, uncached);
  return retryAssistantCall(attempt, retry, options.signal, callbacks);
}
