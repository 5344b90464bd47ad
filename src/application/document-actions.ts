import { toAppError, wrapStorageError } from "@/domain/core/app-error";
import { withAvailableSelectedModel } from "@/domain/models/available-model";
import { workspaceSelectionIsReadOnly } from "./document-selection";
import type { WorkspacePersistence } from "./saving/workspace-persistence";
import type { QuillmereService } from "./service";
import type { MarkStartup } from "./startup-diagnostics";
import { canChangeWorkspace, type StoreAccess } from "./state";
import { catalogViewState, workspaceStateFromLoad } from "./view-state";

export interface DocumentActions {
  /** Opens the workspace: once for all who ask, and again only after it failed. */
  initialize(): Promise<void>;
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
  readonly markStartup: MarkStartup;
}

export function createDocumentActions({
  store: { get, set },
  service,
  persistence: { documents, conversations },
  markStartup,
}: DocumentActionsOptions): DocumentActions {
  let opening: Promise<void> | null = null;

  async function open(): Promise<void> {
    markStartup("initialize");
    set({ phase: "booting", lastError: null });
    try {
      let result = await service.bootstrap();
      if (await service.recoverLastWords()) result = await service.bootstrap();
      const { modelSettings, preferences, catalogLibraries } = result;
      conversations.acceptLoadedConversation({
        projectId: result.workspace?.activeDocument.projectId ?? null,
        conversation: result.conversation,
      });
      set({
        ...workspaceStateFromLoad(result),
        conversation: withAvailableSelectedModel(result.conversation, modelSettings),
        ...catalogViewState(catalogLibraries),
        modelSettings,
        preferences,
        phase: "ready",
        saveState: "saved",
      });
      markStartup("workspace-ready");
    } catch (failure) {
      const error = wrapStorageError(failure, "本地工作区初始化失败，请重试。");
      set({ phase: "error", lastError: toAppError(error) });
    }
  }

  return {
    async initialize() {
      if (get().phase === "ready") return;
      opening ??= open().finally(() => {
        opening = null;
      });
      await opening;
    },

    updateDocument(text) {
      const state = get();
      const { workspaceTrees, activeDocument, preferences, saveState } = state;
      if (!canChangeWorkspace(state)) return;
      if (workspaceSelectionIsReadOnly(workspaceTrees, activeDocument)) return;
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
      const isTyped = get().saveState !== "saved";
      await Promise.allSettled([
        isTyped && service.lastWords.keep(documents.captureDocument()), // first: there may be no time
        isTyped && documents.flushDocument(),
        conversations.flushConversation(),
      ]);
      if (isTyped) await service.lastWords.forget().catch(() => {}); // the next one replaces it
      await service.refreshDocumentTimes();
    },
  };
}
