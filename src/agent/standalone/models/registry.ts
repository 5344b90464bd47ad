import { endWithError } from "@/agent/standalone/end-with-error";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { failedReply, type Model } from "@/agent/transport/messages/model";
import { normalizeContext } from "@/agent/transport/messages/system-messages";
import {
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
} from "@/agent/transport/stream/assistant-stream";
import type { ModelApi, ModelsStreamFunction } from "@/agent/transport/stream/model-api";
import type { ApiKeyAuth, AuthContext } from "./auth";
import type { CredentialStore } from "./credential-store";
import { lazyStream } from "./lazy-api";

export interface Provider {
  readonly id: string;
  readonly name: string;
  readonly auth: { readonly apiKey: ApiKeyAuth };
  readonly models: readonly Model[];
  readonly api: ModelApi;
}

/** Routes each request to the API of its model's provider. */
export interface Models {
  readonly setProvider: (provider: Provider) => void;
  readonly stream: ModelsStreamFunction;
  readonly streamSimple: ModelsStreamFunction;
  /** The finished reply; a failed request gives one that stopped with "error" or "aborted". */
  readonly completeSimple: (
    ...request: Parameters<ModelsStreamFunction>
  ) => Promise<AssistantMessage>;
}

export function createProvider(provider: Omit<Provider, "name"> & { name?: string }): Provider {
  return { ...provider, name: provider.name ?? provider.id };
}

export function createModels(sources: {
  readonly credentials: CredentialStore;
  readonly authContext: AuthContext;
}): Models {
  const providers = new Map<string, Provider>();

  function route(operation: "stream" | "streamSimple"): ModelsStreamFunction {
    return (model, context, options = {}) => {
      const provider = providers.get(model.provider);
      if (!provider) return unknownProviderStream(model);
      const send = (apiKey: string | undefined) =>
        provider.api[operation](model, normalizeContext(context), { ...options, apiKey });
      if (options.apiKey !== undefined) return send(options.apiKey);
      return lazyStream(model, async () => send(await resolveApiKey(provider)));
    };
  }

  // Without the request's signal: the API itself reports an abort, as "aborted".
  async function resolveApiKey({ id, auth }: Provider): Promise<string | undefined> {
    const credential = await sources.credentials.read(id);
    const resolution = await auth.apiKey.resolve({ ctx: sources.authContext, credential });
    return resolution?.auth.apiKey;
  }

  return {
    setProvider: (provider) => {
      providers.set(provider.id, provider);
    },
    stream: route("stream"),
    streamSimple: route("streamSimple"),
    completeSimple: (...request) => route("streamSimple")(...request).result(),
  };
}

function unknownProviderStream(model: Model): AssistantMessageEventStream {
  const stream = createAssistantMessageEventStream();
  endWithError(stream, failedReply(model, `Unknown provider: ${model.provider}`, Date.now()));
  return stream;
}
