import type { AgentProposal } from "@/domain/proposals/proposal";
import type { ToastTone } from "@/ui/kit/toasts/operations";

export type ProposalDecision = "approve" | "reject" | "retry" | "discard";

/** The toast after a decision, by the status in which it left the proposal. */
export function agentProposalDecisionFeedback(
  decision: ProposalDecision,
  status: AgentProposal["status"] | undefined,
): { readonly message: string; readonly tone: ToastTone } {
  const success = (message: string) => ({ message, tone: "success" }) as const;
  if (decision === "discard") return success("已撤销这次修改。");
  // Confirming again writes the change at once, just as approving does.
  if (decision !== "reject" && status === "applied") return success("提案已应用。");
  if (decision === "retry") return success("已生成新提案，请重新审阅。");
  if (decision === "reject" && status === "rejected") return success("提案已拒绝。");
  if (status === "conflict") {
    return { message: "目标内容已变化，提案未写入；请检查差异后重试。", tone: "warning" };
  }
  if (status === "error") {
    return { message: "提案保存失败，未确认写入；可恢复后重试。", tone: "error" };
  }
  return { message: "提案状态已更新，请查看卡片中的最新结果。", tone: "info" };
}
