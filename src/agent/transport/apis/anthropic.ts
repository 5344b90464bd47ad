import type { JsonRecord } from "@/agent/transport/http/json-values";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter, RequestContext } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { AnthropicConsumer } from "./anthropic-consumer";
import { alternating, endpoint, messageText, toolParameters } from "./conversion";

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

function anthropicMessages({ messages }: RequestContext): JsonRecord[] {
  return alternating(messages, blocksOf).map(({ byModel, parts }) => ({
    role: byModel ? "assistant" : "user",
    content: parts,
  }));
}

function blocksOf(message: ConversationMessage): JsonRecord[] {
  if (message.role === "assistant") {
    return message.content.flatMap((block) => replayedBlocks(block, message.api));
  }
  if (message.role === "toolResult") {
    const { toolCallId, isError } = message;
    const content = messageText(message);
    return [{ type: "tool_result", tool_use_id: toolCallId, content, is_error: isError }];
  }
  if (typeof message.content === "string") return [{ type: "text", text: message.content }];
  return message.content.flatMap((block) =>
    block.type === "text"
      ? textBlocks(block.text)
      : { type: "image", source: { type: "base64", media_type: block.mimeType, data: block.data } },
  );
}

function replayedBlocks(block: AssistantContent, api: string): JsonRecord[] {
  if (block.type === "text") return textBlocks(block.text);
  if (block.type === "toolCall") {
    return [{ type: "tool_use", id: block.id, name: block.name, input: block.arguments }];
  }
  const signature = block.thinkingSignature;
  if (api !== "anthropic-messages" || !signature) return [];
  if (block.redacted) return [{ type: "redacted_thinking", data: signature }];
  return [{ type: "thinking", thinking: block.thinking, signature }];
}

/** The API refuses a blank text block, though a model may write one before a tool call. */
function textBlocks(text: string): JsonRecord[] {
  return /\S/.test(text) ? [{ type: "text", text }] : [];
}
