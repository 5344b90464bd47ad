/*
 * Draws one chat message through the shared message item and adds approval cards for the proposals
 * that belong to it. The proposals come from the open library workspace in the store, and a card's
 * decision goes back to the store as one of its actions. The item's own proposal handlers are
 * filled with a function that does nothing.
 */
import { memo } from "react";
import { useShallow } from "zustand/react/shallow";
import type { LibraryDecision } from "@/application/libraries/decisions";
import { failureMessage } from "@/application/outcome";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { libraryApproval } from "@/ui/libraries/proposals/approval";
import { ConversationMessageItem } from "@/ui/messages/item";
import type { MessageEditingProps } from "@/ui/messages/use-message-editing";

interface MessageRowProps extends MessageEditingProps {
  readonly message: ChatMessage;
  readonly onOpen: (selection: LibrarySelection) => void;
}

/**
 * Maps each decision to the name of the store action that carries it out; "reject", for example,
 * calls rejectLibraryProposal.
 */
const STORE_ACTIONS = {
  approve: "approveLibraryProposal",
  reject: "rejectLibraryProposal",
  discard: "discardLibraryProposal",
} as const;

/** A library's agent makes no proposals for works; its own cards bring their buttons. */
const ignore = () => {};

/** A row of a library's conversation, with the proposals of its message. */
export const LibraryMessageRow = memo(function LibraryMessageRow({
  onOpen,
  ...item
}: MessageRowProps) {
  const { showError } = useAppToast();
  const { id, runId } = item.message;
  // The filter builds a new array on each call, so useShallow compares the elements instead;
  // without it every store update would look like a change. With no open workspace the list is
  // empty.
  const proposals = useAppStore(
    useShallow(({ libraryWorkspace: open }) =>
      (open?.proposals ?? []).filter(
        (proposal) =>
          proposal.assistantMessageId === id &&
          proposal.runId === runId &&
          proposal.sessionId === open?.conversation.activeSessionId,
      ),
    ),
  );
  const isRunning = useAppStore((app) => runId === app.activeRunId);
  // Reads the action from the store when the card is pressed. Any outcome other than "done" ends
  // in an error toast.
  const decide = async (proposalId: string, decision: LibraryDecision) => {
    const outcome = await currentState()[STORE_ACTIONS[decision]](proposalId);
    if (outcome.status !== "done") showError(failureMessage(outcome, "提案操作未完成。"));
  };
  const approvals = proposals.map((proposal) =>
    libraryApproval(proposal, isRunning, {
      onOpen,
      onDecide: (decision) => decide(proposal.id, decision),
    }),
  );
  return (
    <ConversationMessageItem
      {...item}
      approvals={approvals}
      onApproveProposal={ignore}
      onRejectProposal={ignore}
      onRetryProposal={ignore}
      onOpenProposalTarget={ignore}
    />
  );
});
