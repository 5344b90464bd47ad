import type { JsonRecord } from "@/agent/transport/http/json-values";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter, RequestContext } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import type { Model } from "@/agent/transport/messages/model";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { alternating, endpoint, messageText, toolParameters } from "./conversion";
import { GoogleConsumer } from "./google-consumer";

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

function googleContents({ messages }: RequestContext): JsonRecord[] {
  return alternating(messages, partsOf).map(({ byModel, parts }) => ({
    role: byModel ? "model" : "user",
    parts,
  }));
}

function partsOf(message: ConversationMessage): JsonRecord[] {
  if (message.role === "assistant") {
    return message.content.flatMap((block) => replayedParts(block, message.api));
  }
  if (message.role === "toolResult") {
    const response = { output: messageText(message), ...(message.isError && { error: true }) };
    return [{ functionResponse: { id: message.toolCallId, name: message.toolName, response } }];
  }
  if (typeof message.content === "string") return textParts(message.content);
  return message.content.flatMap((block) =>
    block.type === "text"
      ? textParts(block.text)
      : { inlineData: { mimeType: block.mimeType, data: block.data } },
  );
}

function replayedParts(block: AssistantContent, api: string): JsonRecord[] {
  const isOwn = api === "google-generative-ai";
  if (block.type === "toolCall") {
    const functionCall = { id: block.id, name: block.name, args: block.arguments };
    return [signed({ functionCall }, block.thoughtSignature)];
  }
  if (block.type === "text") return textParts(block.text, isOwn ? block.textSignature : "");
  if (!isOwn || !block.thinkingSignature) return [];
  return [signed({ text: block.thinking, thought: true }, block.thinkingSignature)];
}

/** The API refuses an empty part, unless it carries a signature. */
function textParts(text: string, thoughtSignature?: string): JsonRecord[] {
  return text || thoughtSignature ? [signed({ text }, thoughtSignature)] : [];
}

function signed(part: JsonRecord, thoughtSignature: string | undefined): JsonRecord {
  return thoughtSignature ? { ...part, thoughtSignature } : part;
}
