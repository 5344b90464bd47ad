/*
 * Finds, removes and groups the proposals in an agent's state. A proposal's data is spread over
 * its record, its reservation and its place in the order, and removal takes it out of all three at
 * once. Removal returns a new state and leaves the given one as it was.
 */
import { grouped } from "@/domain/core/lists/grouped";
import {
  type AgentProposal,
  type AgentProposalReservation,
  isActiveProposalStatus,
  proposalMatchesReservation,
} from "@/domain/proposals/proposal";
import { type AgentProposalState, agentProposalsForIds, isHeld } from "@/domain/proposals/state";

export function reservedAgentProposal(
  state: AgentProposalState,
  reservation: AgentProposalReservation,
): AgentProposal | null {
  const proposal = state.proposalsById[reservation.proposalId];
  // Having the id isn't enough: the state must still hold this reservation, and the proposal must
  // match it.
  const isReserved =
    proposal && isHeld(state, reservation) && proposalMatchesReservation(proposal, reservation);
  return isReserved ? proposal : null;
}

export function removeAgentProposal(state: AgentProposalState, id: string): AgentProposalState {
  const { [id]: removed, ...proposalsById } = state.proposalsById;
  // An unknown id gives back the same object, so a comparison by identity sees no change.
  if (!removed) return state;
  const { [id]: _, ...reservationsByProposalId } = state.reservationsByProposalId;
  const orderedProposalIds = state.orderedProposalIds.filter((other) => other !== id);
  return { ...state, orderedProposalIds, proposalsById, reservationsByProposalId };
}

export function groupAgentProposalsByProject(state: AgentProposalState) {
  const all = agentProposalsForIds(state, state.orderedProposalIds);
  return [...grouped(all, ({ projectId }) => projectId)].map(([projectId, proposals]) => ({
    projectId,
    proposals,
    activeCount: proposals.filter(({ status }) => isActiveProposalStatus(status)).length,
  }));
}
