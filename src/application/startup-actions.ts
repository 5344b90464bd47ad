/*
 * Opens the workspace and moves the store from booting to ready or to error. The stored data is
 * loaded, unsaved work is recovered into it, and the result fills the state in one step. Failures
 * end up in the state instead of rejecting, so callers have to look at the phase.
 */
import { toAppError, wrapStorageError } from "@/domain/core/app-error";
import type { ConversationPersistence } from "./saving/conversation-persistence";
import type { QuillmereService } from "./service";
import type { MarkStartup } from "./startup-diagnostics";
import type { StoreAccess } from "./state";
import { catalogViewState, workspaceStateFromLoad } from "./view-state";

export interface StartupActions {
  /** Opens the workspace: once for all who ask, and again only after it failed. */
  initialize(): Promise<void>;
}

interface StartupActionsOptions {
  readonly store: StoreAccess;
  readonly service: QuillmereService;
  readonly conversations: ConversationPersistence;
  readonly markStartup: MarkStartup;
}

export function createStartupActions({
  store: { get, set },
  service,
  conversations,
  markStartup,
}: StartupActionsOptions): StartupActions {
  let opening: Promise<void> | null = null;

  async function open(): Promise<void> {
    markStartup("initialize");
    set({ phase: "booting", lastError: null });
    try {
      const opened = await service.recoverUnsaved(await service.bootstrap());
      const { workspace, conversation, modelSettings, preferences, catalogLibraries } = opened;
      const projectId = workspace?.activeDocument.projectId ?? null;
      // The persistence learns what was loaded before the state shows it, so that it can tell the
      // stored conversation from a later change.
      conversations.acceptLoadedConversation({ projectId, conversation });
      set({
        ...workspaceStateFromLoad(opened),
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
      // Callers who arrive during an attempt await the same promise. Clearing it afterwards lets a
      // call after a failure start anew, while the ready phase stops one after a success.
      opening ??= open().finally(() => {
        opening = null;
      });
      await opening;
    },
  };
}
