import type { Agent } from "@/agent/loop/agent";
import { isFailedReply, toolCallsOf, userTextMessage } from "@/agent/loop/messages";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";
import { QuillmereError } from "@/domain/core/app-error";

export interface WritingReplyGuard {
  /** "continue": it has asked the model to go on. "cut-off": asking again would be of no use. */
  inspect(reply: AssistantMessage): "final" | "continue" | "cut-off";
  cutOffError(): QuillmereError;
}

export const WRITING_CUT_RECOVERIES = 2;

const AFTER_EMPTY_REPLY =
  "上一条回复是空的：没有调用工具，也没有回复文字。请继续完成用户的请求；已经全部完成的话，用一两句话说明结果。";
const AFTER_CUT_REPLY =
  "上一条回复超过了模型单次输出上限，被截断：其中的工具调用没有执行，内容没有保存。请精简后继续：把写入拆成更小的批次分几次提交，思考保持简短，不要在思考里预写全部成品；直接回复的正文请从中断处接着写，不要重复已经写出的部分。";

/** In one run, asks the model to go on once after an empty reply and twice after a cut one. */
export function createWritingReplyGuard(agent: Pick<Agent, "steer">): WritingReplyGuard {
  let cutRecoveries = 0;
  let nudgedAfterEmpty = false;
  return {
    inspect(reply) {
      if (isFailedReply(reply)) return "final";
      if (reply.stopReason === "length") {
        if (cutRecoveries >= WRITING_CUT_RECOVERIES) return "cut-off";
        cutRecoveries += 1;
        agent.steer(userTextMessage(AFTER_CUT_REPLY));
        return "continue";
      }
      if (nudgedAfterEmpty || !isEmpty(reply)) return "final";
      nudgedAfterEmpty = true;
      agent.steer(userTextMessage(AFTER_EMPTY_REPLY));
      return "continue";
    },
    cutOffError: () =>
      new QuillmereError(
        "protocol",
        `回复连续 ${cutRecoveries + 1} 次超过模型单次输出上限被截断，截断部分的工具调用没有执行。请调低思考强度、换用单次输出上限更大的模型，或把请求拆小后重试。`,
      ),
  };
}

function isEmpty(reply: AssistantMessage): boolean {
  return toolCallsOf(reply).length === 0 && contentText(reply.content).trim() === "";
}
