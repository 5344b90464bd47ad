import type { ConversationMessage } from "./message";

/**
 * Without what providers refuse in a history: thinking that no text or call follows, as after a
 * reply that was cut while it thought, replies that are empty but for that, and thinking that came
 * as a part of the text.
 */
export function replayableMessages(messages: readonly ConversationMessage[]) {
  return messages.flatMap((message): ConversationMessage | [] => {
    if (message.role !== "assistant") return message;
    const content = message.content.filter(
      (block) => block.type !== "thinking" || block.fromText !== true,
    );
    const end = content.findLastIndex(
      (block) => block.type === "toolCall" || (block.type === "text" && /\S/.test(block.text)),
    );
    return end < 0 ? [] : { ...message, content: content.slice(0, end + 1) };
  });
}
