/*
 * Runs one team member on one task: it opens a child run, resolves the member's model, equips the
 * member for that model, and then lets the child agent work. A single SubmittedChanges goes into
 * the equipment, is filled by the member's proposals, and is read by toldIn after the agent has
 * ended. The run is disposed on each way out, thrown errors included.
 */
import type { SubagentDrawRef } from "@/domain/conversation/replies/subagent-events";
import {
  failedOutcome,
  type MemberTask,
  type SubagentHandoff,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";
import type { SubagentCallContext } from "./call-context";
import { prepareChildAgent, runChildAgent } from "./child-agent";
import { createChildRun, stoppedOutcome, taskIdentity } from "./child-run";
import { equipMember } from "./member-equipment";
import { resolveSubagentModel } from "./models";
import { SubmittedChanges } from "./submitted-changes";

export interface MemberChildOptions {
  readonly childId: string;
  readonly draw?: Extract<SubagentDrawRef, { readonly role: "candidate" }>;
}

/** Has one member of the team do one task, or one candidate of a draw. */
export async function runMemberChild(
  context: SubagentCallContext,
  task: MemberTask,
  handoffs: readonly SubagentHandoff[],
  { childId, draw }: MemberChildOptions,
): Promise<SubagentOutcome> {
  const member = task.entry.definition;
  // The caller supplies childId because the candidates of a draw do the same task and need
  // separate identities.
  const run = createChildRun(context, { ...taskIdentity(context, task, childId), draw });
  const changes = new SubmittedChanges();
  try {
    run.start(task.task);
    const prepared = await prepareChildAgent(
      context,
      run,
      resolveSubagentModel(context, member, `子智能体「${member.name}」`, run.signal),
      (model) => equipMember({ context, task, handoffs, run, model, changes }),
    );
    // Both early returns come before the agent has run, so there are no changes to tell.
    if (prepared.status === "stopped") return run.complete(stoppedOutcome(run));
    if (prepared.status === "failed") return run.complete(failedOutcome(prepared.reason));
    const outcome = await runChildAgent(context, run, prepared.child, {
      task: childTask(task.task, draw?.variant),
    });
    return changes.toldIn(outcome);
  } finally {
    run.dispose();
  }
}

/**
 * The variant is added after the full task, as a further direction and not a replacement.
 * run.start gets the task without it.
 */
function childTask(task: string, variant: string | undefined): string {
  if (!variant) return task;
  return `${task}\n\n【本份侧重】在满足上面全部要求的前提下，这一份按以下方向处理：${variant}`;
}
