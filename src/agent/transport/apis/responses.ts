import { type JsonRecord, record } from "@/agent/transport/http/json-values";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter, RequestContext } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { AssistantContent, UserMessage } from "@/agent/transport/messages/message";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { dataUrl, endpoint, messageText, toolParameters } from "./conversion";
import { ResponsesConsumer } from "./responses-consumer";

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

function responsesInput({ messages }: RequestContext): JsonRecord[] {
  return messages.flatMap((message): JsonRecord[] => {
    if (message.role === "user") return [{ role: "user", content: userContent(message) }];
    if (message.role === "assistant") {
      return message.content.flatMap((block) => replayedItems(block, message.api));
    }
    const output = messageText(message);
    return [{ type: "function_call_output", call_id: message.toolCallId, output }];
  });
}

function userContent({ content }: UserMessage): string | JsonRecord[] {
  if (typeof content === "string") return content;
  return content.map((block) =>
    block.type === "text"
      ? { type: "input_text", text: block.text }
      : { type: "input_image", image_url: dataUrl(block), detail: "auto" },
  );
}

function replayedItems(block: AssistantContent, api: string): JsonRecord[] {
  if (block.type === "text") return block.text ? [{ role: "assistant", content: block.text }] : [];
  if (block.type === "toolCall") {
    const { id, name } = block;
    return [
      { type: "function_call", call_id: id, name, arguments: JSON.stringify(block.arguments) },
    ];
  }
  if (api !== "openai-responses" || !block.thinkingSignature) return [];
  const item = record(JSON.parse(block.thinkingSignature));
  return item.type === "reasoning" ? [item] : [];
}
