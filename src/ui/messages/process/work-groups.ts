/*
 * Folds a flat list of items into rows: neighbouring thinking and tool calls become one work
 * group, and inside it neighbouring calls other than writes become one tool group. foldWorkGroups
 * walks the list once and passes each finished stretch to foldToolGroups. The label functions then
 * read the groups, taking the last item as the current activity.
 */
import type { ThinkingItem, ToolItem } from "./items";
import { refusedChanges } from "./refused-changes";
import { toolActivityLabel } from "./tool-labels";
import type { ProcessTool } from "./tools";

/** Consecutive tool calls other than writes. */
export interface ToolGroupItem {
  readonly type: "tool-group";
  readonly id: string;
  readonly tools: readonly ProcessTool[];
}

/** Consecutive thinking and tool calls. */
export interface WorkGroupItem {
  readonly type: "work-group";
  readonly id: string;
  readonly running: boolean;
  readonly items: readonly (WorkItem | ToolGroupItem)[];
}

type WorkItem = ThinkingItem | ToolItem;

/**
 * Only these two fields are read, so richer items pass through with their own type and identity.
 */
interface OtherItem {
  readonly type: "response" | "compaction" | "retry" | "subagent" | "approval";
  readonly content?: string;
}

/** Only a group at the very end can be `running`. */
export function foldWorkGroups<Other extends OtherItem>(
  items: readonly (WorkItem | Other)[],
  running: boolean,
): readonly (WorkGroupItem | Other)[] {
  const folded: (WorkGroupItem | Other)[] = [];
  let work: WorkItem[] = [];
  const closeGroup = (isRunning: boolean) => {
    const [first] = work;
    if (!first) return;
    // The first item names the group, so the id stays the same while later items join it.
    const id = `work:${first.id}`;
    folded.push({ type: "work-group", id, running: isRunning, items: foldToolGroups(work) });
    work = [];
  };
  for (const item of items) {
    // An empty response is dropped without closing the group: thinking, empty response, tool call
    // still make one work group.
    if (isWorkItem(item)) work.push(item);
    else if (item.type !== "response" || item.content !== "") {
      closeGroup(false);
      folded.push(item);
    }
  }
  // If the last item kept was not work, the list is empty here and nothing is added, so no earlier
  // group is marked as running.
  closeGroup(running);
  return folded;
}

function isWorkItem(item: WorkItem | OtherItem): item is WorkItem {
  return item.type === "thinking" || item.type === "tool";
}

function foldToolGroups(work: readonly WorkItem[]): WorkGroupItem["items"] {
  const folded: (WorkItem | ToolGroupItem)[] = [];
  let tools: ProcessTool[] = [];
  for (const item of work) {
    if (item.type === "thinking" || item.tool.kind === "write") {
      folded.push(item);
      // This must be a new array: the group already pushed still holds the old one, and emptying
      // that would empty the group.
      tools = [];
      continue;
    }
    // The group goes in before its calls and shares this array, so the pushes below fill it. Read,
    // read, edit, read gives a group of two, the edit, and a group of one.
    if (tools.length === 0) folded.push({ type: "tool-group", id: `${item.id}:tools`, tools });
    tools.push(item.tool);
  }
  return folded;
}

export function workGroupActivityLabel({ running, items }: WorkGroupItem): string {
  if (!running) {
    // Calls inside tool groups are never writes, so only the items left on their own are checked
    // for refusals.
    const changes = items.flatMap((item) => (item.type === "tool" ? item.tool : []));
    return refusedChanges(changes) === "none" ? "处理完成" : "处理完成，有修改失败";
  }
  const last = items.at(-1);
  if (last?.type === "thinking") return "思考中";
  // In a tool group the latest call speaks for the group, even if an earlier one is still running.
  const tool = last?.type === "tool" ? last.tool : last?.tools.at(-1);
  return tool ? toolActivityLabel(tool.toolName) : "处理完成";
}

export function toolGroupIsRunning(tools: readonly ProcessTool[]): boolean {
  return tools.some(({ status }) => status === "running");
}

export function toolGroupLabel(tools: readonly ProcessTool[]): string {
  return toolGroupIsRunning(tools) ? "执行中" : "执行完成";
}
