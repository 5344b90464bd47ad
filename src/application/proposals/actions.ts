import type { Outcome } from "@/application/outcome";
import type { AgentProposalReservation } from "@/domain/proposals/proposal";
import type { ProposalDecisions } from "./decisions";
import type { AgentStateLoader } from "./loader";

/** A second decision on a proposal whose first is queued or running is "busy". */
export interface AgentProposalActions {
  approveAgentProposal(reservation: AgentProposalReservation): Promise<Outcome>;
  rejectAgentProposal(reservation: AgentProposalReservation): Promise<Outcome>;
  /** Applies a proposal that ended in a conflict or an error. */
  retryAgentProposal(reservation: AgentProposalReservation): Promise<Outcome>;
  /** Undoes an applied proposal. */
  discardAgentProposal(reservation: AgentProposalReservation): Promise<Outcome>;
  /** Loads the proposals and questions that the open conversation shows; "busy" without a work. */
  loadAgentWorkspaceState(): Promise<Outcome>;
}

export function createAgentProposalActions(
  decisions: ProposalDecisions,
  loader: AgentStateLoader,
): AgentProposalActions {
  return {
    approveAgentProposal: (reservation) => decisions.decide("approve", reservation),
    rejectAgentProposal: (reservation) => decisions.decide("reject", reservation),
    retryAgentProposal: (reservation) => decisions.decide("retry", reservation),
    discardAgentProposal: (reservation) => decisions.decide("discard", reservation),
    loadAgentWorkspaceState: () => loader.loadConversationState(),
  };
}
