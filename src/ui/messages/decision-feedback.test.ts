/*
 * Checks that the toast depends on the decision as well as the status: the same applied status
 * reads differently after a retry, a discard and a reject.
 */
import { expect, test } from "vitest";
import { agentProposalDecisionFeedback } from "./decision-feedback";

test.each([
  ["retry", "applied", "提案已应用。"],
  ["retry", "pending", "已生成新提案，请重新审阅。"],
  ["discard", "applied", "已撤销这次修改。"],
  ["reject", "applied", "提案状态已更新，请查看卡片中的最新结果。"],
  ["approve", "conflict", "目标内容已变化，提案未写入；请检查差异后重试。"],
] as const)("%s that leaves a proposal %s says %s", (decision, status, message) => {
  expect(agentProposalDecisionFeedback(decision, status).message).toBe(message);
});
