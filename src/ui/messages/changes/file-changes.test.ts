import { expect, test } from "vitest";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { createAgentProposalCardModel } from "@/ui/messages/proposals/card-model";
import { workspaceFileChange } from "@/ui/messages/proposals/file-change";
import { STAGED_AT, sectionEditProposal } from "../../../../tests/support/works/proposals";
import { type ConversationApproval, pendingElsewhereLabel, REVIEW_LABELS } from "./approval";
import { conversationFileChanges } from "./file-changes";

function labelled(statusLabel?: string): ConversationApproval {
  const common = { id: "a", createdAt: STAGED_AT, toolCallIds: [], render: () => null };
  return { ...common, ...(statusLabel && { statusLabel }) };
}

function local(
  status: AgentProposal["status"],
  changes: Partial<AgentProposal> = {},
  isRunning = false,
) {
  const proposal = sectionEditProposal({ status, ...changes });
  const model = createAgentProposalCardModel(proposal, { projectLabel: "雨夜", isRunning });
  const label = REVIEW_LABELS[model.discarded ? "discarded" : status];
  return { ...labelled(label), change: workspaceFileChange(proposal, model) };
}

test.each([
  ["全部已保存", "success", [local("applied"), labelled("已保存")]],
  ["2 项待审阅", "info", [local("pending"), local("pending"), local("applied")]],
  ["正在保存", "info", [local("pending", { approvalMode: "auto" }, true)]],
  ["1 项待审阅", "info", [local("pending", { approvalMode: "auto" })]],
  ["1 项待审阅", "danger", [local("conflict"), local("accepting")]],
  ["已保存 1 项 · 其余已处理", "muted", [local("applied"), local("rejected")]],
  ["已撤销 1 项", "muted", [local("applied", { discardedAt: STAGED_AT }), local("rejected")]],
  ["在书房上待审核", "muted", [local("applied"), labelled(pendingElsewhereLabel("书房"))]],
  ["1 项待审阅", "info", [labelled("内容已变化")]],
  ["资料库已不可用", "muted", [labelled("资料库已不可用")]],
  ["详情待加载", "muted", [local("applied"), labelled()]],
])("%s, %s", (status, tone, approvals) => {
  expect(conversationFileChanges(approvals)).toMatchObject({ status, tone });
});

test("two changes of one document are one file, with the lines of both", () => {
  const approvals = [local("applied"), local("pending"), local("pending", { documentWrites: [] })];
  expect(conversationFileChanges(approvals)).toMatchObject({
    fileCount: 1,
    additions: 2,
    deletions: 2,
  });
});
