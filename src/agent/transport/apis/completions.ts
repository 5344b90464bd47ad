import type { JsonRecord } from "@/agent/transport/http/json-values";
import { mobileApi } from "@/agent/transport/http/mobile-api";
import type { ProviderAdapter, RequestContext } from "@/agent/transport/http/provider-adapter";
import type { RequestTimeouts } from "@/agent/transport/http/request-lifetime";
import type { ConversationMessage, UserMessage } from "@/agent/transport/messages/message";
import type { ModelIdentity } from "@/agent/transport/messages/model";
import type { ModelApi } from "@/agent/transport/stream/model-api";
import type { HttpFetch } from "@/platform/platform";
import { CompletionsConsumer } from "./completions-consumer";
import { completionsReasoningHistory } from "./completions-reasoning";
import { dataUrl, endpoint, messageText, toolParameters } from "./conversion";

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

function completionsMessages(context: RequestContext, model: ModelIdentity): JsonRecord[] {
  const { systemPrompt, messages } = context;
  const entries = messages.map((message) => entryOf(message, model));
  return systemPrompt ? [{ role: "system", content: systemPrompt }, ...entries] : entries;
}

function entryOf(message: ConversationMessage, model: ModelIdentity): JsonRecord {
  if (message.role === "user") return { role: "user", content: userContent(message) };
  if (message.role === "toolResult") {
    return { role: "tool", tool_call_id: message.toolCallId, content: messageText(message) };
  }
  const calls = message.content.filter((block) => block.type === "toolCall");
  return {
    role: "assistant",
    content: messageText(message) || null,
    ...completionsReasoningHistory(message, model),
    ...(calls.length > 0 && {
      tool_calls: calls.map((call) => ({
        id: call.id,
        type: "function",
        function: { name: call.name, arguments: JSON.stringify(call.arguments) },
      })),
    }),
  };
}

function userContent({ content }: UserMessage): string | JsonRecord[] {
  if (typeof content === "string") return content;
  return content.map((block) =>
    block.type === "text"
      ? { type: "text", text: block.text }
      : { type: "image_url", image_url: { url: dataUrl(block) } },
  );
}
