import type { Agent } from "@/agent/loop/agent";
import type { AgentEvent } from "@/agent/loop/events";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import { type JsonRecord, parsedJson, record } from "@/agent/transport/http/json-values";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { isRecord } from "@/domain/core/is-record";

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
export function createReplyGuard(agent: Pick<Agent, "steer">, rules: ReplyGuardRules): ReplyGuard {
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
      const nudge = nudgeAfter(reply, rules);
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

function nudgeAfter(reply: AssistantMessage, rules: ReplyGuardRules): string | undefined {
  const text = contentText(reply.content).trim();
  if (text === "") return rules.afterEmptyReply;
  return holdsToolCall(text) ? AFTER_CALL_IN_TEXT : undefined;
}

const CALL_TAG = /<\|?(?:tool_calls?|function_calls?)\b|<function=|<invoke name=/;
const JSON_BLOCK = /```(?:json|tool_code)?\s*\n(\{[\s\S]*?\})\s*```/g;

/** Weak models write a call in the tags of their own template, or as a block of JSON. */
function holdsToolCall(text: string): boolean {
  const blocks = [text, ...[...text.matchAll(JSON_BLOCK)].map(([, json = ""]) => json)];
  return CALL_TAG.test(text) || blocks.some((block) => isCall(record(parsedJson(block))));
}

function isCall(value: JsonRecord): boolean {
  const { name, arguments: given = value.parameters } = record(value.function ?? value);
  return typeof name === "string" && (typeof given === "string" || isRecord(given));
}
