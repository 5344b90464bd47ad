import { type AssistantMessage, type Prices, zeroUsage } from "./message";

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
