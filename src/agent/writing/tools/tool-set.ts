import type { AgentTool } from "@/agent/loop/tool";
import {
  emptyToolArgumentsDiagnostic,
  guardEmptyToolArguments,
} from "@/agent/toolkit/empty-arguments";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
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
    .map((tool) => (WORK_TOOLS.has(tool.name) ? { ...tool, prepareArguments: withBareIds } : tool));
  const log = host.transportDiagnostic ?? logModelTransportDiagnostic;
  return guardEmptyToolArguments(tools, (toolName) =>
    log(emptyToolArgumentsDiagnostic(run.model, toolName)),
  );
}
