/*
 * Combines the manifests that several devices hold of one session into one. Each field has its own
 * rule for a winner, and ties are settled by content instead of position, so that devices reading
 * the manifests in different orders arrive at the same result. The removals are collected first,
 * because they decide which entries may enter at all.
 */
import { compareTime, compareUnits, orderConversationEntries } from "./order";
import type {
  ConversationSyncEntry,
  ConversationSyncRemoval,
  ConversationSyncSession,
  ConversationSyncState,
} from "./records";

/** Merges several devices' manifests of one session: all their messages but the removed ones. */
export function mergeConversationSessions(
  manifests: readonly ConversationSyncSession[],
): ConversationSyncSession {
  const [first] = manifests;
  if (first === undefined) throw new Error("没有可合并的对话。");
  if (manifests.some(({ id }) => id !== first.id)) throw new Error("对话身份不一致。");

  let { state, createdAt } = first;
  const removals = new Map<string, ConversationSyncRemoval>();
  for (const manifest of manifests) {
    state = pickConversationState(state, manifest.state);
    if (compareTime(manifest.createdAt, createdAt) < 0) createdAt = manifest.createdAt;
    for (const removal of manifest.removed) {
      // Of several removals of one message the latest is kept, so the result doesn't depend on
      // which manifest came first.
      const kept = removals.get(removal.id);
      if (!kept || compareTime(removal.at, kept.at) > 0) removals.set(removal.id, removal);
    }
  }
  const entries = new Map<string, ConversationSyncEntry>();
  for (const entry of manifests.flatMap(({ messages }) => messages)) {
    // A removal is final: it beats an entry of any date, so a removed message can't come back
    // through a device that still lists it.
    if (removals.has(entry.id)) continue;
    entries.set(entry.id, newerEntry(entries.get(entry.id) ?? entry, entry));
  }
  return sessionManifest({ id: first.id, createdAt, state }, entries, removals);
}

/** The later state wins, and a deletion wins a tie. */
function pickConversationState(
  a: ConversationSyncState,
  b: ConversationSyncState,
): ConversationSyncState {
  const order = compareTime(a.at, b.at);
  if (order !== 0) return order > 0 ? a : b;
  return a.deleted || !b.deleted ? a : b;
}

/** The later entry wins, and the greater hash wins a tie. */
function newerEntry(a: ConversationSyncEntry, b: ConversationSyncEntry): ConversationSyncEntry {
  // The hash is compared only when the times are equal and the first comparison gives 0.
  return (compareTime(a.at, b.at) || compareUnits(a.record.hash, b.record.hash)) >= 0 ? a : b;
}

export function sessionManifest(
  head: Pick<ConversationSyncSession, "id" | "createdAt" | "state">,
  entries: ReadonlyMap<string, ConversationSyncEntry>,
  removals: ReadonlyMap<string, ConversationSyncRemoval>,
): ConversationSyncSession {
  // Both lists are sorted here, since the order of the maps depends on how they were filled.
  return {
    schemaVersion: 1,
    kind: "quillmere.conversation-session",
    ...head,
    messages: orderConversationEntries([...entries.values()]),
    removed: [...removals.values()].sort((a, b) => compareUnits(a.id, b.id)),
  };
}

/** The time of the session's newest message. */
export function latestTime({ createdAt, messages }: ConversationSyncSession): string {
  // A session without messages yields its own creation time.
  return messages.reduce((latest, entry) => laterTime(latest, entry.createdAt), createdAt);
}

/**
 * A tie keeps the held time, and so does a time that can't be parsed, because comparisons with NaN
 * are false.
 */
export function laterTime(held: string, other: string): string {
  return Date.parse(other) > Date.parse(held) ? other : held;
}
