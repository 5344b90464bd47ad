import { useSyncExternalStore } from "react";
import { isBlocked } from "@/application/busy-flags";
import { runningApp } from "@/application/running-app";
import type { SaveState } from "@/application/workspace/view-state";
import { workspaceDocumentIsReadOnly } from "@/domain/workspace/work-documents";

/** The document that an editor page edits. Every method reads the latest store state. */
export interface EditedText {
  content(): string;
  /** Changes exactly when another document is shown. */
  documentKey(): string;
  isBusy(): boolean;
  isReadOnly(): boolean;
  saveState(): SaveState;
  /** Replaces the whole text. The store may refuse: read `content` to find out. */
  write(content: string): void;
  subscribe(onChange: () => void): () => void;
}

/** Re-renders on every keystroke, so use it only in components that display the text. */
export function useContent(text: EditedText): string {
  return useSyncExternalStore(text.subscribe, text.content);
}

const app = runningApp.getState;

/** The open document of the open work. */
export const workspaceText: EditedText = {
  content: () => app().document,
  documentKey: () => workspaceTextKey(app().activeDocument),
  isBusy: () => isBlocked(app(), "typing"),
  isReadOnly() {
    const { activeDocument: open, workspaceTrees } = app();
    return (
      open !== null && workspaceDocumentIsReadOnly(workspaceTrees, open.projectId, open.documentId)
    );
  },
  saveState: () => app().saveState,
  write: (content) => app().updateDocument(content),
  subscribe: runningApp.subscribe,
};

interface DocumentPlace {
  readonly projectId: string;
  readonly documentId: string;
}

export function workspaceTextKey(document: DocumentPlace | null): string {
  return JSON.stringify([document?.projectId ?? null, document?.documentId ?? null]);
}
