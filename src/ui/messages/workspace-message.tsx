/*
 * Joins a message to its proposals and renders the row. Proposals of the work are looked up here
 * and handed to the row, together with the number of references that could not be resolved. When
 * the message also refers to library proposals, the row is rendered through a wrapper that can
 * supply approvals for it.
 */
import { memo, useMemo } from "react";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { type AgentProposalState, agentProposalsForMessage } from "@/domain/proposals/state";
import { DelegatedLibraryProposals } from "@/ui/libraries/proposals/delegated";
import type { ConversationApproval } from "./changes/approval";
import { ConversationMessageItem, type ConversationMessageItemProps } from "./item";

export interface WorkspaceConversationMessageProps
  extends Omit<ConversationMessageItemProps, "proposals" | "missingProposalCount"> {
  readonly proposalState: AgentProposalState;
  readonly onOpenLibraryTarget: (selection: LibrarySelection) => void;
}

/** A row of a work's conversation, with the proposals of its message. */
export const WorkspaceConversationMessage = memo(function WorkspaceConversationMessage({
  proposalState,
  onOpenLibraryTarget,
  ...item
}: WorkspaceConversationMessageProps) {
  // The memo depends on these fields and not on the message, whose object may be replaced while
  // its text grows.
  const { id, role, runId, proposalIds, generationTarget } = item.message;
  // The lookup reads every proposal of the conversation, so streamed text must not repeat it.
  const { proposals, missingReferenceCount } = useMemo(
    () =>
      agentProposalsForMessage(proposalState, { id, role, runId, proposalIds, generationTarget }),
    [proposalState, id, role, runId, proposalIds, generationTarget],
  );
  // A function, because it is either called directly or given to the wrapper as its child.
  // `approvals` follows the spread, so it overrides one in `item` even when undefined.
  const row = (approvals?: readonly ConversationApproval[]) => (
    <ConversationMessageItem
      {...item}
      approvals={approvals}
      proposals={proposals}
      missingProposalCount={missingReferenceCount}
    />
  );
  if (!item.message.libraryProposalRefs?.length) return row();
  return (
    <DelegatedLibraryProposals message={item.message} onOpen={onOpenLibraryTarget}>
      {row}
    </DelegatedLibraryProposals>
  );
});
