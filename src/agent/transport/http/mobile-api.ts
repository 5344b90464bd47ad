import type {
  ConversationMessage,
  Message,
  ToolDeclaration,
} from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import {
  getCurrentSystemPrompt,
  getCurrentTools,
} from "@/agent/transport/messages/system-messages";
import { createAssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import type {
  ModelApi,
  Payload,
  StreamFunction,
  StreamOptions,
} from "@/agent/transport/stream/model-api";
import type { HttpFetch, HttpRequest, HttpResponse } from "@/platform/platform";
import { throwIfAborted } from "./abort";
import {
  isErrorRecord,
  MissingTerminalEventError,
  MobileNetworkError,
  MobileProviderError,
  mobileProviderError,
  readMobileProviderError,
  WebPageError,
} from "./errors";
import { failureTexts, type RequestPhase } from "./failure-texts";
import { type JsonRecord, requestJson } from "./json-values";
import {
  mobileRequestLifetime,
  type RequestLifetime,
  type RequestTimeouts,
} from "./request-lifetime";
import { cancelBody } from "./response-body";
import { readMobileSse } from "./server-sent-events";
import { MobileStreamState } from "./stream-state";

/** What one wire API does differently from the others. */
export interface ProviderAdapter {
  request(model: Model, context: RequestContext, options: StreamOptions): ProviderRequest;
  /** Made once for each response. */
  readonly Consumer: new (
    state: MobileStreamState,
  ) => EventConsumer;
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
  /** The stream has said "[DONE]". */
  done?(): void;
}

/** Makes a streaming API of an adapter: one POST for each turn, never retried here. */
export function mobileApi(
  adapter: ProviderAdapter,
  fetch: HttpFetch,
  timeouts?: RequestTimeouts,
): ModelApi {
  const stream: StreamFunction = (model, { messages }, options = {}) => {
    const request = new ModelRequest(adapter, model, options, timeouts);
    void request.run(messages, options.fetch ?? fetch);
    return request.events;
  };
  return { stream, streamSimple: stream };
}

class ModelRequest {
  readonly events = createAssistantMessageEventStream();
  private readonly state: MobileStreamState;
  private readonly lifetime: RequestLifetime;
  private phase: RequestPhase = "configuration";
  private response: HttpResponse | undefined;

  constructor(
    private readonly adapter: ProviderAdapter,
    private readonly model: Model,
    private readonly options: StreamOptions,
    timeouts: RequestTimeouts | undefined,
  ) {
    this.state = new MobileStreamState(model, this.events);
    this.lifetime = mobileRequestLifetime(options, timeouts);
  }

  /** Never rejects: each failure becomes the stream's "error" event. */
  async run(messages: readonly Message[], fetch: HttpFetch): Promise<void> {
    try {
      const { url, request } = await this.prepare(messages);
      throwIfAborted(this.lifetime.signal);
      this.phase = "network";
      const response = await this.send(fetch(url, request));
      this.phase = "protocol";
      await this.fold(response);
    } catch (error) {
      const reason = this.options.signal?.aborted ? "aborted" : "error";
      const retryAfterMs = error instanceof MobileProviderError ? error.retryAfterMs : undefined;
      this.state.fail(reason, this.describe(error), retryAfterMs);
    } finally {
      cancelBody(this.response?.body);
      this.lifetime.dispose();
      this.events.end();
    }
  }

  private async prepare(messages: readonly Message[]) {
    const { model, options, lifetime } = this;
    throwIfAborted(lifetime.signal);
    if (!options.apiKey) throw new Error("Missing API key");
    if (!model.input.includes("image") && messages.some(hasUserImage)) {
      throw new Error("Model does not support images");
    }
    const context = {
      systemPrompt: getCurrentSystemPrompt(messages),
      tools: getCurrentTools(messages),
      messages: replayableMessages(messages),
    };
    const { url, headers, payload } = this.adapter.request(model, context, options);
    const replacement = await lifetime.wait(options.onPayload?.(payload, model));
    const request: HttpRequest = {
      method: "POST",
      headers: requestHeaders(headers, options.headers),
      body: requestJson(replacement ?? payload),
      signal: lifetime.signal,
    };
    return { url, request };
  }

  private async send(answer: Promise<HttpResponse>): Promise<HttpResponse> {
    const { lifetime } = this;
    const response = await lifetime.wait(
      answer.then((arrived) => {
        this.response = arrived;
        // It may arrive when the request is long over, and nobody else would close it.
        if (lifetime.signal.aborted) cancelBody(arrived.body);
        return arrived;
      }),
    );
    const { status } = response;
    const headers: Record<string, string> = {};
    response.headers.forEach((value, name) => {
      headers[name] = value;
    });
    await lifetime.wait(this.options.onResponse?.({ status, headers }, this.model));
    if (status >= 200 && status <= 299) return response;
    throw await lifetime.wait(readMobileProviderError(response, lifetime.signal));
  }

  private async fold({ body }: HttpResponse): Promise<void> {
    const { state, lifetime, options } = this;
    if (!body) throw new Error("Missing stream body");
    this.events.push({ type: "start", partial: state.output });
    const consumer = new this.adapter.Consumer(state);
    await readMobileSse(body, lifetime.signal, {
      onActivity: lifetime.activity,
      onDone: () => consumer.done?.(),
      onRecord(record) {
        if (isErrorRecord(record)) throw mobileProviderError(record);
        options.onRecord?.(record);
        consumer.consume(record);
        if (state.hasContent) lifetime.content();
      },
    });
    throwIfAborted(lifetime.signal);
    state.finish();
  }

  /** Other errors' own texts stay out of the reply: they may quote the key or the manuscript. */
  private describe(error: unknown): string {
    if (this.options.signal?.aborted) return failureTexts.aborted;
    const timeout = this.lifetime.timeoutMessage();
    if (timeout) return timeout;
    if (error instanceof MobileProviderError) return error.message;
    if (error instanceof MissingTerminalEventError) return failureTexts.endedEarly;
    if (error instanceof WebPageError) return failureTexts.webPage;
    const status = this.response?.status ?? 0;
    if (status >= 400) return failureTexts.httpStatus(status);
    if (this.phase === "configuration" && !this.options.apiKey) return failureTexts.missingApiKey;
    return failureTexts.inPhase(error instanceof MobileNetworkError ? "network" : this.phase);
  }
}

function hasUserImage(message: Message): boolean {
  if (message.role !== "user" || typeof message.content === "string") return false;
  return message.content.some(({ type }) => type === "image");
}

function requestHeaders(...layers: StreamOptions["headers"][]): Record<string, string> {
  const headers = new Map([
    ["accept", "text/event-stream"],
    ["content-type", "application/json"],
  ]);
  for (const [name, value] of layers.flatMap((layer) => Object.entries(layer ?? {}))) {
    if (value === null) headers.delete(name.toLowerCase());
    else headers.set(name.toLowerCase(), value);
  }
  return Object.fromEntries(headers);
}

/**
 * The conversation without what providers refuse in a history: thinking that no text or call
 * follows, as after a reply that was cut while it thought, replies that are empty but for that, and
 * thinking that came as a part of the text.
 */
function replayableMessages(messages: readonly Message[]) {
  return messages.flatMap((message): ConversationMessage | [] => {
    if (message.role === "system") return [];
    if (message.role !== "assistant") return message;
    const content = message.content.filter(
      (block) => block.type !== "thinking" || block.fromText !== true,
    );
    const end = content.findLastIndex(
      (block) => block.type === "toolCall" || (block.type === "text" && /\S/.test(block.text)),
    );
    return end < 0 ? [] : { ...message, content: content.slice(0, end + 1) };
  });
}
