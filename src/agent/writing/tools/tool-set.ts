import type { AgentTool } from "@/agent/loop/tool";
import {
  emptyToolArgumentsDiagnostic,
  guardEmptyToolArguments,
} from "@/agent/toolkit/empty-arguments";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import { renderFailedSaves } from "@/domain/proposals/settlements";
import { withBareIds } from "./bare-ids";
import type { BookToolState } from "./book/state";
import { createKilnBookWritingAgentTools } from "./book/tools";
import type { ToolRunContext, WritingToolHost } from "./execution";
import { createKilnLongWritingAgentTools } from "./long/tools";

/** Those whose arguments name objects of the work. */
const WORK_TOOLS: ReadonlySet<string> = new Set<WritingAgentToolName>([
  "list",
  "read",
  "create",
  "edit",
  "delete",
  "propose_continuity_commit",
]);

/** The tools through which one agent reads and changes the run's work, in the run's order. */
export function createKilnWritingAgentTools(
  run: ToolRunContext,
  executor: WritingAgentToolExecutor,
  host: WritingToolHost,
  bookState?: BookToolState,
): AgentTool[] {
  if (!run.projectId || !run.workspaceType) return [];
  const available =
    run.workspaceType === "long"
      ? createKilnLongWritingAgentTools(run, executor, host)
      : createKilnBookWritingAgentTools(run, run.workspaceType, executor, host, bookState);
  const tools = run.toolNames
    .flatMap((name) => available.filter((tool) => tool.name === name))
    .map((tool) => (WORK_TOOLS.has(tool.name) ? { ...tool, prepareArguments: withBareIds } : tool))
    .map((tool) => tellingOfFailedSaves(tool, executor));
  const log = host.transportDiagnostic ?? logModelTransportDiagnostic;
  return guardEmptyToolArguments(tools, (toolName) =>
    log(emptyToolArgumentsDiagnostic(run.model, toolName)),
  );
}

/** A change is saved while the run goes on, so its own result can't say whether that has worked. */
function tellingOfFailedSaves(tool: AgentTool, executor: WritingAgentToolExecutor): AgentTool {
  return {
    ...tool,
    async execute(...call) {
      const result = await tool.execute(...call);
      const failures = renderFailedSaves(await executor.failedSaves());
      if (failures === "") return result;
      // First, so that nobody takes it for the end of a text that was read.
      const content = [{ type: "text", text: `${failures}\n` } as const, ...(result.content ?? [])];
      return { ...result, content };
    },
  };
}
