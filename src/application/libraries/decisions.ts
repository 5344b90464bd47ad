/*
 * Carries out the author's decisions on the proposals of a library. A decision picks both the
 * service operation and the gate activity, and the proposal that comes back determines the
 * outcome. The map of operations and the runner are exported, so that other callers can decide
 * proposals with their own task.
 */
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, DONE, type Outcome } from "@/application/outcome";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibraryContext } from "./context";
import { openLibrarySelection } from "./state";

export type LibraryDecision = "approve" | "reject" | "discard";

/** Each fails when it leaves its proposal in conflict. "discard" undoes an accepted edit. */
export interface LibraryProposalActions {
  approveLibraryProposal(proposalId: string): Promise<Outcome>;
  rejectLibraryProposal(proposalId: string): Promise<Outcome>;
  discardLibraryProposal(proposalId: string): Promise<Outcome>;
}

/**
 * The literal types let a decision index the service directly: "approve" calls applyProposal.
 */
export const DECISION_OPERATIONS = {
  approve: "applyProposal",
  reject: "rejectProposal",
  discard: "discardProposal",
} as const;

export function createLibraryProposalActions({
  store,
  gate,
  persistence,
  reload,
  service: { libraryManagement: libraries },
}: LibraryContext): LibraryProposalActions {
  async function decide(proposalId: string, decision: LibraryDecision): Promise<Outcome> {
    // Fixed before the gate is entered, so the decision stays with the library that was open when
    // the author made it.
    const library = openLibrarySelection(store.get());
    if (!library) return BUSY;
    return runDecision(gate, decision, async () => {
      await persistence.flush();
      // After a failure too: the change may have reached the disk all the same.
      return libraries[DECISION_OPERATIONS[decision]](library, proposalId).finally(() =>
        reload.refresh().catch((failure) => gate.report(failure)),
      );
    });
  }

  return {
    approveLibraryProposal: (id) => decide(id, "approve"),
    rejectLibraryProposal: (id) => decide(id, "reject"),
    discardLibraryProposal: (id) => decide(id, "discard"),
  };
}

/** Approving and rejecting are possible during a run, undoing is not. */
export async function runDecision(
  gate: WorkspaceGate,
  decision: LibraryDecision,
  task: () => Promise<LibraryProposal>,
): Promise<Outcome> {
  const activity = decision === "discard" ? "library-change" : "library-edit";
  const outcome = await gate.runLibrary(activity, task);
  // Only a finished task carries a proposal to inspect.
  if (outcome.status !== "done") return outcome;
  const { status, statusMessage: message } = outcome.value;
  // An operation may resolve and still leave its proposal unsettled. A status of "conflict"
  // therefore becomes a refusal with the proposal's own message, while "accepted" gives DONE.
  const hasFailed = status === "conflict" || status === "error";
  return hasFailed ? gate.refuse({ code: "storage", message }) : DONE;
}
