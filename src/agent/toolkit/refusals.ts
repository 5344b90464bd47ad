import { type AgentTool, RefusedChange } from "@/agent/loop/tool";
import { isRecord } from "@/domain/core/is-record";

/** For a tool that changes something: its failures and its answers without a change are refusals. */
export function markingRefusals(tool: AgentTool): AgentTool {
  return {
    ...tool,
    async execute(...call) {
      const result = await tool.execute(...call).catch((cause: Error) => {
        throw new RefusedChange(cause.message, { cause });
      });
      const { details } = result;
      return isRecord(details) && details.kind === "none" ? { ...result, isRefusal: true } : result;
    },
  };
}
