import { endpoint } from "@/agent/transport/http/endpoint";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { toolParameters } from "./conversion";
import { ResponsesConsumer } from "./responses-consumer";
import { responsesInput } from "./responses-input";

/**
 * OpenAI's Responses. Nothing is stored there: the reasoning travels with the conversation. Models
 * that don't reason refuse to be asked for it.
 */
export function openAIResponsesMobileApi(fetch: HttpFetch, timeouts?: RequestTimeouts): ModelApi {
  return mobileApi(adapter, fetch, timeouts);
}

const adapter: ProviderAdapter = {
  request: (model, context, { apiKey, temperature, maxTokens }) => ({
    url: endpoint(model.baseUrl.replace(/\/responses\/?$/, ""), "/responses"),
    headers: { authorization: `Bearer ${apiKey}` },
    payload: {
      model: model.id,
      input: responsesInput(context),
      stream: true,
      store: false,
      ...(model.reasoning && { include: ["reasoning.encrypted_content"] }),
      ...(context.systemPrompt !== "" && { instructions: context.systemPrompt }),
      ...(temperature !== undefined && { temperature }),
      ...(maxTokens !== undefined && { max_output_tokens: maxTokens }),
      ...(context.tools.length > 0 && {
        tools: context.tools.map(({ name, description, parameters }) => ({
          type: "function",
          name,
          description,
          parameters: toolParameters(parameters),
          strict: false,
        })),
      }),
    },
  }),
  createConsumer: (state) => new ResponsesConsumer(state),
};
