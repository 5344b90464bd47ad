import type { DeferredHandle } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type { Context, TranscriptContext } from "@/agent/transport/messages/system-messages";
import type { HttpFetch } from "@/platform/platform";
import type { AssistantMessageEventStream } from "./assistant-stream";

/** One way of talking to models. */
export interface ModelApi {
  readonly stream: StreamFunction;
  readonly streamSimple: StreamFunction;
  readonly fetchDeferred?: (
    model: Model,
    handle: DeferredHandle,
    options?: StreamOptions,
  ) => AssistantMessageEventStream;
  readonly cancelDeferred?: (
    model: Model,
    handle: DeferredHandle,
    options?: StreamOptions,
  ) => Promise<void>;
}

/** Returns at once and never throws: every failure ends the stream with an "error" event. */
export type StreamFunction = (
  model: Model,
  context: TranscriptContext,
  options?: StreamOptions,
) => AssistantMessageEventStream;

/** A stream function whose context may have the prompt and the tools beside the messages. */
export type ModelsStreamFunction = (
  model: Model,
  context: Context,
  options?: StreamOptions,
) => AssistantMessageEventStream;

/** The JSON body of a request. */
export type Payload = Record<string, unknown>;

export interface StreamOptions {
  readonly apiKey?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  /** The deadline of the whole request. */
  readonly timeoutMs?: number | undefined;
  readonly temperature?: number | undefined;
  readonly maxTokens?: number | undefined;
  /** Applied after the API's own headers; null removes one. */
  readonly headers?: Readonly<Record<string, string | null>> | undefined;
  /** What it returns, at once or as a promise, is sent instead; undefined keeps the payload. */
  readonly onPayload?: ((payload: Payload, model: Model) => unknown) | undefined;
  /** Awaited before the body is read. */
  readonly onResponse?: ((response: ResponseHead, model: Model) => unknown) | undefined;
  /** Sees each record of the response just before it is folded into the reply. */
  readonly onRecord?: ((record: Readonly<Record<string, unknown>>) => void) | undefined;
  /** Replaces the API's own for this request. */
  readonly fetch?: HttpFetch | undefined;
  /** Ties the turns of one conversation together. */
  readonly sessionId?: string | undefined;
  /** Not read by the wire APIs, which never retry. */
  readonly maxRetries?: number | undefined;
  /** Only the scripted provider reads these two. */
  readonly deferred?: boolean | undefined;
  readonly cacheRetention?: "none" | "short" | "long" | undefined;
}

export interface ResponseHead {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
}
