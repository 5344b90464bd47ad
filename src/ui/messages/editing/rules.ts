import { isRewritePending } from "@/application/busy-flags";
import { isOpenChat, openConversation } from "@/application/conversation/open-chat";
import type { RewriteRequest } from "@/application/runs/rewrite-checks";
import type { AppState } from "@/application/state";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { MESSAGE_EDIT_MAX_LENGTH } from "@/domain/conversation/message-edit";

export interface EditState {
  /** The context in which the edit began. */
  readonly key: string;
  /** As it was when the edit began; its identity tells one edit from the next. */
  readonly request: RewriteRequest;
  readonly content: string;
  readonly step: "editing" | "confirming" | "submitting";
}

/** What is on screen now. */
export interface EditingContext {
  /** The open document and session. */
  readonly key: string;
  /** Whether the chat page is in view. */
  readonly active: boolean;
  readonly messages: readonly ChatMessage[];
  readonly busy: boolean;
  readonly rewritePending: boolean;
}

export function isMenuCurrent(key: string, message: ChatMessage, now: EditingContext): boolean {
  return key === now.key && now.active && hasMessage(now, message.id, message.content);
}

export function isEditCurrent({ key, request, step }: EditState, now: EditingContext): boolean {
  if (key !== now.key || !now.active || (now.busy && step !== "submitting")) return false;
  // A pending rewrite removes the message, and brings it back if the save fails.
  return now.rewritePending || hasMessage(now, request.messageId, request.originalContent);
}

function hasMessage({ messages }: EditingContext, id: string, content: string): boolean {
  return messages.findLast((message) => message.id === id)?.content === content;
}

export function canResend(content: string, hasAttachments: boolean): boolean {
  const { length } = content.trim();
  return (length > 0 || hasAttachments) && length <= MESSAGE_EDIT_MAX_LENGTH;
}

/** A rewrite gives the prompt a new id, so it has taken effect once the old id is gone. */
export function hasRewriteStarted(state: AppState, request: RewriteRequest): boolean {
  const conversation = openConversation(state);
  return (
    state.phase === "ready" &&
    !isRewritePending(state) &&
    isOpenChat(state, request.target) &&
    conversation.activeSessionId === request.sessionId &&
    !conversation.messages.some(({ id }) => id === request.messageId)
  );
}
