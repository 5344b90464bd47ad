import type { Agent } from "@/agent/loop/agent";
import { createReplyGuard, type ReplyGuard } from "@/agent/toolkit/reply-guard";
import { QuillmereError } from "@/domain/core/app-error";

export interface WritingReplyGuard extends ReplyGuard {
  cutOffError(): QuillmereError;
}

const WRITING_CUT_RECOVERIES = 2;

export function createWritingReplyGuard(agent: Pick<Agent, "steer">): WritingReplyGuard {
  return {
    ...createReplyGuard(agent, {
      cutRecoveries: WRITING_CUT_RECOVERIES,
      afterCutReply:
        "上一条回复超过了模型单次输出上限，被截断：其中的工具调用没有执行，内容没有保存。请精简后继续：把写入拆成更小的批次分几次提交，思考保持简短，不要在思考里预写全部成品；直接回复的正文请从中断处接着写，不要重复已经写出的部分。",
      afterEmptyReply:
        "上一条回复是空的：没有调用工具，也没有回复文字。请继续完成用户的请求；已经全部完成的话，用一两句话说明结果。",
    }),
    cutOffError: () =>
      new QuillmereError(
        "protocol",
        `回复连续 ${WRITING_CUT_RECOVERIES + 1} 次超过模型单次输出上限被截断，截断部分的工具调用没有执行。请调低思考强度、换用单次输出上限更大的模型，或把请求拆小后重试。`,
      ),
  };
}
