import { anthropicMessagesMobileApi } from "@/agent/transport/apis/anthropic";
import { openAICompletionsMobileApi } from "@/agent/transport/apis/completions";
import { googleGenerativeAIMobileApi } from "@/agent/transport/apis/google";
import { openAIResponsesMobileApi } from "@/agent/transport/apis/responses";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { Model } from "@/agent/transport/messages/model";
import { normalizeContext } from "@/agent/transport/messages/system-messages";
import { withGeminiOpenAIToolSignatures } from "@/agent/transport/providers/gemini-signatures";
import {
  createOpenCodeRequestHeaders,
  createSiteSessionHeaders,
} from "@/agent/transport/providers/session-headers";
import type { ModelsStreamFunction } from "@/agent/transport/stream/model-api";
import { type ModelCapabilities, resolveModelCapabilities } from "@/domain/models/capabilities";
import { classifyModelEndpoint } from "@/domain/models/endpoint";
import { geminiOpenAIModelId } from "@/domain/models/gemini-ids";
import { normalizeBaseUrl } from "@/domain/models/providers";
import { modelRequiresApiKey, PLACEHOLDER_API_KEY } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { HttpFetch, Platform } from "@/platform/platform";
import { withOptionalTokenLimit } from "./token-limit";
import { withoutUnseenImages } from "./unseen-images";

/** For the requests of one run. */
export interface MobileModelRuntime {
  readonly model: Model;
  readonly stream: ModelsStreamFunction;
}

export const API_FACTORIES = {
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
  const { api, provider } = config;
  const key = apiKey || (modelRequiresApiKey(provider) ? "" : PLACEHOLDER_API_KEY);
  const capabilities = resolveModelCapabilities(config);
  const diagnosticFetch = createDiagnosticFetch(fetch, config);
  const wireFetch = withOptionalTokenLimit(diagnosticFetch, config, capabilities);
  const wire = API_FACTORIES[api](wireFetch, requestTimeouts);
  const send = withoutUnseenImages(
    geminiOpenAIModelId(config) ? withGeminiOpenAIToolSignatures(wire.stream) : wire.stream,
  );
  const openCodeHeaders = createOpenCodeRequestHeaders(config, random);
  const siteHeaders = createSiteSessionHeaders(config, random);
  const stream: ModelsStreamFunction = (model, context, options = {}) => {
    const { sessionId } = options;
    const headers = {
      ...options.headers,
      ...openCodeHeaders(sessionId),
      ...siteHeaders(sessionId),
    };
    return send(model, normalizeContext(context), {
      ...options,
      headers,
      apiKey: options.apiKey ?? key,
    });
  };

  return { stream, model: createMobileModel(config, capabilities) };
}

function createMobileModel(
  { api, provider, baseUrl, label, modelId, requestModelId = modelId }: CustomModelConfig,
  { reasoning, input, contextWindow, maxTokens }: ModelCapabilities,
): Model {
  return {
    id: requestModelId,
    name: label,
    api,
    provider,
    baseUrl: normalizeBaseUrl(baseUrl),
    reasoning,
    input,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow,
    maxTokens,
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
