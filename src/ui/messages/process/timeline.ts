/*
 * Builds the ordered rows of a reply's process block from its steps, events and proposals. The
 * process items come first, with delegations turned into subagent nodes; retries are inserted by
 * time, proposals are placed among the result, and folding into work groups comes last. That order
 * is needed because proposals are placed by the positions of tool nodes: a later insertion would
 * shift those positions, and folding would hide the tools inside groups.
 */
import { SPAWN_SUBAGENT_TOOL_NAME } from "@/domain/agent/tools/names";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { type ConversationApproval, orderedApprovals } from "@/ui/messages/changes/approval";
import { isToolEvent, type ProcessEvent } from "./events";
import { type ProcessItem, processingItems, type TimedItem, type ToolItem } from "./items";
import { groupSubagentEvents, type SubagentRun, subagentToolIds } from "./subagent-runs";
import { processTools } from "./tools";
import { foldWorkGroups, type WorkGroupItem } from "./work-groups";

export type RetryItem = TimedItem<"retry"> & { readonly content: string };
type SubagentItem = TimedItem<"subagent"> & { readonly run: SubagentRun };
type ApprovalItem = TimedItem<"approval"> & { readonly approval: ConversationApproval };

type TimelineNode = ProcessItem | SubagentItem | RetryItem | ApprovalItem;
/**
 * Thinking and tool nodes appear in the final timeline only inside work groups, so they are taken
 * out of the type here.
 */
type UnfoldedNode = Exclude<TimelineNode, { readonly type: "thinking" | "tool" }>;
export type TimelineItem = UnfoldedNode | WorkGroupItem;

/** All that a process block shows, in order. Proposals are among it only while the reply streams. */
export function conversationTimeline(
  message: ChatMessage,
  events: readonly ProcessEvent[],
  approvals: readonly ConversationApproval[] = [],
): readonly TimelineItem[] {
  const nodes: TimelineNode[] = subagentTimelineNodes(message, events);
  for (const event of events) {
    if (event.type !== "retry-scheduled") continue;
    const { sequence, summary: content, occurredAt: createdAt } = event;
    // The id comes from the event's sequence, so a retry keeps it when the timeline is rebuilt.
    insertByTime(nodes, { type: "retry", id: `retry:${sequence}`, content, createdAt });
  }
  const isStreaming = message.status === "streaming";
  return foldWorkGroups<UnfoldedNode>(
    isStreaming ? withApprovals(nodes, approvals) : nodes,
    isStreaming,
  );
}

/** The process items, with each delegation to subagents as one node. */
function subagentTimelineNodes(
  message: ChatMessage,
  events: readonly ProcessEvent[],
): (ProcessItem | SubagentItem)[] {
  const runs = groupSubagentEvents(events);
  // Ids of the calls that already have a node. It drops a second item for the same call, and
  // afterwards tells which runs still lack a node.
  const shown = new Set<string>();
  const items = withSpawnCalls(processingItems(message, events), events);
  const nodes = items.flatMap((item): ProcessItem | SubagentItem | [] => {
    if (item.type !== "tool") return item;
    const { tool, createdAt } = item;
    const run = runs.get(tool.id);
    // A call counts as a delegation if it has child events or bears the spawn tool's name, so one
    // whose children have not reported yet is still a subagent node.
    if (!run && tool.toolName !== SPAWN_SUBAGENT_TOOL_NAME) {
      return message.status === "streaming" ? item : stoppedIfRunning(item);
    }
    if (shown.has(tool.id)) return [];
    shown.add(tool.id);
    // The spread order matters: `run` replaces the empty `events` when there is one, and the
    // item's `createdAt` then replaces the run's, so the node is dated by the call and not by its
    // first child.
    return subagentItem({ parentToolCallId: tool.id, events: [], ...run, tool, createdAt });
  });
  // These runs have child events but no call item, so the time of their first event places them.
  for (const [id, run] of runs) if (!shown.has(id)) insertByTime(nodes, subagentItem(run));
  return nodes;
}

/** Adds the `spawn_subagent` calls for which the reply has no step. */
function withSpawnCalls(items: readonly ProcessItem[], events: readonly ProcessEvent[]) {
  const calls = events.filter(isToolEvent).filter((e) => e.toolName === SPAWN_SUBAGENT_TOOL_NAME);
  const all = [...items];
  for (const tool of processTools(calls)) {
    const first = calls.find(({ toolCallId }) => toolCallId === tool.id);
    // A step for the call already gives it an item; adding another would show the delegation
    // twice.
    if (!first || all.some((item) => item.type === "tool" && item.tool.id === tool.id)) continue;
    insertByTime(all, { type: "tool", id: tool.id, tool, createdAt: first.occurredAt });
  }
  return all;
}

/**
 * Changes a copy and leaves the given item as it was. Items that are not running come back as the
 * same object.
 */
export function stoppedIfRunning(item: ToolItem): ToolItem {
  if (item.tool.status !== "running") return item;
  return { ...item, tool: { ...item.tool, status: "cancelled", label: "工具已停止" } };
}

function subagentItem(run: SubagentRun): SubagentItem {
  return {
    type: "subagent",
    id: `subagent:${run.parentToolCallId}`,
    createdAt: run.createdAt,
    run,
  };
}

/** A proposal follows the last tool call that produced it; without one, its time places it. */
function withApprovals(
  nodes: readonly TimelineNode[],
  approvals: readonly ConversationApproval[],
): readonly TimelineNode[] {
  if (approvals.length === 0) return nodes;
  const nodeOfCall = new Map<string, number>();
  // A delegation is entered under the ids of its children's calls too, so a proposal made by a
  // child finds the parent's node. If an id occurs twice, the later position stays.
  nodes.forEach((node, at) => {
    if (node.type === "tool") nodeOfCall.set(node.tool.id, at);
    if (node.type === "subagent")
      for (const id of subagentToolIds(node.run)) nodeOfCall.set(id, at);
  });
  // Keys are the index of the node that the proposals go in front of, with `nodes.length` for the
  // end. Collecting them first keeps the positions in `nodeOfCall` valid.
  const before = new Map<number, ApprovalItem[]>();
  for (const approval of orderedApprovals(approvals)) {
    const { id, createdAt, toolCallIds } = approval;
    // With calls at positions 1 and 3 the anchor is 3 and the proposal goes in front of node 4.
    // Unknown calls count as -1, as does an empty list, and then time decides.
    const anchor = Math.max(-1, ...toolCallIds.map((call) => nodeOfCall.get(call) ?? -1));
    const at = anchor >= 0 ? anchor + 1 : placeByTime(nodes, createdAt);
    const item = { type: "approval", id: `approval:${id}`, createdAt, approval } as const;
    before.set(at, [...(before.get(at) ?? []), item]);
  }
  const placed = nodes.flatMap((node, at) => [...(before.get(at) ?? []), node]);
  // The loop above stops at the last node, so proposals for the end are added here.
  return [...placed, ...(before.get(nodes.length) ?? [])];
}

/**
 * Changes the given array. `NoInfer` lets the array alone fix the node type, so a node that the
 * array may not hold is a type error.
 */
function insertByTime<Node extends TimelineNode>(nodes: Node[], node: NoInfer<Node>): void {
  nodes.splice(placeByTime(nodes, node.createdAt), 0, node);
}

/** Before the first node that is later. ISO times order as texts. */
function placeByTime(nodes: readonly TimelineNode[], time: string): number {
  // Relies on the nodes being in time order. The strict comparison puts a new node behind those of
  // the same time: among seconds 1, 2, 2 and 5, another 2 goes to index 3.
  const later = nodes.findIndex(({ createdAt }) => createdAt > time);
  return later === -1 ? nodes.length : later;
}
