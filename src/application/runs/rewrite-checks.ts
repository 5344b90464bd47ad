/*
 * Decides whether the author may rewrite an earlier message, and gives the messages that stay
 * before it. rewriteReviewBlocked looks for open reviews in the library workspace if there is one,
 * otherwise in the open work, and assertRewriteReviews turns its answer into an error.
 * assertRewriteTarget checks separately that the chat of the request is still the open one.
 * Nothing here changes the state.
 */
import { isBlocked, isReviewInProgress } from "@/application/busy-flags";
import {
  type ChatTarget,
  isOpenChat,
  openConversation,
} from "@/application/conversation/open-chat";
import { delegatedProposalOf } from "@/application/libraries/state";
import type { AppState } from "@/application/state";
import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import type { LibraryWorkspace } from "@/domain/catalog/library/management";
import { isLibraryGone } from "@/domain/catalog/library/presence";
import { isSettledLibraryProposal } from "@/domain/catalog/library/proposal";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { type MessageEdit, rewritePrefix } from "@/domain/conversation/message-edit";
import { QuillmereError } from "@/domain/core/app-error";
import { isActiveProposalStatus } from "@/domain/proposals/proposal";

export interface RewriteRequest extends MessageEdit {
  /** What was open when the edit began. */
  readonly target: ChatTarget;
}

export function rewriteBusy(state: AppState): boolean {
  return isBlocked(state, "rewrite");
}

/** A rewrite drops messages, so nothing in the conversation may still wait for the author. */
export function rewriteReviewBlocked(state: AppState): boolean {
  if (isReviewInProgress(state)) return true;
  return state.libraryWorkspace
    ? libraryAwaitsReview(state.libraryWorkspace)
    : workAwaitsReview(state);
}

function workAwaitsReview(state: AppState): boolean {
  const { activeDocument, agentQuestionState, agentProposalState, conversation } = state;
  // An id whose proposal is not loaded is judged as pending, so missing details do not pass for a
  // decision.
  const isUnsettled = (id: string) =>
    isActiveProposalStatus(agentProposalState.proposalsById[id]?.status ?? "pending");
  const waits = (message: ChatMessage) =>
    message.proposalIds.some(isUnsettled) ||
    message.libraryProposalRefs?.some((reference) => {
      // The proposals of a deleted library went with it, and can never be decided.
      if (isLibraryGone(state.catalogLibraries, reference)) return false;
      const proposal = delegatedProposalOf(state.delegatedLibraryProposals, message, reference.id);
      return !proposal || !isSettledLibraryProposal(proposal);
    });
  // Questions are looked up by the project of the open document; without one, only the messages
  // count.
  return (
    (activeDocument !== null &&
      pendingAgentQuestionForProject(agentQuestionState, activeDocument.projectId) !== null) ||
    conversation.messages.some(waits)
  );
}

/**
 * Blocks on an unsettled proposal of the active session, and on an id that a message lists but the
 * proposals do not assign to it. If m1 lists p7, the map must give m1 for p7; m2 or nothing
 * blocks. With no proposals and no listed ids it does not block.
 */
function libraryAwaitsReview({ conversation, proposals }: LibraryWorkspace): boolean {
  const ofSession = proposals.filter(({ sessionId }) => sessionId === conversation.activeSessionId);
  const replyIds = new Map(ofSession.map(({ id, assistantMessageId }) => [id, assistantMessageId]));
  return (
    !ofSession.every(isSettledLibraryProposal) ||
    conversation.messages.some(({ id, proposalIds }) =>
      proposalIds.some((proposalId) => replyIds.get(proposalId) !== id),
    )
  );
}

/** Gives the messages before the edited one. */
export function assertRewriteTarget(
  state: AppState,
  request: RewriteRequest,
): readonly ChatMessage[] {
  if (!isOpenChat(state, request.target)) {
    throw new QuillmereError("storage", "聊天目标已变化，请重新打开编辑。");
  }
  // openConversation gives the chat that is open now, so the target has to be checked first.
  return rewritePrefix(openConversation(state), request);
}

export function assertRewriteReviews(state: AppState): void {
  if (!rewriteReviewBlocked(state)) return;
  throw new QuillmereError(
    "storage",
    "请先处理待审批提案或问题；详情不可用时请重新打开聊天后重试。",
  );
}
