import { isRunActive } from "@/application/busy-flags";
import { failureMessage, type Outcome } from "@/application/outcome";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { AgentProposal, AgentProposalReservation } from "@/domain/proposals/proposal";
import { findAgentProposalTargetSelection, hasPage } from "@/domain/proposals/target-selection";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import {
  agentProposalDecisionFeedback,
  type ProposalDecision,
} from "@/ui/messages/decision-feedback";
import { useConfirmUndo } from "@/ui/messages/use-confirm-undo";

/** Opens a document on the writing page. */
export type OpenDocument = (selection: WorkspaceDocumentSelection) => Promise<Outcome>;

const STORE_ACTIONS = {
  approve: "approveAgentProposal",
  reject: "rejectAgentProposal",
  retry: "retryAgentProposal",
  discard: "discardAgentProposal",
} as const;

const NO_TEXT = "没有找到这项修改对应的可见文本。";
const CLOSED_STAGE = "这项剧情结构已关闭或删除。关闭的可在作品的“结构管理”中重新启用。";
const WAIT_FOR_RUN = "请在当前生成结束后打开文本。";

/** What the buttons of a proposal's card do. Each says in a toast how it ended. */
export function useProposalActions(openDocument: OpenDocument) {
  const { showToast, showError, showWarning } = useAppToast();
  const confirmUndo = useConfirmUndo();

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
    onDiscardProposal: async (request: AgentProposalReservation) => {
      if (await confirmUndo()) await decide("discard", request);
    },
    onOpenProposalTarget: async (proposal: AgentProposal) => {
      const isRunning = isRunActive(currentState());
      const selection = findAgentProposalTargetSelection(proposal, currentState().workspaceTrees);
      if (!selection) {
        // What was created during a run appears in the trees when the run has ended.
        const isHidden = proposal.status === "applied" && hasPage(proposal);
        if (isHidden && isRunning) return showWarning(WAIT_FOR_RUN);
        const isStage = proposal.documentWrites.some(({ target }) => target.kind === "plot_stage");
        return showWarning(isHidden && isStage ? CLOSED_STAGE : NO_TEXT);
      }
      const outcome = await openDocument(selection);
      if (outcome.status === "done") return;
      if (outcome.status === "busy" && isRunning) showWarning(WAIT_FOR_RUN);
      else showError(failureMessage(outcome, "目标文件暂时无法打开。"));
    },
  };
}
