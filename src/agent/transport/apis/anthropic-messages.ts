import type { JsonRecord } from "@/agent/transport/http/json-values";
import type { RequestContext } from "@/agent/transport/http/provider-adapter";
import type { AssistantContent, ConversationMessage } from "@/agent/transport/messages/message";
import { alternating, messageText } from "./conversion";

export function anthropicMessages({ messages }: RequestContext): JsonRecord[] {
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
