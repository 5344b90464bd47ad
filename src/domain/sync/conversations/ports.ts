import type { ConversationSyncConfirmed, ConversationSyncLocalState } from "./local-state";
import type { ConversationSyncMessage } from "./records";

/** What conversation sync needs of the device. */
export interface ConversationSyncParts {
  readonly store: ConversationSyncStateStore;
  /** A new port for each run. */
  port(key: string): ConversationPort;
  readonly lease: ConversationLease;
  /** Whether the host can take no conversation writes now. */
  busy(): boolean;
}

export interface ConversationSyncStateStore {
  read(): Promise<ConversationSyncLocalState | null>;
  write(state: ConversationSyncLocalState): Promise<void>;
  /**
   * Forgets one session of a work, all of them, or those of all works, when they are lost here. Still
   * noted as live, they would be published as deleted, and every other device would delete them. It also
   * empties `merged`, so that the next run brings them back from the other devices.
   */
  forgetSessions(key?: string, sessionId?: string): Promise<void>;
}

export interface ConversationLease {
  acquire(keys: readonly string[]): Promise<ConversationGrant>;
}

export interface ConversationGrant {
  /** The keys that may be written. */
  readonly released: readonly string[];
  finish(changedKeys: readonly string[]): Promise<void>;
}

/** The conversation of one work. All three operations give the same marker for the same session. */
export interface ConversationPort {
  readonly logicalKey: string;
  /** What becomes here of a session that was deleted elsewhere. */
  readonly archivedStatus: ConversationSyncConfirmed["native"];
  inventory(): Promise<readonly ConversationMarker[]>;
  /** Leaves out the sessions that can't be read, and the ids that name none. */
  read(ids: readonly string[]): Promise<readonly PortSession[]>;
  /** One result for each change, in their order. */
  apply(changes: readonly ConversationChange[]): Promise<readonly ConversationApplyResult[]>;
}

export interface ConversationMarker {
  readonly id: string;
  /** Changes whenever the session does. */
  readonly marker: string;
}

export interface PortSession extends ConversationMarker {
  readonly createdAt: string;
  readonly deleted: boolean;
  readonly messages: readonly PortMessage[];
}

export interface PortMessage {
  readonly id: string;
  readonly createdAt: string;
  /** Null while the message can't be synced. */
  readonly record: ConversationSyncMessage | null;
  /** The hash of another device's record, of which this message is a copy. */
  readonly foreignHash?: string;
}

export interface ConversationChange {
  readonly id: string;
  /** The change is applied only while the session has this marker; null for no session. */
  readonly expectedMarker: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly restore: boolean;
  readonly archive: boolean;
  readonly remove: readonly string[];
  readonly put: readonly ReceivedMessage[];
  readonly order: readonly string[];
}

export interface ReceivedMessage {
  readonly record: ConversationSyncMessage;
  readonly hash: string;
  /** The name of the device that it came from. */
  readonly device: string;
}

export interface ConversationApplyResult {
  readonly id: string;
  readonly status: "applied" | "changed" | "busy";
  /** The new marker of an applied change; empty when the session is gone. */
  readonly marker: string | null;
}
