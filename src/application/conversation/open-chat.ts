import { isLibraryOpen, openLibrarySelection } from "@/application/libraries/state";
import type { AppState } from "@/application/state";
import { sameWorkspaceDocument } from "@/application/workspace/document-selection";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import type { Conversation } from "@/domain/conversation/conversation";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";

/** What a chat page is about. */
export type ChatTarget =
  | { readonly kind: "workspace"; readonly selection: WorkspaceDocumentSelection | null }
  | { readonly kind: "library"; readonly selection: LibrarySelection };

/** The conversation on the chat page: the open library's, else the open work's. */
export function openConversation(state: AppState): Conversation {
  return state.libraryWorkspace?.conversation ?? state.conversation;
}

export function isOpenChat(state: AppState, target: ChatTarget): boolean {
  return target.kind === "library"
    ? sameLibrarySelection(openLibrarySelection(state), target.selection)
    : !isLibraryOpen(state) && sameWorkspaceDocument(state.activeDocument, target.selection);
}
