import { workspaceSelectionIsReadOnly } from "./document-selection";
import type { WorkspacePersistence } from "./saving/workspace-persistence";
import type { QuillmereService } from "./service";
import { canChangeWorkspace, type StoreAccess } from "./state";

export interface DocumentActions {
  /** Takes what the author typed into the open document. */
  updateDocument(text: string): void;
  /** Saves the open document; the save state tells how it went. */
  flushDocument(): Promise<void>;
  /** Saves everything that is not saved yet, for when the app may soon be gone. */
  flushPending(): Promise<void>;
}

interface DocumentActionsOptions {
  readonly store: StoreAccess;
  readonly service: QuillmereService;
  readonly persistence: WorkspacePersistence;
}

export function createDocumentActions({
  store: { get, set },
  service,
  persistence: { documents, conversations },
}: DocumentActionsOptions): DocumentActions {
  return {
    updateDocument(text) {
      const state = get();
      const { workspaceTrees, activeDocument, preferences, saveState } = state;
      if (!canChangeWorkspace(state)) return;
      if (workspaceSelectionIsReadOnly(workspaceTrees, activeDocument)) return;
      if (saveState === "saved") documents.acceptStoredText(state.document);
      const isSaving = preferences.autoSave && saveState === "saving";
      set({ document: text, saveState: isSaving ? "saving" : "unsaved" });
      if (preferences.autoSave) {
        documents.scheduleDocument({ selection: activeDocument, content: text });
      }
    },

    async flushDocument() {
      await documents.flushDocument().catch(() => {}); // the save state shows it
    },

    async flushPending() {
      if (get().phase !== "ready") return;
      await Promise.allSettled([
        get().saveState !== "saved" && documents.journalAndFlush(),
        conversations.flushConversation(),
      ]);
      await service.refreshDocumentTimes();
    },
  };
}
