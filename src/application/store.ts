import { createStore, type StoreApi } from "zustand/vanilla";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { DEFAULT_MODEL_SETTINGS } from "@/domain/models/settings";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import type { Clipboard } from "@/platform/platform";
import { type ConversationActions, createConversationActions } from "./conversation-actions";
import { createDocumentActions, type DocumentActions } from "./document-actions";
import { createPreferenceActions, type PreferenceActions } from "./preference-actions";
import { createWorkspacePersistenceCoordinator } from "./saving/workspace-persistence";
import type { QuillmereService } from "./service";
import { createStartupActions, type StartupActions } from "./startup-actions";
import type { MarkStartup } from "./startup-diagnostics";
import type { AppState, StoreAccess } from "./state";
import { EMPTY_CATALOG_VIEW_STATE, EMPTY_WORKSPACE_VIEW_STATE } from "./view-state";
import { createWorkspaceActions, type WorkspaceActions } from "./workspace-actions";

export type AppActions = StartupActions &
  DocumentActions &
  WorkspaceActions &
  ConversationActions &
  PreferenceActions;

export type AppStore = StoreApi<AppState & AppActions>;

interface AppStoreOptions {
  readonly service: QuillmereService;
  readonly clipboard: Clipboard;
  readonly markStartup: MarkStartup;
  createId(): string;
  now(): string;
}

/** The one state that every screen reads, with the actions that change it. */
export function createAppStore(options: AppStoreOptions): AppStore {
  const { service, clipboard, markStartup, createId, now } = options;
  return createStore((setState, getState) => {
    const store: StoreAccess = { get: getState, set: setState };
    const persistence = createWorkspacePersistenceCoordinator(store, service);
    const { documents, conversations } = persistence;
    return {
      ...initialState(createId(), now()),
      ...createStartupActions({ store, service, conversations, markStartup }),
      ...createDocumentActions({ store, service, persistence }),
      ...createWorkspaceActions({ store, service, persistence }),
      ...createConversationActions({ store, persistence, clipboard, createId, now }),
      ...createPreferenceActions({ store, storage: service, documents }),
    };
  });
}

function initialState(sessionId: string, now: string): AppState {
  return {
    phase: "booting",
    document: DEFAULT_DOCUMENT,
    saveState: "saved",
    conversation: createEmptyConversation(now, "", sessionId),
    conversationSaveState: "saved",
    conversationSaveError: null,
    ...EMPTY_WORKSPACE_VIEW_STATE,
    ...EMPTY_CATALOG_VIEW_STATE,
    modelSettings: DEFAULT_MODEL_SETTINGS,
    preferences: DEFAULT_USER_PREFERENCES,
    isSwitchingWorkspace: false,
    lastError: null,
    recoveryWarnings: [],
  };
}
