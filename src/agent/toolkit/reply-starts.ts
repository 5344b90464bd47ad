import type { AgentTool } from "@/agent/loop/tool";

/**
 * Calls back before the first call of each reply. Only then has the model seen what the calls of its
 * last reply have answered.
 */
export function tellingOfReplies(tools: readonly AgentTool[], startReply: () => void): AgentTool[] {
  let current: unknown;
  return tools.map((tool) => ({
    ...tool,
    execute(id, args, signal, onUpdate, reply) {
      if (reply === undefined || reply !== current) startReply();
      current = reply;
      return tool.execute(id, args, signal, onUpdate, reply);
    },
  }));
}
