import type { AssistantMessage, Prices, Usage } from "./message";

/** A model as the stream functions are given it. */
export interface Model {
  /** The id that is sent to the provider. */
  readonly id: string;
  readonly name: string;
  readonly api: string;
  readonly provider: string;
  readonly baseUrl: string;
  /** Whether it takes a reasoning level. */
  readonly reasoning: boolean;
  readonly input: readonly ("text" | "image")[];
  readonly inputLimits?: Readonly<Record<string, unknown>>;
  readonly cost: Prices;
  readonly contextWindow: number;
  readonly maxTokens: number;
}

export type ModelIdentity = Pick<Model, "id" | "api" | "provider">;

/** A reply of this model that has no content yet. */
export function pendingReply(model: ModelIdentity, timestamp: number): AssistantMessage {
  return {
    role: "assistant",
    content: [],
    api: model.api,
    provider: model.provider,
    model: model.id,
    usage: zeroUsage(),
    stopReason: "pending",
    timestamp,
  };
}

/** The reply to a request that failed before anything arrived. */
export function failedReply(
  model: ModelIdentity,
  failure: unknown,
  timestamp: number,
): AssistantMessage {
  const errorMessage = failure instanceof Error ? failure.message : String(failure);
  return { ...pendingReply(model, timestamp), stopReason: "error", errorMessage };
}

/** For a message that no provider made: an error, an abort, replayed history. */
export function zeroUsage(): Usage {
  return {
    input: 0,
    output: 0,
    cacheRead: 0,
    cacheWrite: 0,
    totalTokens: 0,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
  };
}
