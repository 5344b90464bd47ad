import type { Agent } from "@/agent/loop/agent";
import { type AgentEvent, endedReply } from "@/agent/loop/events";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import type { RetryRequestBoundary } from "@/agent/loop/retry/classification";
import {
  type RetrySchedule,
  runAgentWithTurnRetries,
  type TurnState,
} from "@/agent/loop/retry/turn-retries";
import { createReplyGuard, type ReplyGuard } from "@/agent/toolkit/guarded-turns";
import { retryNotice } from "@/agent/toolkit/retry-notice";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { safeAgentMessageError } from "@/agent/transport/runtime/error-mapping";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";
import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  type ModelUsageRecorder,
  modelUsageObservation,
  recordModelUsage,
} from "@/domain/models/usage-records";
import { failedOutcome, type SubagentOutcome } from "@/domain/teams/subagent-call";
import { abortedOutcome, type ChildRun, stoppedOutcome } from "./child-run";
import { type ChildEventProjector, childUsage } from "./projection";

const CALL_IN_TEXT = "子智能体把工具调用写成了文字，没有执行。请重试，或换一个支持工具调用的模型。";

export interface AgentLifecycleInput {
  readonly run: ChildRun;
  readonly agent: Agent;
  readonly modelConfig: CustomModelConfig;
  readonly retry: Pick<RetryRequestBoundary, "classifyFailure">;
  /** The first user message. */
  readonly task: string;
  readonly project: ChildEventProjector;
  readonly usage: ModelUsageRecorder;
  readonly now: () => string;
  /** For a child that gives its result through a tool, not as its last reply. */
  readonly finalSummary?: (() => string | undefined) | undefined;
}

/**
 * Drives a child's agent to exactly one outcome. A stop is reported at once, but the promise waits
 * until the agent has ended, so that no request outlives its task.
 */
export async function runAgentLifecycle(input: AgentLifecycleInput): Promise<SubagentOutcome> {
  const { run } = input;
  const turns = new ChildTurns(input);
  const work = turns.runToEnd();
  await Promise.race([work, run.stopped]);
  const outcome = run.complete(turns.outcome());
  await work;
  return outcome;
}

class ChildTurns {
  private readonly guard: SubagentReplyGuard;
  /** Of the last complete reply without a tool call. */
  private terminalText: string | undefined;
  /** What the replies said that were cut since the last tool call: the next one continues it. */
  private cutText = "";
  private terminalError: string | undefined;
  private terminalAborted = false;

  constructor(private readonly input: AgentLifecycleInput) {
    this.guard = createSubagentReplyGuard(input.agent);
  }

  /** Never fails: the failure becomes the outcome. */
  async runToEnd(): Promise<void> {
    const { run, agent, task, retry, modelConfig } = this.input;
    // Else a stop during a tool call would add a turn that the ledger counts as a model call.
    agent.finishTurn = () => (run.accepting() ? undefined : { action: "end" });
    try {
      await runAgentWithTurnRetries({
        agent,
        initialPrompt: userTextMessage(task),
        runId: run.identity.childId,
        signal: run.signal,
        classifyFailure: retry.classifyFailure,
        onEvent: (event) => this.observe(event),
        onAssistantMessageEnded: (reply, turn) => this.recordUsage(reply, turn),
        onRetryScheduled: (schedule, failed) => this.reportRetry(schedule, failed),
      });
    } catch (failure) {
      if (!run.accepting()) return; // the stop has cut a wait short, and decides the outcome
      this.terminalError =
        failure instanceof QuillmereError
          ? failure.message
          : safeAgentMessageError(failure, modelConfig).message;
    }
  }

  outcome(): SubagentOutcome {
    const { run, finalSummary } = this.input;
    const reason = run.stopReason();
    if (reason === "timeout") return stoppedOutcome(run);
    if (reason === "parent" || (!reason && this.terminalAborted)) {
      return abortedOutcome(this.terminalError);
    }
    const result = finalSummary?.();
    if (result !== undefined) return handedOver(result);
    if (reason === "cut-off") return failedOutcome(this.guard.cutOffMessage());
    if (this.terminalError) return failedOutcome(this.terminalError);
    if (this.terminalText === undefined) {
      return failedOutcome("子智能体运行结束，但没有返回最终交接摘要。");
    }
    return handedOver(this.terminalText);
  }

  private observe(event: AgentEvent): void {
    const { run, project, modelConfig, finalSummary } = this.input;
    if (!run.accepting()) return;
    project(event);
    if (event.type === "tool_execution_end") this.guard.noteResult(event);
    const reply = endedReply(event);
    if (!reply) return;
    if (isFailedReply(reply) || reply.errorMessage) {
      this.terminalAborted = reply.stopReason === "aborted";
      this.terminalError = safeAgentMessageError(reply, modelConfig).message;
      return;
    }
    const verdict = this.guard.inspect(reply, finalSummary?.() !== undefined);
    if (verdict === "cut-off") run.stop("cut-off");
    if (verdict === "call-in-text") this.terminalError = CALL_IN_TEXT;
    const text = contentText(reply.content, "");
    if (toolCallsOf(reply).length > 0) this.cutText = "";
    else if (reply.stopReason === "length") this.cutText += text;
    else if (verdict === "final") this.terminalText = text.trim() && this.cutText + text;
  }

  /** Also after a stop, and for attempts that are repeated: their tokens are paid for. */
  private recordUsage(reply: AssistantMessage, turn: TurnState): void {
    const { run, modelConfig, usage, now } = this.input;
    const activity = childUsage(reply, turn, modelConfig.id);
    if (activity) run.emit(activity);
    const record = modelUsageObservation(reply, modelConfig, {
      id: `${run.identity.childId}:${turn.turnId}:attempt:${turn.attempt}`,
      occurredAt: now(),
      module: "writing",
      actor: "subagent",
    });
    recordModelUsage(usage, record);
  }

  private reportRetry(schedule: RetrySchedule, failed: AssistantMessage): void {
    const { nextAttempt, maxAttempts, retryAt } = schedule;
    const summary = retryNotice(schedule, failed, "子智能体网络连接波动");
    this.input.run.emit({ type: "retry-scheduled", summary, nextAttempt, maxAttempts, retryAt });
  }
}

function handedOver(text: string): SubagentOutcome {
  const summary = textStart(text.trim(), SUBAGENT_SUMMARY_MAX_LENGTH);
  return summary
    ? { status: "completed", summary }
    : failedOutcome("子智能体没有生成可交接的摘要。");
}

interface SubagentReplyGuard extends ReplyGuard {
  cutOffMessage(): string;
}

const SUBAGENT_CUT_RECOVERIES = 2;

export function createSubagentReplyGuard(
  agent: Pick<Agent, "steer" | "state">,
): SubagentReplyGuard {
  return {
    ...createReplyGuard(agent, {
      cutRecoveries: SUBAGENT_CUT_RECOVERIES,
      afterCutReply:
        "请把提交拆成更小的批次，每次只交一部分条目或单元，按任务给出的每批上限分几次提交；思考保持简短，不要在思考里预写全部成品，直接开始调用工具；直接回复的正文请从中断处接着写，不要重复已经写出的部分。",
      afterEmptyReply:
        "上一条回复是空的：没有调用工具，也没有交接文字。请继续完成任务；已经全部完成的话，用一两句话写出交接摘要。",
    }),
    cutOffMessage: () =>
      `子智能体的回复连续 ${SUBAGENT_CUT_RECOVERIES + 1} 次超过模型单次输出上限被截断，截断的部分没有保存。请调低思考强度、换用单次输出上限更大的模型，或把任务拆小后重试。`,
  };
}
