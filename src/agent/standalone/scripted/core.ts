import { endWithError } from "@/agent/standalone/end-with-error";
import type { AssistantMessage, DeferredHandle } from "@/agent/transport/messages/message";
import { failedReply, type Model, pendingReply } from "@/agent/transport/messages/model";
import type { TranscriptContext } from "@/agent/transport/messages/system-messages";
import {
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { ModelApi, StreamFunction, StreamOptions } from "@/agent/transport/stream/model-api";
import { type Pacing, playBack } from "./playback";
import { FAUX_MODEL, uniqueId } from "./replies";
import { type PromptCache, withUsageEstimate } from "./usage-estimate";

export interface FauxOptions {
  readonly api?: string;
  readonly provider?: string;
  readonly models?: readonly FauxModel[];
  /** Tokens in a chunk. */
  readonly tokenSize?: { readonly min?: number; readonly max?: number };
  readonly tokensPerSecond?: number;
  /** `pendingFetches`: how many fetches are deferred again before the reply comes. */
  readonly deferred?: { readonly pollAfterMs?: number; readonly pendingFetches?: number };
}

type FauxModel = Pick<Model, "id"> & Partial<Omit<Model, "api" | "provider" | "baseUrl">>;

export type FauxResponseStep =
  | AssistantMessage
  | ((
      context: TranscriptContext,
      options: StreamOptions,
      state: FauxState,
      model: Model,
    ) => AssistantMessage | Promise<AssistantMessage>);

export interface FauxState {
  callCount: number;
  deferredFetchCount: number;
  readonly cancelledDeferred: DeferredHandle[];
}

export interface FauxCore extends Required<ModelApi> {
  readonly api: string;
  readonly provider: string;
  readonly models: readonly Model[];
  readonly state: Readonly<FauxState>;
  /** Without an id, the first model. */
  getModel(): Model;
  getModel(id: string): Model | undefined;
  setResponses(steps: readonly FauxResponseStep[]): void;
  appendResponses(steps: readonly FauxResponseStep[]): void;
  getPendingResponseCount(): number;
}

interface Request {
  readonly step: FauxResponseStep;
  readonly model: Model;
  readonly context: TranscriptContext;
  readonly options: StreamOptions;
}

interface DeferredEntry extends Request {
  readonly handle: DeferredHandle;
  pendingFetches: number;
  cancelled: boolean;
  reply?: Promise<AssistantMessage>;
}

/** A model without a network, for tests: each request plays back the next queued reply. */
export function createFauxCore(settings: FauxOptions = {}): FauxCore {
  const { api = uniqueId(FAUX_MODEL.api), provider = FAUX_MODEL.provider } = settings;
  const [first = FAUX_MODEL, ...others] = settings.models ?? [];
  const firstModel = completeModel(first, api, provider);
  const models = [firstModel, ...others.map((model) => completeModel(model, api, provider))];
  const pacing = pacingOf(settings);
  const state: FauxState = { callCount: 0, deferredFetchCount: 0, cancelledDeferred: [] };
  const deferredEntries = new Map<string, DeferredEntry>();
  const promptCache: PromptCache = new Map();
  let steps: FauxResponseStep[] = [];

  const failure = ({ id }: Model, cause: unknown) =>
    failedReply({ id, api, provider }, cause, Date.now());

  const stream: StreamFunction = (model, context, options = {}) => {
    const step = steps.shift();
    state.callCount += 1;
    return respond(model, options, async (events) => {
      if (!step) {
        const error = failure(model, "No more faux responses queued");
        return endWithError(events, withUsageEstimate(error, context, options, promptCache));
      }
      const request = { step, model, context, options };
      const reply = options.deferred ? defer(request) : await makeReply(request);
      await playBack(events, reply, pacing, options.signal);
    });
  };

  function respond(
    model: Model,
    options: StreamOptions,
    play: (events: AssistantMessageEventStream) => Promise<void>,
  ): AssistantMessageEventStream {
    const events = createAssistantMessageEventStream();
    Promise.resolve()
      .then(() => announceResponse(model, options))
      .then(() => play(events))
      .catch((cause) => endWithError(events, failure(model, cause)));
    return events;
  }

  async function makeReply({ step, model, context, options }: Request): Promise<AssistantMessage> {
    const scripted = typeof step === "function" ? await step(context, options, state, model) : step;
    const reply = { ...structuredClone(scripted), api, provider, model: model.id };
    return withUsageEstimate(reply, context, options, promptCache);
  }

  function defer(request: Request): AssistantMessage {
    const { model } = request;
    const { pollAfterMs, pendingFetches = 0 } = settings.deferred ?? {};
    const handle = {
      provider: model.provider,
      modelId: model.id,
      api: model.api,
      id: uniqueId("deferred"),
      ...(pollAfterMs !== undefined && { pollAfterMs }),
    };
    const { deferred: _deferred, signal: _signal, onResponse: _hook, ...options } = request.options;
    deferredEntries.set(handle.id, {
      ...request,
      options,
      handle,
      pendingFetches: Math.floor(pendingFetches),
      cancelled: false,
    });
    return deferredReply(model, handle);
  }

  async function fetchedReply(model: Model, handle: DeferredHandle): Promise<AssistantMessage> {
    const entry = deferredEntries.get(handle.id);
    if (!entry || !isSameModel(entry.handle, handle)) {
      throw new Error(`Unknown faux deferred response: ${handle.id}`);
    }
    if (entry.cancelled) throw new Error(`Faux deferred response was cancelled: ${handle.id}`);
    if (entry.pendingFetches > 0) {
      entry.pendingFetches -= 1;
      return deferredReply(model, entry.handle);
    }
    entry.reply ??= makeReply(entry).catch((cause) => failure(entry.model, cause));
    return entry.reply;
  }

  function getModel(): Model;
  function getModel(id: string): Model | undefined;
  function getModel(id?: string): Model | undefined {
    return id === undefined ? firstModel : models.find((model) => model.id === id);
  }

  return {
    api,
    provider,
    models,
    state,
    getModel,
    stream,
    streamSimple: stream,
    fetchDeferred(model, handle, options = {}) {
      state.deferredFetchCount += 1;
      return respond(model, options, async (events) =>
        playBack(events, await fetchedReply(model, handle), pacing, options.signal),
      );
    },
    async cancelDeferred(model, handle, options = {}) {
      state.cancelledDeferred.push({ ...handle });
      const entry = deferredEntries.get(handle.id);
      if (entry) entry.cancelled = true;
      await announceResponse(model, options);
    },
    setResponses(next) {
      steps = [...next];
    },
    appendResponses: (more) => void steps.push(...more),
    getPendingResponseCount: () => steps.length,
  };
}

function completeModel(model: FauxModel, api: string, provider: string): Model {
  return {
    name: model.id,
    reasoning: false,
    input: ["text", "image"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 128_000,
    maxTokens: 16_384,
    ...model,
    api,
    provider,
    baseUrl: "http://localhost:0",
  };
}

function pacingOf({
  tokenSize: { min = 3, max = 5 } = {},
  tokensPerSecond = 0,
}: FauxOptions): Pacing {
  const minTokens = Math.max(1, Math.min(min, max));
  return { minTokens, maxTokens: Math.max(minTokens, max), tokensPerSecond };
}

function announceResponse(model: Model, { onResponse }: StreamOptions): unknown {
  return onResponse?.({ status: 200, headers: {} }, model);
}

function deferredReply(model: Model, deferred: DeferredHandle): AssistantMessage {
  return { ...pendingReply(model, Date.now()), stopReason: "deferred", deferred };
}

function isSameModel(a: DeferredHandle, b: DeferredHandle): boolean {
  return a.provider === b.provider && a.modelId === b.modelId && a.api === b.api;
}
