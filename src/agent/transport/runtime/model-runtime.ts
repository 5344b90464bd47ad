import { anthropicMessagesMobileApi } from "@/agent/transport/apis/anthropic";
import { openAICompletionsMobileApi } from "@/agent/transport/apis/completions";
import { googleGenerativeAIMobileApi } from "@/agent/transport/apis/google";
import { openAIResponsesMobileApi } from "@/agent/transport/apis/responses";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { Model } from "@/agent/transport/messages/model";
import { withGeminiOpenAIToolSignatures } from "@/agent/transport/providers/gemini-signatures";
import {
  createOpenCodeRequestHeaders,
  createSiteSessionHeaders,
} from "@/agent/transport/providers/session-headers";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import { classifyModelEndpoint } from "@/domain/models/endpoint";
import { geminiOpenAIModelId } from "@/domain/models/gemini-ids";
import { normalizeBaseUrl } from "@/domain/models/providers";
import { modelRequiresApiKey, PLACEHOLDER_API_KEY } from "@/domain/models/readiness";
import type { CustomModelConfig, WireApi } from "@/domain/models/settings";
import type { HttpFetch, Platform } from "@/platform/platform";
import { createMobileAuthContext, storedCredentialApiKeyAuth } from "./auth";
import { type CredentialStore, InMemoryCredentialStore } from "./credential-store";
import { createModels, createProvider, type Models, type ModelsStreamFunction } from "./registry";

const MOBILE_STREAM_API = "openai-completions";
const MOBILE_PROVIDER_ID = "openai-compatible";

/** A request is `models.streamSimple(model, context, options)`. */
export interface MobileModelRuntime {
  readonly models: Models;
  readonly model: Model;
}

export interface MobileModelsOptions {
  readonly fetch: HttpFetch;
  readonly credentials?: CredentialStore;
  readonly providerId?: string;
  readonly api?: WireApi;
  readonly requestTimeouts?: RequestTimeouts | undefined;
  readonly apiKey?: string;
}

const API_FACTORIES = {
  "openai-completions": openAICompletionsMobileApi,
  "openai-responses": openAIResponsesMobileApi,
  "anthropic-messages": anthropicMessagesMobileApi,
  "google-generative-ai": googleGenerativeAIMobileApi,
};

/** Build one for each run: its requests without a session id share one that is made up. */
export function createMobileModelRuntime(
  { fetch, random }: Pick<Platform, "fetch" | "random">,
  config: CustomModelConfig,
  apiKey: string,
  requestTimeouts?: RequestTimeouts,
): MobileModelRuntime {
  const { api, provider, baseUrl } = config;
  const models = createMobileModels({
    fetch: createDiagnosticFetch(fetch, config),
    providerId: provider,
    api,
    requestTimeouts,
    apiKey: apiKey || (modelRequiresApiKey(provider) ? "" : PLACEHOLDER_API_KEY),
  });

  const send = geminiOpenAIModelId(config)
    ? withGeminiOpenAIToolSignatures(models.streamSimple)
    : models.streamSimple;
  const openCodeHeaders = createOpenCodeRequestHeaders(config, random);
  const siteHeaders = createSiteSessionHeaders(config, random);
  const streamSimple: ModelsStreamFunction = (model, context, options = {}) => {
    const { sessionId } = options;
    const headers = {
      ...options.headers,
      ...openCodeHeaders(sessionId),
      ...siteHeaders(sessionId),
    };
    return send(model, context, { ...options, headers });
  };

  const { reasoning, input, contextWindow, maxTokens } = resolveModelCapabilities(config);
  const id = config.requestModelId ?? config.modelId;
  const description = { id, name: config.label, api, provider, baseUrl };
  return {
    models: { ...models, streamSimple },
    model: createMobileModel({ ...description, reasoning, input, contextWindow, maxTokens }),
  };
}

/** A registry with one provider, whose requests carry this key unless they bring their own. */
export function createMobileModels({
  fetch,
  credentials = new InMemoryCredentialStore(),
  providerId = MOBILE_PROVIDER_ID,
  api = MOBILE_STREAM_API,
  requestTimeouts,
  apiKey,
}: MobileModelsOptions): Models {
  const models = createModels({ credentials, authContext: createMobileAuthContext() });
  models.setProvider(
    createProvider({
      id: providerId,
      auth: { apiKey: storedCredentialApiKeyAuth("OpenAI-compatible API key") },
      models: [],
      api: API_FACTORIES[api](fetch, requestTimeouts),
    }),
  );
  const withKey =
    (stream: ModelsStreamFunction): ModelsStreamFunction =>
    (model, context, options) =>
      stream(model, context, { ...options, apiKey: options?.apiKey ?? apiKey });
  return { ...models, stream: withKey(models.stream), streamSimple: withKey(models.streamSimple) };
}

function createMobileModel(description: Pick<Model, "id"> & Partial<Omit<Model, "cost">>): Model {
  return {
    name: description.id,
    api: MOBILE_STREAM_API,
    provider: MOBILE_PROVIDER_ID,
    reasoning: false,
    input: ["text"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 128_000,
    maxTokens: 8192,
    ...description,
    baseUrl: normalizeBaseUrl(description.baseUrl ?? ""),
  };
}

/** A failure names the kind of address, not the address. The turn retries match this text. */
export function createDiagnosticFetch(
  fetch: HttpFetch,
  { baseUrl }: Pick<CustomModelConfig, "baseUrl">,
): HttpFetch {
  return async (url, request) => {
    try {
      return await fetch(url, request);
    } catch (cause) {
      const kind = request?.signal?.aborted ? "abort" : "fetch";
      throw new Error(`quillmere ${kind} ${classifyModelEndpoint(baseUrl)}`, { cause });
    }
  };
}
