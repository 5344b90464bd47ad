import type { AgentTool } from "@/agent/loop/tool";
import {
  emptyToolArgumentsDiagnostic,
  guardEmptyToolArguments,
} from "@/agent/toolkit/empty-arguments";
import { markingRefusals } from "@/agent/toolkit/refusals";
import { tellingOfReplies } from "@/agent/toolkit/reply-starts";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import { agentToolsOfKind } from "@/domain/agent/tools/names";
import { isRecord } from "@/domain/core/is-record";
import { renderFailedSaves } from "@/domain/proposals/settlements";
import type { BookToolState } from "./book/state";
import { createKilnBookWritingAgentTools } from "./book/tools";
import type { ToolRunContext, WritingToolHost } from "./execution";
import { createKilnLongWritingAgentTools } from "./long/tools";

const CHANGING_TOOLS = agentToolsOfKind("write");

/** Those whose arguments name objects of the work. */
const WORK_TOOLS: ReadonlySet<string> = agentToolsOfKind("read", "write");

/** The tools through which one agent reads and changes the run's work, in the run's order. */
export function createKilnWritingAgentTools(
  run: ToolRunContext,
  executor: WritingAgentToolExecutor,
  host: WritingToolHost,
  bookState: BookToolState,
): AgentTool[] {
  if (!run.projectId || !run.workspaceType) return [];
  const available =
    run.workspaceType === "long"
      ? createKilnLongWritingAgentTools(run, executor, host)
      : createKilnBookWritingAgentTools(run, run.workspaceType, executor, host, bookState);
  const tools = run.toolNames
    .flatMap((name) => available.filter((tool) => tool.name === name))
    .map((tool) => (WORK_TOOLS.has(tool.name) ? { ...tool, prepareArguments: withBareIds } : tool))
    .map((tool) => (CHANGING_TOOLS.has(tool.name) ? markingRefusals(tool) : tool))
    .map((tool) => tellingOfFailedSaves(tool, executor));
  return guardEmptyToolArguments(
    tellingOfReplies(tools, () => executor.startReply()),
    (toolName) => host.transportDiagnostic(emptyToolArgumentsDiagnostic(run.model, toolName)),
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

const PLAIN_ID = /^[\w.:-]+$/;
const OBJECT_ID = /[a-z]+_[A-Za-z0-9](?:[\w.:-]*[A-Za-z0-9])?/g;
const ID_FIELD = /(^|_)ids?$/;

/**
 * For the tools that name objects of the work. The prompts show an object as "雨夜 (section_1)" or
 * "section_id=section_1", and models copy that where only the id belongs.
 */
function withBareIds(args: unknown): unknown {
  if (Array.isArray(args)) return args.map(withBareIds);
  if (!isRecord(args)) return args;
  const fields = Object.entries(args).map(([name, value]) => [
    name,
    ID_FIELD.test(name) ? bareIds(value) : withBareIds(value),
  ]);
  return Object.fromEntries(fields);
}

function bareIds(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(bareIds);
  if (typeof value !== "string" || PLAIN_ID.test(value.trim())) return value;
  const [id, another] = new Set(value.replace(/\w+=/g, "").match(OBJECT_ID));
  return id && !another ? id : value;
}
