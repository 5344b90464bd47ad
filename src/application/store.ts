import { createStore, type StoreApi } from "zustand/vanilla";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { DEFAULT_MODEL_SETTINGS } from "@/domain/models/settings";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import type { Clipboard } from "@/platform/platform";
import { createShortAnalysisActions, type ShortAnalysisActions } from "./analysis/actions";
import { EMPTY_SHORT_ANALYSIS_STATE } from "./analysis/state";
import { type AttachmentActions, createAttachmentActions } from "./attachments/actions";
import { INITIAL_BUSY_FLAGS } from "./busy-flags";
import { createFeedbackActions, type FeedbackActions } from "./community/feedback-actions";
import { createMarketplaceActions, type MarketplaceActions } from "./community/marketplace-actions";
import { type AgentTeamPlazaActions, createAgentTeamPlazaActions } from "./community/plaza-actions";
import { EMPTY_COMMUNITY_STATE } from "./community/state";
import { type ConversationActions, createConversationActions } from "./conversation/actions";
import { createDocumentActions, type DocumentActions } from "./documents/actions";
import { WorkspaceGate } from "./gate";
import {
  createDelegatedLibraryActions,
  type DelegatedLibraryActions,
} from "./libraries/delegated-actions";
import { createLibraryActions, createLibraryContext, type LibraryActions } from "./libraries/slice";
import { EMPTY_LIBRARY_STATE } from "./libraries/state";
import { createLibrarySyncHooks } from "./libraries/sync-hooks";
import { createModelActions, type ModelActions } from "./models/actions";
import {
  createModelUsageActions,
  EMPTY_MODEL_USAGE_STATE,
  type ModelUsageActions,
} from "./models/usage-actions";
import { type AppAlertActions, createAppAlertActions } from "./official/alert-actions";
import {
  createManagedModelActions,
  type ManagedModelActions,
} from "./official/managed-model-actions";
import { type BuildFacts, EMPTY_OFFICIAL_STATE } from "./official/state";
import { createPreferenceActions, type PreferenceActions } from "./preferences/actions";
import { EMPTY_AGENT_CENTRAL_STATE } from "./proposals/state";
import {
  createWaitingChangesActions,
  type WaitingChangesActions,
} from "./proposals/waiting-changes";
import { createRecordActions, type RecordActions } from "./records/actions";
import { type AgentActions, createAgentActions } from "./runs/actions";
import { EMPTY_RUN_STATE } from "./runs/state";
import { createWorkspacePersistenceCoordinator } from "./saving/workspace-persistence";
import type { QuillmereService } from "./service";
import { createStartupActions, type StartupActions } from "./startup/actions";
import type { MarkStartup } from "./startup/diagnostics";
import type { AppState, ObservableStore } from "./state";
import { createDeviceSyncActions, type DeviceSyncActions } from "./sync/actions";
import { EMPTY_DEVICE_SYNC_STATE } from "./sync/state";
import { SyncWriteGate } from "./sync/write-gate";
import { type AgentTeamActions, createAgentTeamActions } from "./teams/actions";
import { type AgentTeamSelection, createAgentTeamSelection } from "./teams/selection";
import { EMPTY_AGENT_TEAM_STATE } from "./teams/state";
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
  LibraryActions &
  DelegatedLibraryActions &
  ModelActions &
  ModelUsageActions &
  ManagedModelActions &
  AppAlertActions &
  DeviceSyncActions &
  RecordActions &
  AgentTeamActions &
  AgentTeamSelection &
  WaitingChangesActions &
  AgentActions & {
    readonly webSearchActions: WebSearchActions;
    readonly marketplaceActions: MarketplaceActions;
    readonly agentTeamPlazaActions: AgentTeamPlazaActions;
    readonly feedbackActions: FeedbackActions;
    readonly shortAnalysisActions: ShortAnalysisActions;
  };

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
    const libraries = createLibraryContext({ store, gate, service, createId, now });
    const delegatedActions = createDelegatedLibraryActions(libraries);
    const { flushRunDeltas, execution, ...agentActions } = createAgentActions({
      store,
      gate,
      conversations,
      delegated: {
        load: delegatedActions.loadDelegatedLibraryProposals,
        refreshCatalog: libraries.reload.refreshCatalog,
      },
      service,
      createId,
      now,
    });
    const { flushLibraryBeforeLeaving, ...libraryActions } = createLibraryActions(
      libraries,
      execution,
    );
    const { closeLibrary } = libraryActions;
    const { loadAgentWorkspaceState } = agentActions;
    const syncGateOptions = { store, gate, service, libraries: createLibrarySyncHooks(libraries) };
    const webSearchActions = createWebSearchActions({ store, service });
    const shortAnalysisActions = createShortAnalysisActions({
      store,
      gate,
      service,
      execution,
      createCatalogEntry: libraryActions.createCatalogEntry,
      createId,
      now,
    });
    return {
      ...initialState(createId(), now(), service.build),
      ...createStartupActions({
        store,
        service,
        conversations,
        markStartup,
        loadAgentWorkspaceState,
        loadWebSearchSettings: webSearchActions.load,
      }),
      ...createDocumentActions({
        store,
        gate,
        service,
        persistence,
        flushRunDeltas,
        flushLibraryBeforeLeaving,
        loadAgentWorkspaceState,
      }),
      ...createWorkspaceActions({ store, gate, service, closeLibrary, flushLibraryBeforeLeaving }),
      ...createConversationActions({
        store,
        gate,
        service,
        conversations,
        clipboard,
        createId,
        now,
      }),
      ...createAttachmentActions(store, service.attachments),
      ...createPreferenceActions({
        store,
        service,
        documents: [documents, libraries.persistence.documents],
      }),
      ...createModelActions({ store, gate, service, conversations, createId, now }),
      ...createModelUsageActions({ store, service }),
      ...createManagedModelActions({ store, gate, service, conversations, now }),
      ...createRecordActions(service),
      ...createAppAlertActions({ store, service }),
      ...createAgentTeamActions({ store, gate, service, createId }),
      ...createAgentTeamSelection({ store, gate, conversations, now }),
      ...createWaitingChangesActions(store, service),
      ...createDeviceSyncActions(syncGateOptions),
      ...agentActions,
      ...libraryActions,
      ...delegatedActions,
      webSearchActions,
      marketplaceActions: createMarketplaceActions({
        store,
        service,
        writeGate: new SyncWriteGate(syncGateOptions),
        refreshLibraries: () => libraries.persistence.flush().then(libraries.reload.refreshCatalog),
        now,
      }),
      agentTeamPlazaActions: createAgentTeamPlazaActions({ store, gate, service }),
      feedbackActions: createFeedbackActions({ store, service }),
      shortAnalysisActions,
      stopRun() {
        agentActions.stopRun();
        shortAnalysisActions.stop();
      },
    };
  });
}

function initialState(sessionId: string, now: string, build: BuildFacts): AppState {
  return {
    ...INITIAL_BUSY_FLAGS,
    document: DEFAULT_DOCUMENT,
    saveState: "saved",
    conversation: createEmptyConversation(now, "", sessionId),
    isConversationUnreadable: false,
    conversationSaveState: "saved",
    conversationSaveError: null,
    unsentPrompts: new Map(),
    unsentAttachments: new Map(),
    ...EMPTY_WORKSPACE_VIEW_STATE,
    ...EMPTY_CATALOG_VIEW_STATE,
    modelSettings: DEFAULT_MODEL_SETTINGS,
    credentialConfiguredByModelId: {},
    ...EMPTY_MODEL_USAGE_STATE,
    ...build,
    ...EMPTY_OFFICIAL_STATE,
    ...EMPTY_WEB_SEARCH_STATE,
    ...EMPTY_DEVICE_SYNC_STATE,
    ...EMPTY_AGENT_TEAM_STATE,
    ...EMPTY_LIBRARY_STATE,
    ...EMPTY_COMMUNITY_STATE,
    ...EMPTY_SHORT_ANALYSIS_STATE,
    ...EMPTY_RUN_STATE,
    ...EMPTY_AGENT_CENTRAL_STATE,
    preferences: DEFAULT_USER_PREFERENCES,
    lastError: null,
    recoveryWarnings: [],
  };
}
