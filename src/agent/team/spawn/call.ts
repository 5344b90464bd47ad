/*
 * Takes the planned tasks of one call, announces them as a plan event if they form a batch, and
 * hands them to the scheduler. The scheduler decides when a task starts and passes it the handoffs
 * of its prerequisites; the dispatch here decides which kind of child runs it and whether it first
 * takes a limiter slot. A task that gets its outcome without starting is reported through a
 * callback of its own.
 */
import type { SubagentCallContext } from "@/agent/team/call-context";
import { reportUnstartedSubagentTask } from "@/agent/team/child-run";
import { subagentDrawSettings } from "@/agent/team/draws/settings";
import { runDrawTask } from "@/agent/team/draws/task";
import { runManagerChild } from "@/agent/team/manager-child";
import { runMemberChild } from "@/agent/team/member-child";
import { findSubagentModel } from "@/agent/team/models";
import type { SubagentPlannedTask } from "@/domain/conversation/replies/subagent-events";
import { textStart } from "@/domain/core/text/cut-text";
import { SUBAGENT_PARALLEL_MAX_CONCURRENCY } from "@/domain/teams/profile";
import {
  isMemberTask,
  type PlannedSubagentTask,
  type SubagentHandoff,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";
import { runSubagentTasks, type SettledSubagentTask } from "./scheduler";

const MODEL_LABEL_MAX_LENGTH = 200;

/** Announces the plan of one call, and sends each task to its kind of child run. */
export function runSubagentCall(
  context: SubagentCallContext,
  tasks: readonly PlannedSubagentTask[],
): Promise<readonly SettledSubagentTask[]> {
  // Sent before the scheduler starts, so the plan event comes ahead of whatever the tasks report.
  if (context.batch) reportPlan(context, tasks);
  return runSubagentTasks({
    tasks,
    maxConcurrency: context.parallel ? SUBAGENT_PARALLEL_MAX_CONCURRENCY : 1,
    signal: context.signal,
    runTask: (task, handoffs) => dispatch(context, task, handoffs),
    settleUnstarted: (task, outcome) => reportUnstartedSubagentTask(context, task, outcome),
  });
}

function reportPlan(context: SubagentCallContext, planned: readonly PlannedSubagentTask[]): void {
  const { options, parentToolCallId, now } = context;
  const tasks = planned.map((task) => planItem(context, task));
  options.process(
    { type: "subagent-plan", sequence: 0, occurredAt: now(), parentToolCallId, tasks },
    parentToolCallId,
    "子智能体",
  );
}

function planItem(
  context: SubagentCallContext,
  { index, key, dependsOn, entry, task, draw }: PlannedSubagentTask,
): SubagentPlannedTask {
  // A manager is labelled with the calling run's own model, a member with the one found for it.
  // Without a model the label is left out, not sent empty.
  const { id: memberId, name } = entry.definition;
  const model =
    entry.kind === "member" ? findSubagentModel(context, entry.definition) : context.spec.model;
  return {
    index,
    key,
    dependsOn,
    memberId,
    name,
    task,
    ...(model && { modelLabel: textStart(model.label, MODEL_LABEL_MAX_LENGTH) }),
    ...(draw && { drawCount: draw.count }),
  };
}

function dispatch(
  context: SubagentCallContext,
  task: PlannedSubagentTask,
  handoffs: readonly SubagentHandoff[],
): Promise<SubagentOutcome> {
  const { limiter, nextChildId } = context;
  // The limiter sits inside the scheduler's own cap, so a task that the scheduler counts as
  // running may still be waiting here for a slot.
  if (!isMemberTask(task)) return limiter.run(() => runManagerChild(context, task, handoffs));
  const settings = subagentDrawSettings(task.entry);
  // A draw holds no slot of its own: its candidates would wait for the slots that draws hold.
  if (task.draw && settings) return runDrawTask(context, task, handoffs, settings, task.draw);
  // The id is drawn inside the callback, so it is counted when the child gets its slot and not
  // when the task is dispatched.
  return limiter.run(() => runMemberChild(context, task, handoffs, { childId: nextChildId() }));
}
