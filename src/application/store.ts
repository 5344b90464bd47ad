import { createStore, type StoreApi } from "zustand/vanilla";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { DEFAULT_MODEL_SETTINGS } from "@/domain/models/settings";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import type { Clipboard } from "@/platform/platform";
import { type AttachmentActions, createAttachmentActions } from "./attachments/actions";
import { INITIAL_BUSY_FLAGS } from "./busy-flags";
import { type ConversationActions, createConversationActions } from "./conversation/actions";
import { createDocumentActions, type DocumentActions } from "./documents/actions";
import { WorkspaceGate } from "./gate";
import { createModelActions, type ModelActions } from "./models/actions";
import {
  createModelUsageActions,
  EMPTY_MODEL_USAGE_STATE,
  type ModelUsageActions,
} from "./models/usage-actions";
import { createPreferenceActions, type PreferenceActions } from "./preferences/actions";
import { EMPTY_AGENT_CENTRAL_STATE } from "./proposals/state";
import { type AgentActions, createAgentActions } from "./runs/agent-actions";
import { EMPTY_RUN_STATE } from "./runs/state";
import { createWorkspacePersistenceCoordinator } from "./saving/workspace-persistence";
import type { QuillmereService } from "./service";
import { createStartupActions, type StartupActions } from "./startup/actions";
import type { MarkStartup } from "./startup/diagnostics";
import type { AppState, ObservableStore } from "./state";
import { createWebSearchActions, type WebSearchActions } from "./web-search/actions";
import { EMPTY_WEB_SEARCH_STATE } from "./web-search/state";
import { createWorkspaceActions, type WorkspaceActions } from "./workspace/actions";
import { createWorkspaceReload } from "./workspace/reload";
import { EMPTY_CATALOG_VIEW_STATE, EMPTY_WORKSPACE_VIEW_STATE } from "./workspace/view-state";

export type AppActions = StartupActions &
  DocumentActions &
  WorkspaceActions &
  ConversationActions &
  AttachmentActions &
  PreferenceActions &
  ModelActions &
  ModelUsageActions &
  AgentActions & { readonly webSearchActions: WebSearchActions };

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
  return createStore((setState, getState, { subscribe }) => {
    const store: ObservableStore = { get: getState, set: setState, subscribe };
    const persistence = createWorkspacePersistenceCoordinator(store, service);
    const { documents, conversations } = persistence;
    const reload = createWorkspaceReload({ store, service, persistence });
    const gate = new WorkspaceGate(store, persistence, reload);
    const { flushRunDeltas, ...agentActions } = createAgentActions({
      store,
      gate,
      conversations,
      service,
      createId,
      now,
    });
    const { loadAgentWorkspaceState } = agentActions;
    const webSearchActions = createWebSearchActions({ store, service });
    return {
      ...initialState(createId(), now()),
      ...createStartupActions({
        store,
        service,
        conversations,
        markStartup,
        loadAgentWorkspaceState,
        loadWebSearchSettings: webSearchActions.load,
      }),
      ...createDocumentActions({ store, persistence, flushRunDeltas }),
      ...createWorkspaceActions({ store, gate, service }),
      ...createConversationActions({ store, gate, conversations, clipboard, createId, now }),
      ...createAttachmentActions(service.attachments),
      ...createPreferenceActions({ store, service, documents }),
      ...createModelActions({ store, gate, service, conversations, createId, now }),
      ...createModelUsageActions({ store, service }),
      ...agentActions,
      webSearchActions,
    };
  });
}

function initialState(sessionId: string, now: string): AppState {
  return {
    ...INITIAL_BUSY_FLAGS,
    document: DEFAULT_DOCUMENT,
    saveState: "saved",
    conversation: createEmptyConversation(now, "", sessionId),
    conversationSaveState: "saved",
    conversationSaveError: null,
    ...EMPTY_WORKSPACE_VIEW_STATE,
    ...EMPTY_CATALOG_VIEW_STATE,
    modelSettings: DEFAULT_MODEL_SETTINGS,
    credentialConfiguredByModelId: {},
    ...EMPTY_MODEL_USAGE_STATE,
    ...EMPTY_WEB_SEARCH_STATE,
    ...EMPTY_RUN_STATE,
    ...EMPTY_AGENT_CENTRAL_STATE,
    preferences: DEFAULT_USER_PREFERENCES,
    lastError: null,
    recoveryWarnings: [],
  };
}
