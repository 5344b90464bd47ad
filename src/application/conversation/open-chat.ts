import { isLibraryOpen, openLibrarySelection } from "@/application/libraries/state";
import type { AppState } from "@/application/state";
import { sameWorkspaceDocument } from "@/application/workspace/document-selection";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import type { Conversation } from "@/domain/conversation/conversation";
import type { AppError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** What a chat page is about. */
export type ChatTarget =
  | { readonly kind: "workspace"; readonly selection: WorkspaceDocumentSelection | null }
  | { readonly kind: "library"; readonly selection: LibrarySelection };

/** The conversation on the chat page: the open library's, else the open work's. */
export function openConversation(state: AppState): Conversation {
  return state.libraryWorkspace?.conversation ?? state.conversation;
}

/** Until the author has it set aside, the chat on the page takes no messages. */
export function isOpenConversationUnreadable(state: AppState): boolean {
  return (state.libraryWorkspace ?? state).isConversationUnreadable;
}

export const UNREADABLE_CONVERSATION: AppError = {
  code: "storage",
  message: "这里的对话记录无法读取。请先在对话页点“保留原记录，开始新对话”。",
};

export function isOpenChat(state: AppState, target: ChatTarget): boolean {
  return target.kind === "library"
    ? sameLibrarySelection(openLibrarySelection(state), target.selection)
    : !isLibraryOpen(state) && sameWorkspaceDocument(state.activeDocument, target.selection);
}
