import type { AssistantMessage, Message, ToolCall } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { textStart } from "@/domain/core/text/cut-text";

const MAX_TOOL_RESULT_LENGTH = 2000;

/** One labelled text, so that the model summarises the conversation instead of continuing it. */
export function serializeConversation(messages: readonly Message[]): string {
  return messages.flatMap(partsOf).join("\n\n");
}

function partsOf(message: Message): string[] {
  if (message.role === "assistant") return replyParts(message);
  if (message.role !== "user" && message.role !== "toolResult") return [];
  const text = contentText(message.content, "");
  if (text === "") return [];
  return [message.role === "user" ? `[User]: ${text}` : `[Tool result]: ${shortened(text)}`];
}

function replyParts({ content }: AssistantMessage): string[] {
  const thoughts = content.flatMap((block) => (block.type === "thinking" ? [block.thinking] : []));
  const texts = content.flatMap((block) => (block.type === "text" ? [block.text] : []));
  const calls = content.flatMap((block) => (block.type === "toolCall" ? [callText(block)] : []));
  return [
    ...labelled("[Assistant thinking]: ", thoughts, "\n"),
    ...labelled("[Assistant]: ", texts, "\n"),
    ...labelled("[Assistant tool calls]: ", calls, "; "),
  ];
}

function labelled(label: string, items: readonly string[], separator: string): string[] {
  return items.length === 0 ? [] : [label + items.join(separator)];
}

function callText(call: ToolCall): string {
  const pairs = Object.entries(call.arguments ?? {}).map(
    ([key, value]) => `${key}=${compactJson(value)}`,
  );
  return `${call.name}(${pairs.join(", ")})`;
}

export function compactJson(value: unknown): string {
  const fallback = "[unserializable]";
  try {
    return JSON.stringify(value) ?? fallback;
  } catch {
    return fallback; // cyclic, or a big integer
  }
}

function shortened(text: string): string {
  if (text.length <= MAX_TOOL_RESULT_LENGTH) return text;
  const kept = textStart(text, MAX_TOOL_RESULT_LENGTH);
  return `${kept}\n\n[... ${text.length - kept.length} more characters truncated]`;
}
