import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  type Conversation,
  type ConversationSession,
  type EarlierSession,
  isRead,
} from "@/domain/conversation/conversation";
import { newestFirst } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import { byId } from "@/domain/core/lists/by-id";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import { applyConversationChange } from "@/domain/sync/conversations/apply-change";
import {
  mobileMessageRecord,
  type ProposalsById,
} from "@/domain/sync/conversations/message-record";
import type {
  ConversationApplyResult,
  ConversationChange,
  ConversationLease,
  ConversationMarker,
  ConversationPort,
  PortMessage,
  PortSession,
} from "@/domain/sync/conversations/ports";
import type { SessionListing } from "@/storage/conversations/file-store";
import type { ReplaceableConversation } from "@/storage/conversations/repository";
import { mapConcurrently } from "@/storage/files/map-concurrently";

export interface ConversationSyncTarget {
  readonly workspaceType: WorkspaceType;
  readonly projectId: string;
}

/** The conversations of works, as the project repository offers them to sync. */
export interface ConversationSyncAccess {
  target(key: string): Promise<ConversationSyncTarget | null>;
  /** All sessions but an empty open one, without reading their messages. */
  list(target: ConversationSyncTarget): Promise<readonly SessionListing[]>;
  /** By the id of a reply: the revisions of its proposals. */
  revisions(target: ConversationSyncTarget): Promise<ReadonlyMap<string, readonly string[]>>;
  readSession(target: ConversationSyncTarget, id: string): Promise<ConversationSession | null>;
  /** The whole conversation, with these sessions read. */
  read(
    target: ConversationSyncTarget,
    sessionIds: ReadonlySet<string>,
  ): Promise<ReplaceableConversation>;
  /** "busy" during a transaction of the work, "changed" when the file no longer holds `raw`. */
  replace(
    target: ConversationSyncTarget,
    raw: string | null,
    conversation: Conversation,
  ): Promise<ConversationApplyResult["status"]>;
  /** Leaves out the proposals that can't be read. */
  proposals(target: ConversationSyncTarget, ids: readonly string[]): Promise<ProposalsById>;
}

export interface ConversationPortOptions {
  readonly key: string;
  readonly access: ConversationSyncAccess;
  hash(text: string): Promise<string>;
  createId(): string;
  now(): string;
  withSyncWrite(work: () => Promise<void>): Promise<void>;
}

/** The sync write gate already keeps other writers away, so every key is granted. */
export const immediateConversationLease: ConversationLease = {
  acquire: async (keys) => ({ released: [...keys], finish: async () => {} }),
};

/** One work's conversation for one sync run. It never writes over a session that has changed. */
export function mobileConversationPort(options: ConversationPortOptions): ConversationPort {
  const { key, access } = options;
  return {
    logicalKey: key,
    archivedStatus: "absent",

    async inventory() {
      const target = await access.target(key);
      return target ? markersOf(options, target, await access.list(target)) : [];
    },

    async read(ids) {
      const target = await access.target(key);
      if (target === null) return [];
      const wanted = new Set(ids);
      const listed = (await access.list(target)).filter(({ id }) => wanted.has(id));
      const markers = await markersOf(options, target, listed);
      const read = await mapConcurrently(markers, (marker) => readSession(access, target, marker));
      return read.filter((session) => session !== null);
    },

    async apply(changes) {
      let results = unapplied(changes, "busy");
      try {
        await options.withSyncWrite(async () => {
          results = await applyChanges(options, changes);
        });
      } catch (failure) {
        if (!isGateRefusal(failure)) throw failure;
      }
      return results;
    },
  };
}

/** Made of the session's version and of the revisions of its proposals, so no message is read. */
async function markersOf(
  { access, hash }: ConversationPortOptions,
  target: ConversationSyncTarget,
  sessions: readonly SessionListing[],
): Promise<readonly ConversationMarker[]> {
  if (sessions.length === 0) return [];
  const revisions = await access.revisions(target);
  return mapConcurrently(sessions, async ({ id, version, messageIds }) => ({
    id,
    marker: await hash(
      stableSyncJson([version, messageIds.flatMap((message) => revisions.get(message) ?? [])]),
    ),
  }));
}

/** Null for one that can't be read: it stays as it was last synced, and the others go on. */
async function readSession(
  access: ConversationSyncAccess,
  target: ConversationSyncTarget,
  { id, marker }: ConversationMarker,
): Promise<PortSession | null> {
  const session = await access.readSession(target, id).catch(() => null);
  if (session === null) return null;
  const { createdAt, messages } = session;
  const ids = messages.flatMap(({ proposalIds }) => proposalIds);
  const proposals = await access.proposals(target, ids);
  const records = messages.map((message) => portMessage(message, proposals));
  return { id, marker, createdAt, deleted: false, messages: records };
}

function portMessage(message: ChatMessage, proposals: ProposalsById): PortMessage {
  const { id, createdAt, remote } = message;
  const record = mobileMessageRecord(message, proposals);
  return { id, createdAt, record, ...(remote && { foreignHash: remote.recordHash }) };
}

/** Writes all changes whose sessions are as expected in one replacement. */
async function applyChanges(
  options: ConversationPortOptions,
  changes: readonly ConversationChange[],
): Promise<readonly ConversationApplyResult[]> {
  const { key, access } = options;
  const target = await access.target(key);
  if (target === null) return unapplied(changes, "changed");
  // Read before the markers: the replacement fails if anything changes after it.
  const before = await access.read(target, new Set(changes.map(({ id }) => id)));
  const listed = await access.list(target);
  const markers = byId(await markersOf(options, target, listed));

  let { conversation } = before;
  const accepted = new Set<string>();
  for (const change of changes) {
    // Compared as loaded: deleting another session moves the time of the active one.
    if ((markers.get(change.id)?.marker ?? null) !== change.expectedMarker) continue;
    conversation = applyConversationChange(conversation, change, options);
    accepted.add(change.id);
  }
  if (accepted.size === 0) return unapplied(changes, "changed");

  const history = newestSessionsFirst(conversation.history, listed);
  const outcome = await access.replace(target, before.raw, { ...conversation, history });
  if (outcome !== "applied") return unapplied(changes, outcome);
  const applied = byId(await markersOf(options, target, await access.list(target)));
  return changes.map(({ id }) =>
    accepted.has(id)
      ? { id, status: "applied", marker: applied.get(id)?.marker ?? "" }
      : { id, status: "changed", marker: null },
  );
}

function newestSessionsFirst(
  history: readonly EarlierSession[],
  listed: readonly SessionListing[],
): readonly EarlierSession[] {
  const listings = byId(listed);
  const timed = (session: EarlierSession) =>
    isRead(session) ? session : (listings.get(session.id) ?? { id: session.id, updatedAt: "" });
  return [...history].sort((a, b) => newestFirst(timed(a), timed(b)));
}

function unapplied(
  changes: readonly ConversationChange[],
  status: "changed" | "busy",
): readonly ConversationApplyResult[] {
  return changes.map(({ id }) => ({ id, status, marker: null }));
}

function isGateRefusal(failure: unknown): boolean {
  return failure instanceof QuillmereError && failure.detail.code === "busy";
}
