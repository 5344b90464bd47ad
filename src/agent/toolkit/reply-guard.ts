import type { Agent } from "@/agent/loop/agent";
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
}

export interface ReplyGuardRules {
  readonly cutRecoveries: number;
  readonly afterCutReply: string;
  readonly afterEmptyReply: string;
}

const AFTER_CALL_IN_TEXT =
  "上一条回复把工具调用写成了文字：工具没有执行，内容没有保存。请直接发起工具调用，不要把它写在回复里。";

/**
 * In one run, asks the model to go on once after an empty reply, once after one that wrote a tool
 * call as text, and some times after a cut one.
 */
export function createReplyGuard(agent: Pick<Agent, "steer">, rules: ReplyGuardRules): ReplyGuard {
  let cutRecoveries = 0;
  const nudges = new Set<string>();
  /** The last call was only written as text, and no real one has followed. */
  let owesCall = false;
  return {
    inspect(reply, hasResult = false) {
      if (isFailedReply(reply)) return "final";
      if (reply.stopReason === "length") {
        if (cutRecoveries >= rules.cutRecoveries) return "cut-off";
        cutRecoveries += 1;
        agent.steer(userTextMessage(rules.afterCutReply));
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
  };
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
