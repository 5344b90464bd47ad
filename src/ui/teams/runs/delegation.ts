/*
 * Builds the list of cards for one delegating call out of its events, its plan and the status of
 * the parent reply. Events are first grouped into one run per child, then the children of a draw
 * are merged into a single entry. The entries are put in plan order, with placeholders for tasks
 * that have no child yet, and only then is it worked out what each queued card waits for. The
 * summary line counts the finished list.
 */
import type {
  SubagentBatchTask,
  SubagentPlannedTask,
} from "@/domain/conversation/replies/subagent-events";
import { grouped } from "@/domain/core/lists/grouped";
import type { SubagentRun } from "@/ui/messages/process/subagent-runs";
import { type DrawGroup, drawGroupStatus, drawGroups, drawTaskKey } from "@/ui/teams/draws/group";
import {
  hasEnded,
  type ParentStatus,
  type SubagentChildRun,
  type SubagentStatus,
  subagentRunBatchTask,
  subagentStatus,
} from "./child-run";

interface Entry {
  /** The key in the list, and the scope of the card's open and closed flags. */
  readonly key: string;
  readonly status: SubagentStatus;
  readonly batchTask: SubagentBatchTask | undefined;
}

interface RunEntry extends Entry {
  readonly kind: "run";
  readonly run: SubagentChildRun;
  /** The keys of the prerequisites that have not ended. */
  readonly waitingFor: readonly string[];
  /** Of a draw that has not started. */
  readonly drawCount?: number | undefined;
}

export interface DrawEntry extends Entry {
  readonly kind: "draw";
  readonly group: DrawGroup;
}

export type DelegationEntry = RunEntry | DrawEntry;

/** The cards of one `spawn_subagent` call in the order of its plan, and the line above a batch. */
export function buildDelegation(
  run: SubagentRun,
  parentStatus: ParentStatus,
): { readonly entries: readonly DelegationEntry[]; readonly summary: string | undefined } {
  const { events, plan } = run;
  // Either sign is enough, so events that carry a batch task count as a batch even when no plan is
  // present.
  const isBatch = plan !== undefined || events.some(({ batchTask }) => batchTask);
  // Marks runs whose tool call stands for more than one card, so that the call's own result is not
  // shown as the result of one child. A draw or a second child id is enough.
  const shared =
    isBatch || events.some(({ draw, childId }) => draw || childId !== events[0]?.childId);
  const started = startedEntries(run, childRuns(run, shared), parentStatus);
  // Waiting keys come last because they depend on the status of placeholders too, which
  // `inPlanOrder` adds.
  const entries = withWaiting(inPlanOrder(run, started, parentStatus));
  // No plan and no child, as when the call was refused: the call becomes the card. This run is not
  // marked as shared, so the card can show the call's result.
  if (entries.length === 0) entries.push(runEntry(run.parentToolCallId, run, parentStatus));
  const summary = isBatch && entries.length > 1 ? delegationSummary(entries) : undefined;
  return { entries, summary };
}

function childRuns(run: SubagentRun, shared: boolean): readonly SubagentChildRun[] {
  const { parentToolCallId, tool, plan } = run;
  // Without a plan the map is empty and `planned` stays undefined.
  const tasks = new Map(plan?.tasks.map((task) => [task.index, task]));
  return [...grouped(run.events, ({ childId }) => childId).values()].map((events) => {
    const batchTask = subagentRunBatchTask({ parentToolCallId, events });
    const planned = batchTask && tasks.get(batchTask.index);
    return { parentToolCallId, events, tool, planned, shared };
  });
}

/** A draw stands where its first candidate or evaluator does. */
function startedEntries(
  { draws = [] }: SubagentRun,
  children: readonly SubagentChildRun[],
  parentStatus: ParentStatus,
): readonly DelegationEntry[] {
  // Groups leave this map once listed. The first child of a draw yields the entry, and later
  // children with the same key find nothing and add no second card.
  const unlisted = new Map(drawGroups(children, draws).map((group) => [group.key, group]));
  return children.flatMap((child): DelegationEntry | [] => {
    const key = drawTaskKey(child);
    if (key === undefined) return runEntry(child.events[0]?.childId ?? "", child, parentStatus);
    const group = unlisted.get(key);
    if (!group) return [];
    unlisted.delete(key);
    const status = drawGroupStatus(group, parentStatus);
    return { kind: "draw", key: `draw:${key}`, group, status, batchTask: group.batchTask };
  });
}

function runEntry(key: string, run: SubagentChildRun, parentStatus: ParentStatus): RunEntry {
  const status = subagentStatus(run, parentStatus);
  // `waitingFor` starts empty; `withWaiting` fills it for queued runs.
  return { kind: "run", key, run, status, batchTask: subagentRunBatchTask(run), waitingFor: [] };
}

/** A task that has not started gets a placeholder. */
function inPlanOrder(
  { plan, parentToolCallId, tool }: SubagentRun,
  started: readonly DelegationEntry[],
  parentStatus: ParentStatus,
): readonly DelegationEntry[] {
  if (!plan) return started;
  const placeholder = (planned: SubagentPlannedTask): RunEntry => {
    // With no events the status comes from the parent reply: queued while it streams, cancelled
    // once it was stopped.
    const run = { parentToolCallId, events: [], tool, planned, shared: true };
    const entry = runEntry(`queued:${planned.index}`, run, parentStatus);
    return { ...entry, drawCount: planned.drawCount };
  };
  // Entries without a batch task are grouped under undefined, which no plan index matches. One
  // index may hold several entries, and all of them take that task's place.
  const byIndex = grouped(started, ({ batchTask }) => batchTask?.index);
  // Copied first, since `sort` would reorder the plan's own array.
  const ordered = [...plan.tasks]
    .sort((one, other) => one.index - other.index)
    .flatMap((task) => byIndex.get(task.index) ?? placeholder(task));
  // The set compares objects by identity, so an entry already placed keeps its first position.
  return [...new Set([...ordered, ...started])]; // with those that match no task at the end
}

function withWaiting(entries: readonly DelegationEntry[]): DelegationEntry[] {
  const active = entries.filter(({ status }) => !hasEnded(status));
  // Draws count here as well as runs. A prerequisite that failed has ended and holds nothing back:
  // if t3 depends on t2 and t1 and t2 has ended, only t1 remains.
  const activeKeys = new Set(active.map(({ batchTask }) => batchTask?.key));
  return entries.map((entry) => {
    if (entry.kind !== "run" || entry.status !== "queued") return entry;
    const waitingFor = entry.run.planned?.dependsOn.filter((key) => activeKeys.has(key)) ?? [];
    return { ...entry, waitingFor };
  });
}

/**
 * Zero counts are left out, so three tasks of which one runs and two have ended give three parts
 * and no queued one.
 */
function delegationSummary(entries: readonly DelegationEntry[]): string {
  const counts = [
    [entries.length, "子任务"],
    [entries.filter(({ status }) => status === "running").length, "运行中"],
    [entries.filter(({ status }) => status === "queued").length, "排队"],
    [entries.filter(({ status }) => hasEnded(status)).length, "已结束"],
  ] as const;
  return counts.flatMap(([count, noun]) => (count > 0 ? `${count} 个${noun}` : [])).join(" · ");
}
