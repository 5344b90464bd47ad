import { onAbort } from "@/agent/transport/http/abort";
import type {
  SubagentActivity,
  SubagentBatchTask,
  SubagentDrawRef,
} from "@/domain/conversation/replies/subagent-events";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";
import { textStart } from "@/domain/core/text/cut-text";
import {
  failedOutcome,
  type PlannedSubagentTask,
  SUBAGENT_ABORTED_MESSAGE,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";
import type { SubagentCallContext } from "./call-context";

export interface ChildRunIdentity {
  readonly childId: string;
  readonly memberId: string;
  readonly name: string;
  readonly batchTask?: SubagentBatchTask | undefined;
  readonly draw?: SubagentDrawRef | undefined;
}

export type ChildStopReason = "parent" | "timeout" | "cut-off";

/** One subagent's abort signal, deadline and events. Its creator drives the agent. */
export interface ChildRun {
  readonly identity: ChildRunIdentity;
  readonly signal: AbortSignal;
  /** Resolves when `signal` aborts. */
  readonly stopped: Promise<void>;
  readonly timeoutMs: number;
  /** The first one given. */
  stopReason(): ChildStopReason | undefined;
  accepting(): boolean;
  start(task: string): void;
  /** Dropped once the run has stopped. */
  emit(activity: SubagentActivity): void;
  stop(reason: ChildStopReason): void;
  /** Reports the first outcome that it is given, also after a stop, and returns its argument. */
  complete(outcome: SubagentOutcome): SubagentOutcome;
  /** Must be called in every case. */
  dispose(): void;
}

export const DEFAULT_SUBAGENT_TIMEOUT_MS = 3_600_000;

const ACTIVITY_STATUS = {
  completed: "completed",
  error: "failed",
  aborted: "cancelled",
  skipped: "skipped",
} as const;

/** The deadline runs from here, so create it only once the call's limiter has admitted it. */
export function createChildRun(context: SubagentCallContext, identity: ChildRunIdentity): ChildRun {
  const controller = new AbortController();
  const { signal } = controller;
  let stopReason: ChildStopReason | undefined;
  let isCompleted = false;

  function stop(reason: ChildStopReason): void {
    stopReason ??= reason;
    controller.abort();
  }

  const stopListening = onAbort(context.signal, () => stop("parent"));
  const deadline = setTimeout(() => stop("timeout"), context.timeoutMs);
  return {
    identity,
    signal,
    stopped: new Promise((resolve) => onAbort(signal, () => resolve())),
    timeoutMs: context.timeoutMs,
    stopReason: () => stopReason,
    accepting: () => !signal.aborted,
    start: (task) => report(context, identity, { type: "started", task }),
    emit(activity) {
      if (!signal.aborted) report(context, identity, activity);
    },
    stop,
    complete(outcome) {
      if (isCompleted) return outcome;
      isCompleted = true;
      report(context, identity, completedActivity(outcome));
      return outcome;
    },
    dispose() {
      clearTimeout(deadline);
      stopListening();
      controller.abort();
    },
  };
}

/** For a run that was stopped before it had an outcome of its own. */
export function stoppedOutcome(run: ChildRun): SubagentOutcome {
  return run.stopReason() === "timeout"
    ? failedOutcome(subagentTimeoutMessage(run.timeoutMs))
    : abortedOutcome();
}

export function abortedOutcome(reason = SUBAGENT_ABORTED_MESSAGE): SubagentOutcome {
  return { status: "aborted", summary: `子智能体执行已中止：${reason}` };
}

export function resolveSubagentTimeoutMs(value = 0): number {
  return Number.isFinite(value) && value > 0 ? value : DEFAULT_SUBAGENT_TIMEOUT_MS;
}

function subagentTimeoutMessage(timeoutMs: number): string {
  return `子智能体超过 ${Math.ceil(timeoutMs / 1000)} 秒硬截止时间，运行已终止。`;
}

export function batchTaskOf(
  { batch }: Pick<SubagentCallContext, "batch">,
  { index, key, dependsOn }: PlannedSubagentTask,
): SubagentBatchTask | undefined {
  return batch ? { index, key, dependsOn } : undefined;
}

/** The identity of a child that works on a task under its entry's own name. */
export function taskIdentity(
  context: SubagentCallContext,
  task: PlannedSubagentTask,
  childId = context.nextChildId(),
): ChildRunIdentity {
  const { id: memberId, name } = task.entry.definition;
  return { childId, memberId, name, batchTask: batchTaskOf(context, task) };
}

export function reportUnstartedSubagentTask(
  context: SubagentCallContext,
  task: PlannedSubagentTask,
  outcome: SubagentOutcome,
): void {
  report(context, taskIdentity(context, task), completedActivity(outcome));
}

function completedActivity({ status, summary }: SubagentOutcome): SubagentActivity {
  return {
    type: "completed",
    status: ACTIVITY_STATUS[status],
    summary: textStart(summary, SUBAGENT_SUMMARY_MAX_LENGTH),
  };
}

function report(
  { options, parentToolCallId, now }: SubagentCallContext,
  { childId, memberId, name, batchTask, draw }: ChildRunIdentity,
  activity: SubagentActivity,
): void {
  options.process(
    {
      type: "subagent",
      sequence: 0,
      occurredAt: now(),
      childId,
      memberId,
      name,
      parentToolCallId,
      activity,
      ...(batchTask && { batchTask }),
      ...(draw && { draw }),
    },
    childId,
    name,
  );
}
