import type { JsonRecord } from "@/agent/transport/http/json-values";
import type { RequestContext } from "@/agent/transport/http/provider-adapter";
import type { ConversationMessage, UserMessage } from "@/agent/transport/messages/message";
import type { ModelIdentity } from "@/agent/transport/messages/model";
import { completionsReasoningHistory } from "./completions-reasoning";
import { dataUrl, messageText } from "./conversion";

export function completionsMessages(context: RequestContext, model: ModelIdentity): JsonRecord[] {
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
