import { endpoint } from "@/agent/transport/http/endpoint";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { Model } from "@/agent/transport/messages/model";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { toolParameters } from "./conversion";
import { GoogleConsumer } from "./google-consumer";
import { googleContents } from "./google-contents";

export function googleGenerativeAIMobileApi(
  fetch: HttpFetch,
  timeouts?: RequestTimeouts,
): ModelApi {
  return mobileApi(adapter, fetch, timeouts);
}

const adapter: ProviderAdapter = {
  request(model, context, { apiKey = "", temperature, maxTokens }) {
    const { systemPrompt, tools } = context;
    const functionDeclarations = tools.map(({ name, description, parameters }) => ({
      name,
      description,
      parametersJsonSchema: toolParameters(parameters),
    }));
    return {
      url: streamUrl(model),
      headers: { "x-goog-api-key": apiKey },
      payload: {
        contents: googleContents(context),
        ...(systemPrompt !== "" && { systemInstruction: { parts: [{ text: systemPrompt }] } }),
        generationConfig: {
          ...(temperature !== undefined && { temperature }),
          ...(maxTokens !== undefined && { maxOutputTokens: maxTokens }),
        },
        ...(tools.length > 0 && { tools: [{ functionDeclarations }] }),
      },
    };
  },
  createConsumer: (state) => new GoogleConsumer(state),
};

function streamUrl({ baseUrl, id }: Model): string {
  const name = encodeURIComponent(id.replace(/^models\//, ""));
  return `${endpoint(baseUrl, `/models/${name}:streamGenerateContent`)}?alt=sse`;
}
