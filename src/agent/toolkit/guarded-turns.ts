import { endedReply } from "@/agent/loop/events";
import { toolCallsOf } from "@/agent/loop/messages";
import { runAgentWithTurnRetries, type TurnRetryOptions } from "@/agent/loop/retry/turn-retries";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { QuillmereError } from "@/domain/core/app-error";
import { createReplyGuard, type ReplyGuardRules } from "./reply-guard";

export interface GuardedTurnsOptions extends TurnRetryOptions {
  /** Once it is aborted, no reply is judged. */
  readonly signal: AbortSignal;
  /** Takes the place of "agent_end" when the model's replies led nowhere. */
  readonly onGivenUp: (failure: QuillmereError) => void;
}

const RULES: ReplyGuardRules = {
  cutRecoveries: 2,
  afterCutReply:
    "请精简后继续：把写入拆成更小的批次分几次提交，思考保持简短，不要在思考里预写全部成品；直接回复的正文请从中断处接着写，不要重复已经写出的部分。",
  afterEmptyReply:
    "上一条回复是空的：没有调用工具，也没有回复文字。请继续完成用户的请求；已经全部完成的话，用一两句话说明结果。",
};

const CALL_IN_TEXT =
  "模型把工具调用写成了文字，这一步没有执行。已经完成的修改都保留着；请重试，或换一个支持工具调用的模型。";

/** Prompts the agent of a chat, and sees to it that a reply which does nothing doesn't pass for done. */
export async function runGuardedTurns(options: GuardedTurnsOptions): Promise<void> {
  const { agent, signal, onEvent, onGivenUp } = options;
  const guard = createReplyGuard(agent, RULES);
  let givenUp: QuillmereError | undefined;

  agent.finishTurn = () => givenUp && { action: "end" };
  try {
    await runAgentWithTurnRetries({
      ...options,
      onEvent(event, runSignal) {
        const reply = endedReply(event);
        if (reply && !givenUp && !signal.aborted) {
          const verdict = guard.inspect(reply);
          if (verdict === "cut-off") givenUp = new QuillmereError("protocol", cutOffMessage(reply));
          if (verdict === "call-in-text") givenUp = new QuillmereError("protocol", CALL_IN_TEXT);
        }
        if (event.type === "tool_execution_end") guard.noteResult(event);
        if (event.type === "agent_end" && givenUp && !signal.aborted) return onGivenUp(givenUp);
        return onEvent?.(event, runSignal);
      },
    });
  } finally {
    agent.finishTurn = undefined;
  }
}

function cutOffMessage(lastReply: AssistantMessage): string {
  const lost = toolCallsOf(lastReply).length > 0 ? "，截断部分的工具调用没有执行" : "";
  return `回复连续 ${RULES.cutRecoveries + 1} 次超过模型单次输出上限被截断${lost}。请调低思考强度、换用单次输出上限更大的模型，或把请求拆小后重试。`;
}
