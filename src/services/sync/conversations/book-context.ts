import type { ConversationSyncLocalSession } from "@/domain/sync/conversations/local-state";
import type { ConversationPort } from "@/domain/sync/conversations/ports";
import type { ConversationSyncBookSummary } from "@/domain/sync/conversations/records";
import type { SyncDirection } from "@/domain/sync/requests";
import type { ConversationRemote } from "./remote";

/** What the sync of one work's conversation starts from. */
export interface BookContext {
  readonly key: string;
  readonly spaceId: string;
  readonly remote: ConversationRemote;
  readonly port: ConversationPort;
  readonly direction: SyncDirection;
  readonly signal: AbortSignal;
  readonly now: string;
  /** What this device last published of the work. */
  readonly own: ConversationSyncBookSummary | null;
  /** The devices that have published since they were last merged. */
  readonly others: readonly {
    readonly deviceName: string;
    readonly summary: ConversationSyncBookSummary;
  }[];
  /** By session id: what was last exchanged. */
  readonly local: ReadonlyMap<string, ConversationSyncLocalSession>;
  /** Whether the conversation may be written now. */
  lease(): Promise<boolean>;
  /** Stores what the local conversation holds now. Without it, a run that breaks off is forgotten. */
  note(sessions: Readonly<Record<string, ConversationSyncLocalSession>>): Promise<void>;
}
