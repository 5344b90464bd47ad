/*
 * Adapts the open library document to the interface of the shared text editor. Its methods read
 * the store afresh at each call, so this one constant serves whichever document is open, and
 * subscribe tells the editor when to read again.
 */
import { isBlocked } from "@/application/busy-flags";
import { openLibrarySelection } from "@/application/libraries/state";
import { runningApp } from "@/application/running-app";
import { libraryDocumentId } from "@/domain/catalog/library/selection";
import { currentState } from "@/ui/app-store";
import type { EditedText } from "@/ui/editor/edited-text";

/** The open document of the open library. */
export const libraryText: EditedText = {
  content: () => currentState().libraryDraft,
  documentKey() {
    const selection = openLibrarySelection(currentState());
    return selection ? libraryDocumentId(selection) : "";
  },
  isBusy: () => isBlocked(currentState(), "library-typing"),
  // With no workspace open there is nothing to write to, so the text counts as read-only.
  isReadOnly: () => currentState().libraryWorkspace?.document.readOnly ?? true,
  saveState: () => currentState().librarySaveState,
  write: (content) => currentState().updateLibraryDocument(content),
  subscribe: runningApp.subscribe,
};
