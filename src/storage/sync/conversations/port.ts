import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { Conversation, ConversationSession } from "@/domain/conversation/conversation";
import { allConversationMessages, conversationSessions } from "@/domain/conversation/sessions";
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
  ConversationPort,
  PortMessage,
} from "@/domain/sync/conversations/ports";
import type { ReplaceableConversation } from "@/storage/conversations/repository";
import { mapConcurrently } from "@/storage/files/map-concurrently";

export interface ConversationSyncTarget {
  readonly workspaceType: WorkspaceType;
  readonly projectId: string;
}

/** The conversations of works, as the project repository offers them to sync. */
export interface ConversationSyncAccess {
  target(key: string): Promise<ConversationSyncTarget | null>;
  read(target: ConversationSyncTarget): Promise<ReplaceableConversation>;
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

interface LoadedWork extends ReplaceableConversation {
  readonly target: ConversationSyncTarget;
  readonly proposals: ProposalsById;
}

/** The sync write gate already keeps other writers away, so every key is granted. */
export const immediateConversationLease: ConversationLease = {
  acquire: async (keys) => ({ released: [...keys], finish: async () => {} }),
};

/** One work's conversation for one sync run. It never writes over a session that has changed. */
export function mobileConversationPort(options: ConversationPortOptions): ConversationPort {
  /** What the inventory saw, kept until the next write. Null when the work isn't here. */
  let loaded: LoadedWork | null = null;
  return {
    logicalKey: options.key,
    archivedStatus: "absent",

    async inventory() {
      const work = await load(options);
      loaded = work;
      if (work === null) return [];
      return mapConcurrently(conversationSessions(work.conversation), async (session) => ({
        id: session.id,
        marker: await options.hash(markerText(session, work.proposals)),
      }));
    },

    async read(ids) {
      loaded ??= await load(options);
      if (loaded === null) return [];
      const { conversation, proposals } = loaded;
      const sessions = byId(conversationSessions(conversation));
      const found = ids.flatMap((id) => sessions.get(id) ?? []);
      return mapConcurrently(found, async (session) => ({
        id: session.id,
        marker: await options.hash(markerText(session, proposals)),
        createdAt: session.createdAt,
        deleted: false,
        messages: session.messages.map((message) => portMessage(message, proposals)),
      }));
    },

    async apply(changes) {
      let results = unapplied(changes, "busy");
      try {
        await options.withSyncWrite(async () => {
          results = await applyChanges(options, changes);
        });
      } catch (failure) {
        if (!isGateRefusal(failure)) throw failure;
      } finally {
        loaded = null;
      }
      return results;
    },
  };
}

async function load({ key, access }: ConversationPortOptions): Promise<LoadedWork | null> {
  const target = await access.target(key);
  if (target === null) return null;
  const { conversation, raw } = await access.read(target);
  const ids = allConversationMessages(conversation).flatMap(({ proposalIds }) => proposalIds);
  return { target, conversation, raw, proposals: await access.proposals(target, ids) };
}

function markerText({ updatedAt, messages }: ConversationSession, proposals: ProposalsById) {
  return stableSyncJson({
    updatedAt,
    messages: messages.map(({ id, status, content, proposalIds }) => [
      id,
      status,
      content.length,
      proposalIds.map((proposalId) => proposals.get(proposalId)?.revision ?? 0),
    ]),
  });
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
  const work = await load(options);
  if (work === null) return unapplied(changes, "changed");
  const markerIn = async (conversation: Conversation, id: string) => {
    const session = conversationSessions(conversation).find((other) => other.id === id);
    return session ? options.hash(markerText(session, work.proposals)) : null;
  };

  let { conversation } = work;
  const accepted = new Set<string>();
  for (const change of changes) {
    // Compared as loaded: deleting another session moves the time of the active one.
    if ((await markerIn(work.conversation, change.id)) !== change.expectedMarker) continue;
    conversation = applyConversationChange(conversation, change, options);
    accepted.add(change.id);
  }
  if (accepted.size === 0) return unapplied(changes, "changed");

  const outcome = await options.access.replace(work.target, work.raw, conversation);
  return mapConcurrently(changes, async ({ id }) => {
    const status = accepted.has(id) ? outcome : "changed";
    const marker = status === "applied" ? ((await markerIn(conversation, id)) ?? "") : null;
    return { id, status, marker };
  });
}

function unapplied(
  changes: readonly ConversationChange[],
  status: "changed" | "busy",
): readonly ConversationApplyResult[] {
  return changes.map(({ id }) => ({ id, status, marker: null }));
}

function isGateRefusal(failure: unknown): boolean {
  return failure instanceof Error && failure.message.includes("请完成后再同步");
}
