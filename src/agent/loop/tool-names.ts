import type { AssistantMessage } from "@/agent/transport/messages/message";
import type { AgentTool } from "./tool";

const MAX_NAME_LENGTH = 64;

/**
 * Some models write "functions.read" or " read" for "read". Any other name that no tool can have is
 * replaced as well: providers refuse it when the reply is sent back.
 */
export function withToolNames(
  reply: AssistantMessage,
  tools: readonly AgentTool[] = [],
): AssistantMessage {
  if (!reply.content.some(({ type }) => type === "toolCall")) return reply;
  const known = new Set(tools.map(({ name }) => name));
  const content = reply.content.map((block) => {
    if (block.type !== "toolCall" || known.has(block.name)) return block;
    const words = block.name.split(/[^\w-]+/).filter(Boolean);
    const name = words.findLast((word) => known.has(word)) ?? words.join("_");
    return { ...block, name: name.slice(0, MAX_NAME_LENGTH) || "unknown" };
  });
  return { ...reply, content };
}
