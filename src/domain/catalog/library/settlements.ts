/*
 * Indexes proposals by id and returns a function that resolves the ids of one reply, in the order
 * of that reply, to their outcomes.
 */
import { proposalSettlement, type SettlementCandidates } from "@/domain/proposals/settlements";
import type { LibraryProposal } from "./proposal";

const SETTLEMENT_OF = {
  pending: null,
  accepted: "saved",
  rejected: "rejected",
  conflict: "conflict",
  error: "failed",
} as const;

/** What the library's agent is told about the proposals of its earlier replies. */
export function libraryProposalSettlementCandidates(
  proposals: readonly LibraryProposal[],
): SettlementCandidates {
  const byId = new Map(proposals.map((proposal) => [proposal.id, proposal]));
  // An id without a proposal is dropped, so the result can be shorter than `proposalIds`.
  return ({ proposalIds }) =>
    proposalIds
      .flatMap((id) => byId.get(id) ?? [])
      .map(({ mutation: { title, summary }, statusMessage, ...proposal }) => {
        // Checked first because an undone proposal still has the status "accepted" and would
        // otherwise be reported as saved.
        const status = proposal.discardedAt ? "discarded" : SETTLEMENT_OF[proposal.status];
        // A pending proposal stays in the list with a null settlement.
        return {
          settledAt: proposal.updatedAt,
          settlement: status && proposalSettlement({ title, summary, status, statusMessage }),
        };
      });
}
