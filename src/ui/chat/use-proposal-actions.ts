import { isRunActive } from "@/application/busy-flags";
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

const NO_TEXT = "没有找到这项修改对应的可见文本。";
const WAIT_FOR_RUN = "请在当前生成结束后打开文本。";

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
      const isRunning = isRunActive(currentState());
      const selection = findAgentProposalTargetSelection(proposal, currentState().workspaceTrees);
      if (!selection) {
        // A document that was created during a run appears in the trees when the run has ended.
        const isWritten = proposal.status === "applied" && proposal.documentWrites.length > 0;
        return showWarning(isRunning && isWritten ? WAIT_FOR_RUN : NO_TEXT);
      }
      const outcome = await openDocument(selection);
      if (outcome.status === "done") return;
      if (outcome.status === "busy" && isRunning) showWarning(WAIT_FOR_RUN);
      else showError(failureMessage(outcome, "目标文件暂时无法打开。"));
    },
  };
}
