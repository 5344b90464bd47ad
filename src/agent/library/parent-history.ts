import { type AgentMessage, toolCallsOf } from "@/agent/loop/messages";

/**
 * The writing agent's transcript as a manager can continue it: without system messages, calls that
 * have no result (such as the one that started the manager) and results that have no call.
 */
export function snapshotLibraryParentHistory(messages: readonly AgentMessage[]): AgentMessage[] {
  const called = new Set(messages.flatMap(toolCallsOf).map(({ id }) => id));
  const answered = new Set(
    messages.filter((message) => message.role === "toolResult").map(({ toolCallId }) => toolCallId),
  );
  return messages.flatMap((message): AgentMessage[] => {
    if (message.role === "system") return [];
    if (message.role === "toolResult") return called.has(message.toolCallId) ? [message] : [];
    if (message.role !== "assistant") return [message];
    const content = message.content.filter(
      (part) => part.type !== "toolCall" || answered.has(part.id),
    );
    return content.length > 0 ? [{ ...message, content }] : [];
  });
}
