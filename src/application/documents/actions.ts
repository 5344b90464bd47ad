import { isBlocked, isOpenDocumentStale } from "@/application/busy-flags";
import type { WorkspacePersistence } from "@/application/saving/workspace-persistence";
import type { StoreAccess } from "@/application/state";
import { workspaceSelectionIsReadOnly } from "@/application/workspace/document-selection";

export interface DocumentActions {
  /** Takes what the author typed into the open document. */
  updateDocument(text: string): void;
  /** Saves the open document; the save state shows the result. */
  flushDocument(): Promise<void>;
  /** Saves everything that is not saved yet, for when the app may soon be gone. */
  flushPending(): Promise<void>;
}

interface DocumentActionsOptions {
  readonly store: StoreAccess;
  readonly persistence: WorkspacePersistence;
  flushRunDeltas(): void;
}

export function createDocumentActions({
  store: { get, set },
  persistence: { documents, conversations, indexTimes },
  flushRunDeltas,
}: DocumentActionsOptions): DocumentActions {
  return {
    updateDocument(text) {
      const state = get();
      const { workspaceTrees, activeDocument, preferences, saveState } = state;
      if (isBlocked(state, "typing")) return;
      if (workspaceSelectionIsReadOnly(workspaceTrees, activeDocument)) return;
      if (saveState === "saved") documents.acceptStoredText(state.document);
      const isSaving = preferences.autoSave && saveState === "saving";
      set({ document: text, saveState: isSaving ? "saving" : "unsaved" });
      if (preferences.autoSave) {
        documents.scheduleDocument({ selection: activeDocument, content: text });
      }
    },

    async flushDocument() {
      if (isOpenDocumentStale(get())) return; // it would be saved over the applied proposal
      await documents.flushDocument().catch(() => {}); // the save state shows it
    },

    async flushPending() {
      if (get().phase !== "ready") return;
      flushRunDeltas();
      await Promise.allSettled([
        get().saveState !== "saved" && documents.journalAndFlush(),
        conversations.flushConversation(),
      ]);
      await indexTimes.flushUnlessBusy();
    },
  };
}
