import { byId } from "@/domain/core/lists/by-id";
import type { ConversationSyncConfirmed } from "./local-state";
import { sessionManifest } from "./merge";
import { timeAfter } from "./order";
import type {
  ConversationSyncRef,
  ConversationSyncSession,
  ConversationSyncState,
} from "./records";

/** A session as the local conversation has it, with its messages uploaded. */
export interface NativeSession {
  readonly id: string;
  readonly createdAt: string;
  readonly deleted: boolean;
  readonly messages: readonly NativeMessage[];
  /** The messages that have no record yet. */
  readonly pending: readonly string[];
}

export interface NativeMessage {
  readonly id: string;
  readonly createdAt: string;
  readonly ref: ConversationSyncRef;
  readonly bytes: number;
  /** A copy of another device's record, which never replaces the original. */
  readonly foreign: boolean;
}

export interface Derivation {
  /** The manifest that this device last published. */
  readonly prev: ConversationSyncSession | null;
  readonly confirmed: ConversationSyncConfirmed | null;
  readonly native: NativeSession | null;
  readonly now: string;
}

/** This device's new manifest of a session: the last one, with what has changed here since. */
export function deriveConversationSession(derivation: Derivation): ConversationSyncSession | null {
  const { prev, confirmed, native, now } = derivation;
  if (native === null) {
    const wasHere = confirmed !== null && confirmed.native !== "absent";
    if (prev === null || !wasHere || prev.state.deleted) return prev;
    return { ...prev, state: { deleted: true, at: timeAfter(prev.state.at, now) } };
  }

  const entries = new Map(byId(prev?.messages ?? []));
  const removals = new Map(byId(prev?.removed ?? []));
  if (confirmed?.native === "live" && !native.deleted) {
    const present = new Set([...native.messages.map(({ id }) => id), ...native.pending]);
    for (const id of confirmed.ids) {
      if (present.has(id) || removals.has(id)) continue;
      entries.delete(id);
      removals.set(id, { id, at: now });
    }
  }
  native.messages.forEach(({ id, createdAt, ref, bytes, foreign }, position) => {
    const existing = entries.get(id);
    if (removals.has(id) || (existing && (foreign || existing.record.hash === ref.hash))) return;
    const parent = existing ? existing.parent : (native.messages[position - 1]?.id ?? null);
    // A copy has no entry when the run that received it broke off. Dated now, it would win over
    // whatever its author has changed since.
    entries.set(id, { id, parent, createdAt, record: ref, bytes, at: foreign ? createdAt : now });
  });
  const createdAt = prev?.createdAt ?? native.createdAt;
  const state = derivedState(derivation, native);
  return sessionManifest({ id: native.id, createdAt, state }, entries, removals);
}

export function confirmedFrom(native: NativeSession | null): ConversationSyncConfirmed {
  if (native === null) return { native: "absent", ids: [] };
  return { native: statusOf(native), ids: native.messages.map(({ id }) => id) };
}

function derivedState(
  { prev, confirmed, now }: Derivation,
  native: NativeSession,
): ConversationSyncState {
  const { deleted } = native;
  if (prev === null) return { deleted, at: deleted ? now : native.createdAt };
  const isUnchanged = confirmed?.native === statusOf(native) || prev.state.deleted === deleted;
  return isUnchanged ? prev.state : { deleted, at: timeAfter(prev.state.at, now) };
}

function statusOf({ deleted }: NativeSession): "archived" | "live" {
  return deleted ? "archived" : "live";
}
