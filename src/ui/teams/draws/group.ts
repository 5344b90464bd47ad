/*
 * Gathers the child runs of a call into draws and answers questions about each one: its status,
 * progress, tokens and adopted candidate. Runs and draw states meet through a shared task key,
 * made from the parent call id and the batch index. `drawGroups` builds the groups; the other
 * helpers only read them and, where needed, the parent's status, so nothing has to be kept up to
 * date.
 */
import type { SubagentBatchTask } from "@/domain/conversation/replies/subagent-events";
import { grouped } from "@/domain/core/lists/grouped";
import type { EventOf } from "@/ui/messages/process/events";
import { isSameList } from "@/ui/messages/process/same-item";
import {
  hasEnded,
  isSameChildRun,
  type ParentStatus,
  type SubagentChildRun,
  type SubagentStatus,
  subagentAssignedTask,
  subagentRunBatchTask,
  subagentRunDraw,
  subagentRunName,
  subagentStatus,
  subagentUsage,
} from "@/ui/teams/runs/child-run";

export type DrawState = EventOf<"subagent-draw">;

/** One task that was run several times, and how far the choice among its results has come. */
export interface DrawGroup {
  /** The task key. */
  readonly key: string;
  readonly batchTask: SubagentBatchTask | undefined;
  /** The member's name. */
  readonly name: string;
  readonly task: string;
  /** How many candidates were asked for; fewer may have started. */
  readonly count: number;
  readonly candidates: readonly SubagentChildRun[];
  readonly evaluator: SubagentChildRun | undefined;
  /** Absent while the candidates run. */
  readonly state: DrawState | undefined;
}

/** The draws among the children of one call. */
export function drawGroups(
  children: readonly SubagentChildRun[],
  states: readonly DrawState[],
): readonly DrawGroup[] {
  // A later state with the same key replaces the earlier one, so `states` must be in the order in
  // which they arose.
  const lastDrawState = new Map(
    states.map((state) => [subagentTaskKey(state.parentToolCallId, state.batchTask), state]),
  );
  return [...grouped(children, drawTaskKey)].flatMap(([key, members]): DrawGroup | [] => {
    const [first] = members;
    // Children that take part in no draw are grouped under undefined and dropped here.
    if (key === undefined || !first) return [];
    // `filter` makes a new array, so the sort does not reorder the grouped members.
    const candidates = members
      .filter((run) => !isEvaluator(run))
      .sort((one, other) => (candidateIndex(one) ?? 0) - (candidateIndex(other) ?? 0));
    return {
      key,
      batchTask: subagentRunBatchTask(first),
      name: subagentRunName(candidates[0] ?? first),
      task: candidates.map(subagentAssignedTask).find(Boolean) ?? "",
      count: subagentRunDraw(first)?.count ?? 0,
      candidates,
      evaluator: members.findLast(isEvaluator),
      state: lastDrawState.get(key),
    };
  });
}

/** The key of the draw in which a child takes part, if it does. */
export function drawTaskKey(run: SubagentChildRun): string | undefined {
  // Undefined for a run without draw data, which is what `drawGroups` uses to leave it out.
  return subagentRunDraw(run) && subagentTaskKey(run.parentToolCallId, subagentRunBatchTask(run));
}

/**
 * The index keeps the tasks of one batch call apart: call "c1" gives "c1:2" for index 2, and plain
 * "c1" without a batch task.
 */
function subagentTaskKey(callId: string, batchTask: SubagentBatchTask | undefined): string {
  return batchTask ? `${callId}:${batchTask.index}` : callId;
}

export function isEvaluator(run: SubagentChildRun): boolean {
  return subagentRunDraw(run)?.role === "evaluator";
}

export function candidateIndex(run: SubagentChildRun): number | undefined {
  const draw = subagentRunDraw(run);
  return draw?.role === "candidate" ? draw.index : undefined;
}

/**
 * A selection settles the status whatever the parent does. A rejected or failed choice counts as
 * failed, unless all candidates were cancelled. In other cases the draw runs only while the parent
 * streams, and it is cancelled early if all candidates were cancelled before any state arrived.
 */
export function drawGroupStatus(
  { state, candidates }: DrawGroup,
  parentStatus: ParentStatus,
): SubagentStatus {
  if (state?.phase === "selected") return "completed";
  // The length check is needed because `every` is true for an empty list, which would make a draw
  // without candidates look cancelled.
  const allCancelled =
    candidates.length > 0 &&
    candidates.every((run) => subagentStatus(run, parentStatus) === "cancelled");
  if (state?.phase === "rejected" || state?.phase === "failed") {
    return allCancelled ? "cancelled" : "failed";
  }
  return parentStatus !== "streaming" || (allCancelled && !state) ? "cancelled" : "running";
}

export function finishedDrawCount({ candidates }: DrawGroup, parentStatus: ParentStatus): number {
  return candidates.filter((run) => hasEnded(subagentStatus(run, parentStatus))).length;
}

/**
 * Candidates come first in index order, then the evaluator. The details list, the token sum and
 * the comparison all use this list, so a run added here reaches all three.
 */
export function drawGroupRuns({ candidates, evaluator }: DrawGroup): readonly SubagentChildRun[] {
  return evaluator ? [...candidates, evaluator] : candidates;
}

export function drawGroupTokens(group: DrawGroup): number {
  return drawGroupRuns(group).reduce((sum, run) => sum + subagentUsage(run).tokens, 0);
}

export function drawCandidateAdopted({ state }: DrawGroup, run: SubagentChildRun): boolean {
  if (state?.phase !== "selected" || isEvaluator(run)) return false;
  // The child id decides when the state has one; otherwise the candidate index is compared.
  return state.selectedChildId === undefined
    ? candidateIndex(run) === state.selectedIndex
    : run.events[0]?.childId === state.selectedChildId;
}

/**
 * States are compared by identity, so an updated state must be a new object. Name, task, count and
 * batch task need no check of their own, since `drawGroups` reads them from the runs compared
 * here.
 */
export function isSameDrawGroup(one: DrawGroup, other: DrawGroup): boolean {
  return (
    one.state === other.state &&
    isSameList(drawGroupRuns(one), drawGroupRuns(other), isSameChildRun)
  );
}
