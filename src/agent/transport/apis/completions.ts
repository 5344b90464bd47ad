import { endpoint } from "@/agent/transport/http/endpoint";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { CompletionsConsumer } from "./completions-consumer";
import { completionsMessages } from "./completions-messages";
import { toolParameters } from "./conversion";

/** OpenAI's Chat Completions, which most providers speak. */
export function openAICompletionsMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi(adapter, fetch, timeouts);
}

const adapter: ProviderAdapter = {
  request: (model, context, { apiKey, temperature, maxTokens }) => ({
    url: endpoint(model.baseUrl.replace(/\/chat\/completions\/?$/, ""), "/chat/completions"),
    headers: { authorization: `Bearer ${apiKey}` },
    payload: {
      model: model.id,
      messages: completionsMessages(context, model),
      stream: true,
      stream_options: { include_usage: true },
      ...(temperature !== undefined && { temperature }),
      ...(maxTokens !== undefined && { max_tokens: maxTokens }),
      ...(context.tools.length > 0 && {
        tools: context.tools.map(({ name, description, parameters }) => ({
          type: "function",
          function: { name, description, parameters: toolParameters(parameters) },
        })),
      }),
    },
  }),
  createConsumer: (state) => new CompletionsConsumer(state),
};
