import { isWebToolName } from "@/domain/agent/tools/names";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { ProcessEvent } from "./events";
import { toolDetailLine } from "./tool-detail-line";
import { processToolLabel, type ToolKind, toolKind } from "./tool-labels";
import type { ToolStatus } from "./tool-status";
import { webToolDetail } from "./web-tools";

/** One tool call as its row shows it. */
export interface ProcessTool {
  /** The id of the tool call. */
  readonly id: string;
  readonly toolName: string;
  readonly kind: ToolKind;
  readonly status: ToolStatus;
  readonly label: string;
  /** One line under the label; may be empty. */
  readonly detail: string;
  readonly inputSummary: string;
  readonly resultSummary: string;
}

/** A child run reports its calls as activities, in the shape of a reply's events. */
type Step = ProcessEvent | SubagentActivity;
type StepOf<Type> = Extract<Step, { readonly type: Type }>;

/** The calls in the order of their first events. An unchanged call keeps its record's identity. */
export function processTools(events: readonly Step[]): readonly ProcessTool[] {
  const tools: ProcessTool[] = [];
  const positions = new Map<string, number>();
  for (const event of events) {
    if (event.type === "tool-start") {
      positions.set(event.toolCallId, tools.length);
      tools.push(startedTool(event));
    } else if (event.type === "tool-end") {
      const at = positions.get(event.toolCallId) ?? tools.length;
      positions.set(event.toolCallId, at);
      tools[at] = endedTool(tools[at] ?? runningTool(event.toolCallId, event.toolName))(event);
    }
  }
  return tools;
}

export function runningTool(id: string, toolName: string, inputSummary = ""): ProcessTool {
  return {
    id,
    toolName,
    kind: toolKind(toolName),
    status: "running",
    label: processToolLabel(toolName, "running", "", inputSummary),
    detail: isWebToolName(toolName) ? "" : toolDetailLine(inputSummary),
    inputSummary,
    resultSummary: "",
  };
}

// Memoized by the events' identity: a streaming reply asks twenty times a second, and would
// otherwise scan up to 7,000 characters of every earlier call and render its row again.
const startedTool = memoizeWeakly((start: StepOf<"tool-start">) =>
  runningTool(start.toolCallId, start.toolName, start.inputSummary),
);

const endedTool = memoizeWeakly((tool: ProcessTool) =>
  memoizeWeakly(
    ({ toolName, status, resultSummary }: StepOf<"tool-end">): ProcessTool => ({
      ...tool,
      status,
      resultSummary,
      label: processToolLabel(toolName, status, resultSummary, tool.inputSummary),
      detail: isWebToolName(toolName)
        ? webToolDetail(toolName, status, resultSummary)
        : toolDetailLine(resultSummary),
    }),
  ),
);
