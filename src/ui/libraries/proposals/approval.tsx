/*
 * Turns a library proposal into the common approval shape that the change summary under a reply
 * can list. The file change supplies previews and tone, and the card is built when the row is
 * rendered.
 */
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import { type ConversationApproval, REVIEW_LABELS } from "@/ui/messages/changes/approval";
import { type LibraryCardActions, LibraryProposalCard } from "./card";
import { libraryFileChange } from "./file-change";

/**
 * An accepted library proposal reads like the applied changes beside it.
 */
const STATUS_LABELS = { ...REVIEW_LABELS, accepted: REVIEW_LABELS.applied };

export function libraryApprovalId(messageId: string, proposalId: string): string {
  return `library:${messageId}:${proposalId}`;
}

/** A library proposal as one of the changes under its reply, whose run may still be going. */
export function libraryApproval(
  proposal: LibraryProposal,
  isRunning: boolean,
  actions: LibraryCardActions,
): ConversationApproval {
  const change = libraryFileChange(proposal);
  // While the run goes on, a pending auto-approve proposal isn't counted as waiting for the user.
  // If it is still pending when the run ends, it asks for action again.
  const savesItself =
    isRunning && proposal.status === "pending" && proposal.approvalMode === "auto-approve";
  return {
    id: libraryApprovalId(proposal.assistantMessageId, proposal.id),
    createdAt: proposal.createdAt,
    title: proposal.mutation.title,
    change: { ...change, needsAction: change.needsAction && !savesItself },
    statusLabel: STATUS_LABELS[proposal.discardedAt ? "discarded" : proposal.status],
    toolCallIds: proposal.toolCallIds,
    render: (options) => (
      <LibraryProposalCard {...actions} proposal={proposal} embedded={options?.embedded} />
    ),
  };
}
