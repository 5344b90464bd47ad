/*
 * Converts the conversation into the flat list of input items that Responses takes. One assistant
 * message can become several items or none, since text, calls and reasoning each stand alone,
 * while a user message and a tool result give one item each.
 */
import { type JsonRecord, record } from "@/agent/transport/http/json-values";
import type { RequestContext } from "@/agent/transport/http/provider-adapter";
import type { AssistantContent, UserMessage } from "@/agent/transport/messages/message";
import { dataUrl, messageText } from "./conversion";

export function responsesInput({ messages }: RequestContext): JsonRecord[] {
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
  // An empty text gives no item instead of an empty message.
  if (block.type === "text") return block.text ? [{ role: "assistant", content: block.text }] : [];
  if (block.type === "toolCall") {
    const { id, name } = block;
    return [
      { type: "function_call", call_id: id, name, arguments: JSON.stringify(block.arguments) },
    ];
  }
  // The API is checked before parsing, because a signature from elsewhere need not be JSON. An
  // item of another type is dropped as well.
  if (api !== "openai-responses" || !block.thinkingSignature) return [];
  const item = record(JSON.parse(block.thinkingSignature));
  return item.type === "reasoning" ? [item] : [];
}
