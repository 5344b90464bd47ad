import type { Agent } from "@/agent/loop/agent";
import { type AgentEvent, endedReply } from "@/agent/loop/events";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import { runAgentWithTurnRetries, type TurnRetryOptions } from "@/agent/loop/retry/turn-retries";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { WRITING_AGENT_EVENT_TOOL_NAMES } from "@/domain/agent/tools/names";
import { QuillmereError } from "@/domain/core/app-error";
import { holdsToolCall } from "./call-in-text";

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

export type ReplyVerdict = "final" | "continue" | "cut-off" | "call-in-text";

export interface ReplyGuard {
  /**
   * "continue": it has asked the model to go on. "cut-off" and "call-in-text": asking again would be
   * of no use. A model that `hasResult`, as by a tool, may end with an empty reply.
   */
  inspect(reply: AssistantMessage, hasResult?: boolean): ReplyVerdict;
  /** A call that brings something new is progress: the cuts before it no longer count. */
  noteResult(call: ToolEnd): void;
}

type ToolEnd = Extract<AgentEvent, { readonly type: "tool_execution_end" }>;

export interface ReplyGuardRules {
  readonly cutRecoveries: number;
  /** How to go on. What has happened is told before it. */
  readonly afterCutReply: string;
  readonly afterEmptyReply: string;
}

const AFTER_CALL_IN_TEXT =
  "上一条回复把工具调用写成了文字：工具没有执行，内容没有保存。请直接发起工具调用，不要把它写在回复里。";

/**
 * In one run, asks the model to go on once after an empty reply, once after one that wrote a tool
 * call as text, and some times in a row after a cut one.
 */
export function createReplyGuard(
  agent: Pick<Agent, "steer" | "state">,
  rules: ReplyGuardRules,
): ReplyGuard {
  let cutRecoveries = 0;
  /** A model that reads the same text again before each cut would go on for ever. */
  const results = new Set<string>();
  const nudges = new Set<string>();
  /** The last call was only written as text, and no real one has followed. */
  let owesCall = false;
  return {
    inspect(reply, hasResult = false) {
      if (isFailedReply(reply)) return "final";
      if (reply.stopReason === "length") {
        if (cutRecoveries >= rules.cutRecoveries) return "cut-off";
        cutRecoveries += 1;
        agent.steer(userTextMessage(`${cutNotice(reply)}${rules.afterCutReply}`));
        return "continue";
      }
      if (hasResult || toolCallsOf(reply).length > 0) {
        owesCall = false;
        return "final";
      }
      // Weak models also call tools that other agents have.
      const own = agent.state.tools.map(({ name }) => name);
      const toolNames = [...WRITING_AGENT_EVENT_TOOL_NAMES, ...own];
      const nudge = nudgeAfter(reply, toolNames, rules);
      owesCall ||= nudge === AFTER_CALL_IN_TEXT;
      if (nudge === undefined || nudges.has(nudge)) return owesCall ? "call-in-text" : "final";
      nudges.add(nudge);
      agent.steer(userTextMessage(nudge));
      return "continue";
    },
    noteResult({ isError, result }) {
      const told = JSON.stringify(result);
      if (isError || results.has(told)) return;
      results.add(told);
      cutRecoveries = 0;
    },
  };
}

function cutNotice(reply: AssistantMessage): string {
  const lost = toolCallsOf(reply).length > 0 ? "：其中的工具调用没有执行，内容没有保存" : "";
  return `上一条回复超过了模型单次输出上限，被截断${lost}。`;
}

function nudgeAfter(
  reply: AssistantMessage,
  toolNames: readonly string[],
  rules: ReplyGuardRules,
): string | undefined {
  const text = contentText(reply.content).trim();
  if (text === "") return rules.afterEmptyReply;
  return holdsToolCall(text, toolNames) ? AFTER_CALL_IN_TEXT : undefined;
}
