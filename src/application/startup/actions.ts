/*
 * Brings the app from booting to ready: it loads the workspace, recovers unsaved work, looks up
 * credentials and fills the store in one step. Web search settings and the agent's state follow
 * once the workspace is usable. A failure on the way is put into the state, so awaiting the start
 * doesn't tell whether it succeeded.
 */
import { NO_OPEN_LIBRARY } from "@/application/libraries/state";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { catalogViewState, workspaceStateFromLoad } from "@/application/workspace/view-state";
import { toAppError, wrapStorageError } from "@/domain/core/app-error";
import { recoveryWarning } from "@/domain/workspace/recovery-warning";
import type { MarkStartup } from "./diagnostics";

export interface StartupActions {
  /** Opens the workspace: concurrent calls share one attempt, and only a failed one is repeated. */
  initialize(): Promise<void>;
}

interface StartupActionsOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "workspace" | "models" | "promptsJournal">;
  readonly conversations: ConversationPersistence;
  readonly markStartup: MarkStartup;
  /** Shows its own failure, which does not fail the start. */
  loadAgentWorkspaceState(): Promise<unknown>;
  /** After a failure, the screens that need the settings load them again. */
  loadWebSearchSettings(): Promise<unknown>;
}

export function createStartupActions({
  store: { get, set },
  service,
  conversations,
  markStartup,
  loadAgentWorkspaceState,
  loadWebSearchSettings,
}: StartupActionsOptions): StartupActions {
  let opening: Promise<void> | null = null;

  async function open(): Promise<void> {
    markStartup("initialize");
    set({ phase: "booting", lastError: null });
    try {
      const opened = await service.workspace.recoverUnsaved(await service.workspace.bootstrap());
      const { workspace, conversation, modelSettings, preferences, catalogLibraries } = opened;
      // Needs the loaded model settings, and is awaited before the state is filled so that its
      // warnings appear together with those of the recovery.
      const credentials = await service.models.loadCredentials(modelSettings);
      const projectId = workspace?.activeDocument.projectId ?? null;
      conversations.acceptLoadedConversation({ projectId, conversation });
      // A single call, so no screen sees the ready phase without its data. In the map of unsent
      // prompts later entries win: with b noted as 还没 and already 还没写完 in the state, the latter
      // stays.
      set({
        ...workspaceStateFromLoad(opened),
        ...NO_OPEN_LIBRARY,
        ...catalogViewState(catalogLibraries),
        recoveryWarnings: [
          ...opened.recoveryWarnings,
          ...credentials.warnings.map(recoveryWarning),
        ],
        modelSettings,
        credentialConfiguredByModelId: credentials.configured,
        preferences,
        unsentPrompts: new Map([...service.promptsJournal.read(), ...get().unsentPrompts]),
        phase: "ready",
        saveState: "saved",
        isOpenDocumentStale: false,
        isOpenDocumentMoving: false,
      });
      markStartup("workspace-ready");
      // Not awaited, so a slow load holds up neither the agent's state nor the end of the start.
      void loadWebSearchSettings();
      await loadAgentWorkspaceState();
      markStartup("agent-ready");
    } catch (failure) {
      const error = wrapStorageError(failure, "本地工作区初始化失败，请重试。");
      set({ phase: "error", lastError: toAppError(error) });
    }
  }

  return {
    async initialize() {
      // The phase turns ready before the agent's state has loaded, so a call in between returns at
      // once and doesn't wait for that state.
      if (get().phase === "ready") return;
      opening ??= open().finally(() => {
        opening = null;
      });
      await opening;
    },
  };
}
