import { isBlocked, isReviewInProgress } from "@/application/busy-flags";
import type { AppState } from "@/application/state";
import { sameWorkspaceDocument } from "@/application/workspace/document-selection";
import { pendingAgentQuestionForProject } from "@/domain/agent/question-state";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { type MessageEdit, rewritePrefix } from "@/domain/conversation/message-edit";
import { QuillmereError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { isActiveProposalStatus } from "@/domain/proposals/proposal";

export interface RewriteRequest extends MessageEdit {
  /** What was open when the edit began. */
  readonly target: {
    readonly kind: "workspace";
    readonly selection: WorkspaceDocumentSelection | null;
  };
}

export function rewriteBusy(state: AppState): boolean {
  return isBlocked(state, "rewrite");
}

/** A rewrite drops messages, so nothing in the conversation may still wait for the author. */
export function rewriteReviewBlocked(state: AppState): boolean {
  const { activeDocument, agentQuestionState, agentProposalState, conversation } = state;
  const isUnsettled = (id: string) =>
    isActiveProposalStatus(agentProposalState.proposalsById[id]?.status ?? "pending");
  const waits = ({ proposalIds, libraryProposalRefs = [] }: ChatMessage) =>
    // The store holds no proposals for libraries yet, so it cannot tell that one is settled.
    libraryProposalRefs.length > 0 || proposalIds.some(isUnsettled);
  return (
    isReviewInProgress(state) ||
    (activeDocument !== null &&
      pendingAgentQuestionForProject(agentQuestionState, activeDocument.projectId) !== null) ||
    conversation.messages.some(waits)
  );
}

/** Gives the messages before the edited one. */
export function assertRewriteTarget(
  state: AppState,
  request: RewriteRequest,
): readonly ChatMessage[] {
  if (!sameWorkspaceDocument(state.activeDocument, request.target.selection)) {
    throw new QuillmereError("storage", "聊天目标已变化，请重新打开编辑。");
  }
  return rewritePrefix(state.conversation, request);
}

export function assertRewriteReviews(state: AppState): void {
  if (!rewriteReviewBlocked(state)) return;
  throw new QuillmereError(
    "storage",
    "请先处理待审批提案或问题；详情不可用时请重新打开聊天后重试。",
  );
}
