import { Type } from "typebox";
import type { Agent } from "@/agent/loop/agent";
import { endedReply } from "@/agent/loop/events";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import type { AgentTool } from "@/agent/loop/tool";
import type { SubagentCallContext } from "@/agent/team/call-context";
import { prepareChildAgent, runChildAgent } from "@/agent/team/child-agent";
import { createChildRun, stoppedOutcome, taskIdentity } from "@/agent/team/child-run";
import { resolveSubagentModel } from "@/agent/team/models";
import { kilnStrictToolSampling, strictObject, textParameter } from "@/agent/toolkit/parameters";
import type { SubagentDrawSettings } from "@/domain/teams/draw-settings";
import type { MemberTask } from "@/domain/teams/subagent-call";
import { candidateNumbers, type DrawCandidate } from "./candidate";
import {
  drawCandidateCharBudget,
  drawEvaluatorReminder,
  drawEvaluatorSystemPrompt,
  drawEvaluatorTaskMessage,
  SELECT_TOOL,
} from "./evaluator-prompts";

export const DRAW_EVALUATOR_NAME = "评估助手";

interface Choice {
  readonly candidate: DrawCandidate;
  readonly reason: string;
}

export type DrawEvaluation =
  | ({ readonly status: "selected" } & Choice)
  | { readonly status: "failed"; readonly reason: string };

interface SelectionTool {
  readonly tool: AgentTool<{ readonly candidate: number; readonly reason: string }>;
  /** Of the first valid call. */
  choice(): Choice | undefined;
}

const REASON_MAX_LENGTH = 1000;

/** Has an agent that sees only the task and the candidates choose between them. */
export async function runDrawEvaluator(
  context: SubagentCallContext,
  task: MemberTask,
  { evaluator }: SubagentDrawSettings,
  count: number,
  candidates: readonly DrawCandidate[],
): Promise<DrawEvaluation> {
  const { name } = task.entry.definition;
  const selection = createSelectionTool(candidates);
  const run = createChildRun(context, {
    ...taskIdentity(context, task),
    name: DRAW_EVALUATOR_NAME,
    draw: { role: "evaluator", count },
  });
  try {
    run.start(`从「${name}」的 ${candidates.length} 份候选中选出最好的一份。`);
    const systemPrompt = drawEvaluatorSystemPrompt(evaluator.prompt, candidates);
    const prepared = await prepareChildAgent(
      context,
      run,
      resolveSubagentModel(context, evaluator, `「${name}」的${DRAW_EVALUATOR_NAME}`, run.signal),
      () => ({ systemPrompt, tools: [selection.tool], messages: [] }),
    );
    if (prepared.status === "stopped") return failed(run.complete(stoppedOutcome(run)).summary);
    if (prepared.status === "failed") {
      const summary = `${DRAW_EVALUATOR_NAME}执行失败：${prepared.reason}`;
      run.complete({ status: "error", summary });
      return prepared;
    }

    const { child } = prepared;
    remindOnce(child.agent, selection, drawEvaluatorReminder(candidates));
    const budget = drawCandidateCharBudget(child.connection.model, candidates.length);
    const outcome = await runChildAgent(context, run, child, {
      task: drawEvaluatorTaskMessage(task.task, candidates, budget),
      finalSummary: () => choiceSummary(selection.choice()),
      directToolName: SELECT_TOOL,
    });
    const choice = selection.choice();
    if (choice) return { status: "selected", ...choice };
    if (outcome.status !== "completed") return failed(outcome.summary);
    return failed(`${DRAW_EVALUATOR_NAME}结束时没有调用 ${SELECT_TOOL}。`);
  } finally {
    run.dispose();
  }
}

function createSelectionTool(candidates: readonly DrawCandidate[]): SelectionTool {
  const numbers = candidateNumbers(candidates);
  const range = candidates.map(({ number }) => number);
  const parameters = strictObject({
    candidate: Type.Integer({
      minimum: Math.min(...range),
      maximum: Math.max(...range),
      description: `选中的候选编号：${numbers} 之一。`,
    }),
    reason: textParameter(1, REASON_MAX_LENGTH, "选择理由：选中的候选胜在哪里，主要缺点是什么。"),
  });
  let choice: Choice | undefined;
  return {
    choice: () => choice,
    tool: {
      name: SELECT_TOOL,
      label: "选择候选",
      description: `提交评估结果：从候选 ${numbers} 中选出一份。评估结束时必须调用且只调用一次。`,
      parameters,
      ...kilnStrictToolSampling(parameters),
      executionMode: "sequential",
      async execute(_id, args) {
        const candidate = candidates.find(({ number }) => number === args.candidate);
        if (!candidate) throw new Error(`候选编号必须是 ${numbers} 之一。`);
        const text = choice
          ? "已记录过一次选择，本次调用不生效。"
          : `已记录：选择候选 ${candidate.number}。`;
        choice ??= { candidate, reason: args.reason.trim() };
        return { content: [{ type: "text", text }], details: { kind: "none" }, terminate: true };
      },
    },
  };
}

/** After the first reply that would end the evaluation without a choice. */
function remindOnce(agent: Agent, selection: SelectionTool, reminder: string): void {
  let hasReminded = false;
  agent.subscribe((event) => {
    // The reply guard's notice goes first, and may have got the choice while the reminder waited.
    if (selection.choice()) return agent.clearFollowUpQueue();
    const reply = endedReply(event);
    if (!reply || isFailedReply(reply) || reply.errorMessage) return;
    if (hasReminded || toolCallsOf(reply).length > 0) return;
    hasReminded = true;
    agent.followUp(userTextMessage(reminder));
  });
}

function choiceSummary(choice: Choice | undefined): string | undefined {
  return choice && `选择候选 ${choice.candidate.number}。理由：${choice.reason}`;
}

function failed(reason: string): DrawEvaluation {
  return { status: "failed", reason };
}
