/*
 * Builds a subagent's reply guard from the shared one, with its own recovery count, its own
 * steering texts and a message for when replies keep being cut off.
 */
import type { Agent } from "@/agent/loop/agent";
import { createReplyGuard, type ReplyGuard } from "@/agent/toolkit/guarded-turns";

export interface SubagentReplyGuard extends ReplyGuard {
  cutOffMessage(): string;
}

const SUBAGENT_CUT_RECOVERIES = 2;

export function createSubagentReplyGuard(agent: Pick<Agent, "steer">): SubagentReplyGuard {
  return {
    ...createReplyGuard(agent, {
      cutRecoveries: SUBAGENT_CUT_RECOVERIES,
      afterCutReply:
        "请把提交拆成更小的批次，每次只交一部分条目或单元，按任务给出的每批上限分几次提交；思考保持简短，不要在思考里预写全部成品，直接开始调用工具；直接回复的正文请从中断处接着写，不要重复已经写出的部分。",
      afterEmptyReply:
        "上一条回复是空的：没有调用工具，也没有交接文字。请继续完成任务；已经全部完成的话，用一两句话写出交接摘要。",
    }),
    // The first cut counts too, so 2 recoveries mean 3 cut replies in a row.
    cutOffMessage: () =>
      `子智能体的回复连续 ${SUBAGENT_CUT_RECOVERIES + 1} 次超过模型单次输出上限被截断，截断的部分没有保存。请调低思考强度、换用单次输出上限更大的模型，或把任务拆小后重试。`,
  };
}
