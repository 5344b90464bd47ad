/*
 * Runs one library manager task as a child of the parent agent's call. runManagerChild races the
 * library work against a stop, while libraryRunOutcome makes the call itself and turns a failure
 * into a failed outcome. The two share the child run, whose signal and emit reach the library
 * task, and the SubmittedChanges, which proposals fill while the work goes on. toldIn reads those
 * changes last, once the work has settled.
 */
import type { LibraryDelegation } from "@/agent/library/delegation-port";
import { runLibraryManagerTask } from "@/agent/library/manager-task";
import { safeWritingAgentToolError } from "@/agent/toolkit/tool-errors";
import {
  failedOutcome,
  type PlannedSubagentTask,
  type SubagentHandoff,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";
import type { SubagentCallContext } from "./call-context";
import { type ChildRun, createChildRun, stoppedOutcome, taskIdentity } from "./child-run";
import { handoffMessage } from "./handoff";
import { childProcessActivity } from "./projection";
import { SubmittedChanges } from "./submitted-changes";

interface ManagerRun {
  readonly run: ChildRun;
  readonly runtime: LibraryDelegation;
  readonly changes: SubmittedChanges;
}

/** A stop is reported at once, but the task returns only when its library run has ended. */
export async function runManagerChild(
  context: SubagentCallContext,
  task: PlannedSubagentTask,
  handoffs: readonly SubagentHandoff[],
): Promise<SubagentOutcome> {
  const run = createChildRun(context, taskIdentity(context, task));
  try {
    run.start(task.task);
    const runtime = context.spec.libraryManagement;
    // Nothing has been submitted at this point, so the outcome needs no toldIn.
    if (!runtime) return run.complete(failedOutcome("资料库管理运行上下文不可用。"));
    const changes = new SubmittedChanges();
    const work = libraryRunOutcome(context, task, handoffs, { run, runtime, changes });
    await Promise.race([work, run.stopped]);
    // A stop reason wins even if the work has finished too. Without one, the race was won by the
    // work, so this await returns at once.
    const outcome = run.complete(run.stopReason() ? stoppedOutcome(run) : await work);
    // After a stop the library run may still be storing proposals. Waiting here gets them into
    // `changes` before toldIn reads it, and keeps the run from being disposed while callbacks
    // still use it.
    await work;
    return changes.toldIn(outcome);
  } finally {
    run.dispose();
  }
}

/**
 * A failure of the task becomes a failed outcome here, so the second await in runManagerChild
 * doesn't throw after a stop was reported.
 */
async function libraryRunOutcome(
  { spec, secrets, options, parentToolCallId, batch }: SubagentCallContext,
  { entry, libraryId, task, key }: PlannedSubagentTask,
  handoffs: readonly SubagentHandoff[],
  { run, runtime, changes }: ManagerRun,
): Promise<SubagentOutcome> {
  const { platform, usage } = options;
  const webSearchSession = spec.webSearchEnabled ? options.webSearchSession : undefined;
  try {
    const summary = await runLibraryManagerTask({
      runtime,
      secrets,
      subagentId: entry.definition.id,
      libraryId,
      task,
      // The tasks of a batch share the call's id, and must not share those of their usage records.
      callId: batch ? `${parentToolCallId}:${key}` : parentToolCallId,
      signal: run.signal,
      parentMessages: options.getParentMessages(),
      handoff: handoffs.length > 0 ? handoffMessage(handoffs, spec.model) : undefined,
      callbacks: {
        activity: (activity) => run.emit(activity),
        // After a stop too: the proposal is stored, perhaps applied, and only its card can undo it.
        proposal(proposal) {
          changes.addToLibrary(proposal);
          options.libraryProposal(proposal);
        },
        process(event) {
          // Events with no matching activity give undefined and are not shown.
          const activity = childProcessActivity(event);
          if (activity) run.emit(activity);
        },
      },
      options: { platform, webSearchSession, usage },
    });
    return { status: "completed", summary };
  } catch (failure) {
    return failedOutcome(safeWritingAgentToolError(failure));
  }
}
