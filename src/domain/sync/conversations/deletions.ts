import { timeAfter } from "./order";
import type { ConversationSyncSession } from "./records";

/**
 * Prepares several devices' manifests of one session for their merge, so that a deletion takes only
 * the messages that its device had. A session that has others goes on, without those that only the
 * deleting device still lists.
 *
 * Unrelated sessions can share an id: older versions named the first one of a downloaded work by the
 * work's time.
 */
export function limitConversationDeletions(
  manifests: readonly ConversationSyncSession[],
): readonly ConversationSyncSession[] {
  const deleted = manifests.filter(({ state }) => state.deleted);
  const live = manifests.filter(({ state }) => !state.deleted);
  const held = idsOf(live.flatMap(({ messages }) => messages));
  const known = idsOf([
    ...deleted.flatMap(({ messages }) => messages),
    ...manifests.flatMap(({ removed }) => removed),
  ]);
  if ([...held].every((id) => known.has(id))) return manifests;
  return manifests.map((manifest) => {
    const { state, messages, removed } = manifest;
    if (!state.deleted) return manifest;
    const gone = messages.filter(({ id }) => !held.has(id));
    return {
      ...manifest,
      state: { deleted: false, at: timeAfter(state.at) },
      messages: messages.filter(({ id }) => held.has(id)),
      removed: [...removed, ...gone.map(({ id }) => ({ id, at: state.at }))],
    };
  });
}

function idsOf(records: readonly { readonly id: string }[]): ReadonlySet<string> {
  return new Set(records.map(({ id }) => id));
}
