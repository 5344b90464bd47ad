import { endpoint } from "@/agent/transport/http/endpoint";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { AnthropicConsumer } from "./anthropic-consumer";
import { anthropicMessages } from "./anthropic-messages";
import { toolParameters } from "./conversion";

export function anthropicMessagesMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi(adapter, fetch, timeouts);
}

const adapter: ProviderAdapter = {
  request: (model, context, { apiKey = "", temperature, maxTokens }) => ({
    url: messagesUrl(model.baseUrl),
    headers: {
      "x-api-key": apiKey,
      "anthropic-version": "2023-06-01",
      ...(model.provider === "kimi-coding" && { authorization: `Bearer ${apiKey}` }),
    },
    payload: {
      model: model.id,
      messages: anthropicMessages(context),
      stream: true,
      max_tokens: maxTokens ?? model.maxTokens,
      ...(context.systemPrompt !== "" && { system: context.systemPrompt }),
      ...(temperature !== undefined && { temperature }),
      ...(context.tools.length > 0 && {
        tools: context.tools.map(({ name, description, parameters }) => ({
          name,
          description,
          input_schema: toolParameters(parameters),
        })),
      }),
    },
  }),
  createConsumer: (state) => new AnthropicConsumer(state),
};

/** Providers publish their address with the version or without it. */
function messagesUrl(baseUrl: string): string {
  const base = baseUrl.replace(/\/messages\/?$/, "");
  const hasVersion = /\/v\d+\/*$/.test(new URL(base).pathname);
  return endpoint(base, hasVersion ? "/messages" : "/v1/messages");
}
