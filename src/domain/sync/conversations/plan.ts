/*
 * Works out, without writing anything, what would bring a local session in line with a merged
 * manifest. A deleted manifest leads at most to archiving, and a missing local session is created
 * with all merged messages. Otherwise messages are matched by id and compared by hash.
 */
import { byId } from "@/domain/core/lists/by-id";
import { sameEntries } from "@/domain/core/lists/in-order";
import type { ConversationSyncEntry, ConversationSyncSession } from "./records";

export interface NativeShape {
  readonly deleted: boolean;
  readonly messages: readonly { readonly id: string; readonly hash: string }[];
  readonly pending: readonly string[];
}

export interface ConversationPlan {
  readonly unchanged: boolean;
  readonly create: boolean;
  readonly restore: boolean;
  readonly archive: boolean;
  readonly put: readonly ConversationSyncEntry[];
  readonly remove: readonly string[];
  /** All message ids of the merged session. */
  readonly order: readonly string[];
}

const NOTHING: ConversationPlan = {
  unchanged: true,
  create: false,
  restore: false,
  archive: false,
  put: [],
  remove: [],
  order: [],
};

/** What brings the local session in line with a merged manifest. Pending messages are left alone. */
export function planConversationSession(
  merged: ConversationSyncSession,
  native: NativeShape | null,
): ConversationPlan {
  if (merged.state.deleted) {
    return native && !native.deleted ? { ...NOTHING, unchanged: false, archive: true } : NOTHING;
  }
  const order = merged.messages.map(({ id }) => id);
  if (native === null) {
    return { ...NOTHING, unchanged: false, create: true, put: merged.messages, order };
  }
  const [removed, held] = [byId(merged.removed), byId(native.messages)];
  const pending = new Set(native.pending);
  const ids = native.messages.map(({ id }) => id);
  const remove = ids.filter((id) => removed.has(id));
  // A message missing here has no hash, so it is put as well. With a and b merged and only a held
  // under an equal hash, `put` is just b.
  const put = merged.messages.filter(
    ({ id, record }) => !pending.has(id) && held.get(id)?.hash !== record.hash,
  );
  // A local message that the manifest names neither as present nor as removed makes the lists
  // differ, so the plan isn't unchanged even with nothing to put or remove.
  const isInOrder = sameEntries(
    ids.filter((id) => !removed.has(id)),
    order.filter((id) => !pending.has(id)),
  );
  const unchanged = !native.deleted && remove.length === 0 && put.length === 0 && isInOrder;
  return { ...NOTHING, unchanged, restore: native.deleted, put, remove, order };
}
