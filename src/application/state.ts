import type { Conversation } from "@/domain/conversation/conversation";
import type { AppError } from "@/domain/core/app-error";
import type { ModelSettings } from "@/domain/models/settings";
import type { UserPreferences } from "@/domain/preferences/preferences";
import type { CatalogViewState, SaveState, WorkspaceViewState } from "./view-state";

/** Everything that screens show. Records in it are replaced, never changed in place. */
export interface AppState extends WorkspaceViewState, CatalogViewState {
  readonly phase: "booting" | "ready" | "error";
  /** The text of the open document. */
  readonly document: string;
  readonly saveState: SaveState;
  /** The conversation of the open work. */
  readonly conversation: Conversation;
  readonly conversationSaveState: SaveState;
  readonly conversationSaveError: AppError | null;
  readonly modelSettings: ModelSettings;
  readonly preferences: UserPreferences;
  /** While works, conversations or models are switched or changed, nothing else may begin. */
  readonly isSwitchingWorkspace: boolean;
  readonly lastError: AppError | null;
  readonly recoveryWarnings: readonly string[];
}

/** How actions reach the state. */
export interface StoreAccess {
  get(): AppState;
  set(changes: Partial<AppState>): void;
}

export function canChangeWorkspace({ phase, isSwitchingWorkspace }: AppState): boolean {
  return phase === "ready" && !isSwitchingWorkspace;
}
