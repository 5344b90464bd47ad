import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { Conversation } from "@/domain/conversation/conversation";
import type { AppError } from "@/domain/core/app-error";
import type { ModelSettings } from "@/domain/models/settings";
import type { UserPreferences } from "@/domain/preferences/preferences";
import type { RecoveryWarning } from "@/domain/workspace/recovery-warning";
import type { UnsentPrompts } from "@/storage/workspace/unsent-prompts-journal";
import type { ShortAnalysisState } from "./analysis/state";
import type { BusyFlags } from "./busy-flags";
import type { CommunityState } from "./community/state";
import type { LibraryState } from "./libraries/state";
import type { ModelState, ModelUsageState } from "./models/state";
import type { BuildFacts, OfficialState } from "./official/state";
import type { AgentCentralState } from "./proposals/state";
import type { RunState } from "./runs/state";
import type { DeviceSyncState } from "./sync/state";
import type { AgentTeamState } from "./teams/state";
import type { WebSearchState } from "./web-search/state";
import type { CatalogViewState, SaveState, WorkspaceViewState } from "./workspace/view-state";

/** Everything that screens show. Records in it are replaced, never changed in place. */
export interface AppState
  extends BusyFlags,
    WorkspaceViewState,
    CatalogViewState,
    LibraryState,
    ModelState,
    ModelUsageState,
    BuildFacts,
    OfficialState,
    WebSearchState,
    DeviceSyncState,
    AgentTeamState,
    CommunityState,
    ShortAnalysisState,
    RunState,
    AgentCentralState {
  /** The text of the open document. */
  readonly document: string;
  readonly saveState: SaveState;
  /** The conversation of the open work. */
  readonly conversation: Conversation;
  readonly isConversationUnreadable: boolean;
  readonly conversationSaveState: SaveState;
  readonly conversationSaveError: AppError | null;
  readonly unsentPrompts: UnsentPrompts;
  /** The files added to them, by the same keys. They last until the app ends. */
  readonly unsentAttachments: ReadonlyMap<string, readonly PromptAttachment[]>;
  readonly modelSettings: ModelSettings;
  readonly preferences: UserPreferences;
  readonly lastError: AppError | null;
  readonly recoveryWarnings: readonly RecoveryWarning[];
}

/** How actions reach the state. */
export interface StoreAccess {
  get(): AppState;
  set(changes: Partial<AppState>): void;
}

export interface ObservableStore extends StoreAccess {
  /** Reports every change; returns the function that unsubscribes. */
  subscribe(listener: (state: AppState) => void): () => void;
}
