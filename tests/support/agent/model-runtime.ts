import type { Context } from "@/agent/transport/messages/system-messages";
import { mobileRequestOptions } from "@/agent/transport/providers/request-options";
import { createMobileModelRuntime } from "@/agent/transport/runtime/model-runtime";
import type { StreamOptions } from "@/agent/transport/stream/model-api";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { HttpFetch } from "@/platform/platform";
import { webRandom } from "@/platform/web-random";

export interface SentRequest {
  readonly headers: Headers;
  readonly body: Record<string, unknown>;
}

/** A real runtime that is asked as an agent run asks it, and keeps what it sent. */
export function runtimeOver(answer: HttpFetch, config: CustomModelConfig, apiKey = "key") {
  const requests: SentRequest[] = [];
  const fetch: HttpFetch = (url, request) => {
    requests.push({ headers: new Headers(request?.headers), body: JSON.parse(`${request?.body}`) });
    return answer(url, request);
  };
  const { stream, model } = createMobileModelRuntime({ fetch, random: webRandom }, config, apiKey);
  const ask = (context: Context, options: StreamOptions = {}) =>
    stream(model, context, { ...mobileRequestOptions(config), ...options }).result();
  return { ask, requests };
}
