// The records of one `spawn_subagent` call.
import type { SubagentDefinition } from "./members";

export const SUBAGENT_ABORTED_MESSAGE = "子智能体运行已中止。";

export interface MemberEntry {
  readonly kind: "member";
  readonly definition: SubagentDefinition;
}

export interface ManagerEntry {
  readonly kind: "manager";
  readonly definition: Pick<SubagentDefinition, "id" | "name" | "description">;
}

/** An agent that a call may name: a member of the team, or a built-in library manager. */
export type SubagentEntry = MemberEntry | ManagerEntry;

export interface PlannedDraw {
  readonly count: number;
  /** One for each candidate, when the calling agent has decided on the count. */
  readonly variants?: readonly string[];
}

export interface PlannedSubagentTask<Entry extends SubagentEntry = SubagentEntry> {
  readonly index: number;
  readonly key: string;
  readonly entry: Entry;
  readonly task: string;
  /** The library that a manager works on. */
  readonly libraryId?: string;
  readonly dependsOn: readonly string[];
  /** No other task runs beside it. */
  readonly exclusive?: true;
  readonly draw?: PlannedDraw;
}

export type MemberTask = PlannedSubagentTask<MemberEntry>;

/** What a completed task tells the tasks that depend on it. */
export interface SubagentHandoff {
  readonly key: string;
  readonly name: string;
  readonly summary: string;
}

export interface SubagentOutcome {
  readonly status: "completed" | "error" | "aborted" | "skipped";
  /** The child's handoff text, or why the task did not complete. */
  readonly summary: string;
}

export function isMemberTask(task: PlannedSubagentTask): task is MemberTask {
  return task.entry.kind === "member";
}

export function failedOutcome(reason: string): SubagentOutcome {
  return { status: "error", summary: `子智能体执行失败：${reason}` };
}
