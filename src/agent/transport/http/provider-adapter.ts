import type { ConversationMessage, ToolDeclaration } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type { Payload, StreamOptions } from "@/agent/transport/stream/model-api";
import type { JsonRecord } from "./json-values";
import type { MobileStreamState } from "./stream-state";

/** What one wire API does differently from the others. */
export interface ProviderAdapter {
  request(model: Model, context: RequestContext, options: StreamOptions): ProviderRequest;
  /** Made once for each response. */
  createConsumer(state: MobileStreamState): EventConsumer;
}

export interface RequestContext {
  /** Empty when there is none. */
  readonly systemPrompt: string;
  readonly tools: readonly ToolDeclaration[];
  readonly messages: readonly ConversationMessage[];
}

export interface ProviderRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly payload: Payload;
}

export interface EventConsumer {
  /** Folds one event into the state; throws when the stream is broken. */
  consume(event: JsonRecord): void;
}
