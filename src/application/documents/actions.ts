import { isBlocked, isOpenDocumentStale } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import type { WorkspacePersistence } from "@/application/saving/workspace-persistence";
import type { QuillmereService } from "@/application/service";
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
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "syncBlock" | "documents" | "promptsJournal">;
  readonly persistence: WorkspacePersistence;
  flushRunDeltas(): void;
  flushLibraryBeforeLeaving(): Promise<void>;
  loadAgentWorkspaceState(): Promise<unknown>;
}

export function createDocumentActions({
  store: { get },
  gate,
  service,
  persistence: { documents, conversations, indexTimes },
  flushRunDeltas,
  flushLibraryBeforeLeaving,
  loadAgentWorkspaceState,
}: DocumentActionsOptions): DocumentActions {
  /** A locked work takes no text: it could not be saved, and the replay might overwrite it. */
  function assertUnlocked(projectId: string): void {
    service.syncBlock.assertProjectWritable(projectId); // the next sync unlocks it
    try {
      service.documents.assertEditable(projectId);
    } catch (refusal) {
      void gate.run("work-change", retryRecovery);
      throw refusal;
    }
  }

  /** A reload replays the agent's unfinished transaction, so the author need not restart the app. */
  async function retryRecovery(): Promise<void> {
    await gate.reload.refreshWorkspace().catch(async (failure) => {
      // The replay may have replaced the open text all the same.
      if (get().saveState === "saved" || isOpenDocumentStale(get())) {
        await gate.reload.refreshOpenDocument().catch(() => gate.enterErrorPhase());
      }
      throw failure;
    });
    await loadAgentWorkspaceState();
    await gate.flush(); // what was typed and said while the transaction broke off
  }

  return {
    updateDocument(text) {
      const state = get();
      if (isBlocked(state, "typing")) return;
      if (workspaceSelectionIsReadOnly(state.workspaceTrees, state.activeDocument)) return;
      try {
        // While a sync writes into the work, the text waits for the reload.
        const isSyncing = state.isSyncWriting && isOpenDocumentStale(state);
        if (state.activeDocument && !isSyncing) assertUnlocked(state.activeDocument.projectId);
      } catch (refusal) {
        return void gate.report(refusal);
      }
      documents.edit(text);
    },

    async flushDocument() {
      await gate.flushDocument().catch(() => {}); // the save state shows it
    },

    async flushPending() {
      if (get().phase !== "ready") return;
      service.promptsJournal.write(get().unsentPrompts);
      flushRunDeltas();
      await Promise.allSettled([
        get().saveState !== "saved" && documents.journalAndFlush(),
        conversations.flushConversation(),
        flushLibraryBeforeLeaving(),
      ]);
      await indexTimes.flushUnlessBusy();
    },
  };
}
