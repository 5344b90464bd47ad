import type { ChatMessage } from "@/domain/conversation/chat-message";
import type {
  SubagentActivity,
  SubagentBatchTask,
  SubagentDrawRef,
  SubagentPlannedTask,
} from "@/domain/conversation/replies/subagent-events";
import { isRecord } from "@/domain/core/is-record";
import type { EventOf } from "@/ui/messages/process/events";
import { isSameList } from "@/ui/messages/process/same-item";
import type { ProcessTool } from "@/ui/messages/process/tools";

/** The status of the reply that holds the events. */
export type ParentStatus = ChatMessage["status"];

type ActivityOf<Type> = Extract<SubagentActivity, { readonly type: Type }>;
export type SubagentStatus = "queued" | "running" | ActivityOf<"completed">["status"];

/** One child of a `spawn_subagent` call. A planned task that has not started has no events. */
export interface SubagentChildRun {
  readonly parentToolCallId: string;
  readonly events: readonly EventOf<"subagent">[];
  readonly tool?: ProcessTool | undefined;
  readonly planned?: SubagentPlannedTask | undefined;
  /** The call has other tasks or children, so its result is not this child's. */
  readonly shared?: boolean;
}

/** A child without an end of its own takes the end of the call. */
export function subagentStatus(run: SubagentChildRun, parentStatus: ParentStatus): SubagentStatus {
  const end = activities(run, "completed").at(-1);
  if (end) return end.status;
  const call = run.tool?.status ?? "running";
  const isLive = parentStatus === "streaming" && call === "running";
  if (run.planned && run.events.length === 0) return isLive ? "queued" : "cancelled";
  if (call === "running") return isLive ? "running" : "cancelled";
  return call === "succeeded" ? "completed" : call;
}

export function hasEnded(status: SubagentStatus): boolean {
  return status !== "queued" && status !== "running";
}

export function subagentRunName({ events, planned }: SubagentChildRun): string {
  return events[0]?.name ?? planned?.name ?? "子智能体";
}

export function subagentRunBatchTask(run: SubagentChildRun): SubagentBatchTask | undefined {
  return run.events.find(({ batchTask }) => batchTask)?.batchTask ?? run.planned;
}

export function subagentRunDraw({ events }: SubagentChildRun): SubagentDrawRef | undefined {
  return events.find(({ draw }) => draw)?.draw;
}

export function subagentCandidateVariant(run: SubagentChildRun): string | undefined {
  const draw = subagentRunDraw(run);
  return draw?.role === "candidate" ? draw.variant : undefined;
}

export function subagentAssignedTask(run: SubagentChildRun): string | undefined {
  const tasks = [activities(run, "started")[0]?.task, run.planned?.task];
  return tasks.find((task) => task?.trim()) ?? taskOfCall(run.tool?.inputSummary ?? "");
}

function taskOfCall(inputSummary: string): string | undefined {
  try {
    const input: unknown = JSON.parse(inputSummary);
    const task = isRecord(input) ? input.task : undefined;
    return (typeof task === "string" && task.trim()) || undefined;
  } catch {
    return undefined; // the summary of a long call is cut short
  }
}

export function subagentCardTaskLine(run: SubagentChildRun): string | undefined {
  const variant = subagentCandidateVariant(run);
  return variant ? variantLine(variant) : subagentAssignedTask(run);
}

export function variantLine(variant: string): string {
  return `侧重：${variant}`;
}

export function subagentToolCount(run: SubagentChildRun): number {
  const calls = [...activities(run, "tool-start"), ...activities(run, "tool-end")];
  return new Set(calls.map(({ toolCallId }) => toolCallId)).size;
}

/** A later report of an observation replaces the earlier one. */
export function subagentUsage(run: SubagentChildRun) {
  const reports = activities(run, "usage");
  const totals = new Map(reports.map((usage) => [usage.observationId, usage.totalTokens]));
  const tokens = [...totals.values()].reduce((sum, total) => sum + total, 0);
  return { observations: totals.size, tokens };
}

export function subagentModel(run: SubagentChildRun): ActivityOf<"model"> | undefined {
  return activities(run, "model")[0];
}

/** What the child handed back, or why it ended; empty when there is nothing to show. */
export function subagentSummary(run: SubagentChildRun): string {
  const resultOfCall = run.shared ? undefined : run.tool?.resultSummary;
  return activities(run, "completed").at(-1)?.summary ?? resultOfCall ?? "";
}

/** Child runs are built anew for each batch of a streaming reply, but from the same events. */
export function isSameChildRun(one: SubagentChildRun, other: SubagentChildRun): boolean {
  return (
    one.tool === other.tool &&
    one.planned === other.planned &&
    one.shared === other.shared &&
    isSameList(one.events, other.events, Object.is)
  );
}

function activities<Type extends SubagentActivity["type"]>(run: SubagentChildRun, type: Type) {
  return run.events
    .map(({ activity }) => activity)
    .filter((activity): activity is ActivityOf<Type> => activity.type === type);
}
