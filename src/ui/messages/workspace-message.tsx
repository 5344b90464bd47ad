import { memo, useMemo } from "react";
import { type AgentProposalState, agentProposalsForMessage } from "@/domain/proposals/state";
import { ConversationMessageItem, type ConversationMessageItemProps } from "./item";

export interface WorkspaceConversationMessageProps
  extends Omit<ConversationMessageItemProps, "proposals" | "missingProposalCount"> {
  readonly proposalState: AgentProposalState;
}

/** A row of a work's conversation, with the proposals of its message. */
export const WorkspaceConversationMessage = memo(function WorkspaceConversationMessage({
  proposalState,
  ...item
}: WorkspaceConversationMessageProps) {
  const { id, role, runId, proposalIds, generationTarget } = item.message;
  // The lookup reads every proposal of the conversation, so streamed text must not repeat it.
  const { proposals, missingReferenceCount } = useMemo(
    () =>
      agentProposalsForMessage(proposalState, { id, role, runId, proposalIds, generationTarget }),
    [proposalState, id, role, runId, proposalIds, generationTarget],
  );
  return (
    <ConversationMessageItem
      {...item}
      proposals={proposals}
      missingProposalCount={missingReferenceCount}
    />
  );
});
