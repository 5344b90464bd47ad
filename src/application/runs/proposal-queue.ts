/*
 * Handles the staged proposals of a run one after another. enqueue chains each event onto a single
 * promise; take then loads the proposal, looks it up in the store and approves it if it still
 * matches the event and needs no author. cancel clears a flag that the waiting steps share, and
 * drain gives the promise to wait for.
 */
import type { ProposalDecisions } from "@/application/proposals/decisions";
import type { AgentStateLoader } from "@/application/proposals/loader";
import type { StoreAccess } from "@/application/state";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import { type AgentProposal, proposalMatchesReservation } from "@/domain/proposals/proposal";

type ProposalStaged = Extract<WritingAgentEvent, { readonly type: "proposal-staged" }>;

export interface RunProposalQueue {
  enqueue(event: ProposalStaged): void;
  /** From now on proposals are only loaded. */
  cancel(): void;
  drain(): Promise<void>;
}

interface RunProposalQueueOptions {
  readonly store: StoreAccess;
  readonly loader: Pick<AgentStateLoader, "loadProposal">;
  readonly decisions: Pick<ProposalDecisions, "approveAutomatically">;
  readonly automatic: boolean;
}

/** Loads the proposals of one run in the order of their staging, and approves those that it may. */
export function createRunProposalQueue(options: RunProposalQueueOptions): RunProposalQueue {
  const { store, loader, decisions } = options;
  // An id stays here even after a failed load, so a second event for the same proposal is ignored,
  // whatever its revision.
  const taken = new Set<string>();
  let approves = options.automatic;
  let tail = Promise.resolve();

  async function take(event: ProposalStaged): Promise<void> {
    const { runId, projectId, proposalId, proposalRevision } = event;
    if (projectId === null) return;
    const loaded = await loader.loadProposal(projectId, proposalId);
    const proposal = store.get().agentProposalState.proposalsById[proposalId];
    // approves is read after the load, so a cancel that comes during the load still prevents the
    // approval.
    if (loaded.status !== "done" || !approves || !proposal) return;
    const reservation = { proposalId, proposalRevision };
    const isAsStaged =
      proposal.runId === runId &&
      proposal.projectId === projectId &&
      proposal.assistantMessageId === `${runId}:assistant` &&
      proposalMatchesReservation(proposal, reservation);
    if (isAsStaged && agentProposalAllowsAutoApproval(proposal)) {
      await decisions.approveAutomatically(reservation);
    }
  }

  return {
    enqueue(event) {
      if (taken.has(event.proposalId)) return;
      taken.add(event.proposalId);
      tail = tail.then(() => take(event)); // both of its steps return their failures
    },
    cancel() {
      approves = false;
    },
    // Gives the chain as it stands at the call, so a proposal enqueued later is not waited for.
    drain: () => tail,
  };
}

/**
 * Either flag of the impact preview is enough to leave the decision to the author.
 */
function agentProposalAllowsAutoApproval(proposal: AgentProposal): boolean {
  const { approvalMode, status, impactPreview } = proposal;
  const needsAuthor = impactPreview.destructive || impactPreview.requiresManualApproval;
  return approvalMode === "auto" && status === "pending" && !needsAuthor;
}
