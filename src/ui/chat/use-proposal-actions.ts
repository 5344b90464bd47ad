import { failureMessage, type Outcome } from "@/application/outcome";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { AgentProposal, AgentProposalReservation } from "@/domain/proposals/proposal";
import { findAgentProposalTargetSelection } from "@/domain/proposals/target-selection";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import {
  agentProposalDecisionFeedback,
  type ProposalDecision,
} from "@/ui/messages/decision-feedback";

/** Opens a document on the writing page. */
export type OpenDocument = (selection: WorkspaceDocumentSelection) => Promise<Outcome>;

const STORE_ACTIONS = {
  approve: "approveAgentProposal",
  reject: "rejectAgentProposal",
  retry: "retryAgentProposal",
  discard: "discardAgentProposal",
} as const;

/** What the buttons of a proposal's card do. Each says in a toast how it ended. */
export function useProposalActions(openDocument: OpenDocument) {
  const { showToast, showError, showWarning } = useAppToast();

  const decide = async (decision: ProposalDecision, request: AgentProposalReservation) => {
    const outcome = await currentState()[STORE_ACTIONS[decision]](request);
    if (outcome.status !== "done") return showError(failureMessage(outcome, "提案操作未完成。"));
    const proposal = currentState().agentProposalState.proposalsById[request.proposalId];
    const { message, tone } = agentProposalDecisionFeedback(decision, proposal?.status);
    showToast(message, tone);
  };

  return {
    onApproveProposal: (request: AgentProposalReservation) => decide("approve", request),
    onRejectProposal: (request: AgentProposalReservation) => decide("reject", request),
    onRetryProposal: (request: AgentProposalReservation) => decide("retry", request),
    onDiscardProposal: (request: AgentProposalReservation) => decide("discard", request),
    onOpenProposalTarget: async (proposal: AgentProposal) => {
      const selection = findAgentProposalTargetSelection(proposal, currentState().workspaceTrees);
      if (!selection) return showWarning("没有找到这项修改对应的可见文本。");
      const outcome = await openDocument(selection);
      if (outcome.status !== "done") showError(failureMessage(outcome, "目标文件暂时无法打开。"));
    },
  };
}
