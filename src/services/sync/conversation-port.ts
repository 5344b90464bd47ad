import type { SyncMetadata } from "@/domain/sync/metadata";
import type { SyncDirection } from "@/domain/sync/requests";
import type { SyncConversationStatus } from "@/domain/sync/status";
import type { SyncEngineOptions, SyncRunState, SyncWork } from "./options";
import type { SyncRemote } from "./remote";

/** What the sync service asks of conversation sync. */
export interface ConversationSync {
  conversationStatus(spaceId: string | null): Promise<SyncConversationStatus>;
  configureConversations(metadata: SyncMetadata, keys: readonly string[]): Promise<void>;
  refreshConversationRemote(remote: SyncRemote, spaceId: string, deviceId: string): Promise<void>;
  syncConversationsAfterWorks(run: FinishedWorksRun): Promise<void>;
  /** After an initialisation, whose works have empty conversations. */
  forgetLocalConversations(spaceId: string | null): Promise<void>;
  /**
   * Before sync writes a work that isn't on this device. It arrives with an empty conversation,
   * which must not be published as the deletion of the sessions that it once had here.
   */
  forgetWorkConversations(spaceId: string | null, key: string): Promise<void>;
}

export interface FinishedWorksRun {
  readonly options: SyncEngineOptions;
  readonly metadata: SyncMetadata;
  readonly direction: SyncDirection;
  readonly works: readonly SyncWork[];
  readonly signal: AbortSignal;
  readonly state: SyncRunState;
}
