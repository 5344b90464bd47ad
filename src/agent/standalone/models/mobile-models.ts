import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import { API_FACTORIES } from "@/agent/transport/runtime/model-runtime";
import type { ModelsStreamFunction } from "@/agent/transport/stream/model-api";
import type { WireApi } from "@/domain/models/settings";
import type { HttpFetch } from "@/platform/platform";
import { createMobileAuthContext, storedCredentialApiKeyAuth } from "./auth";
import { type CredentialStore, InMemoryCredentialStore } from "./credential-store";
import { createModels, createProvider, type Models } from "./registry";

export const MOBILE_STREAM_API = "openai-completions";
export const MOBILE_PROVIDER_ID = "openai-compatible";

export interface MobileModelsOptions {
  readonly fetch: HttpFetch;
  readonly credentials?: CredentialStore;
  readonly providerId?: string;
  readonly api?: WireApi;
  readonly requestTimeouts?: RequestTimeouts | undefined;
  readonly apiKey?: string;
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
