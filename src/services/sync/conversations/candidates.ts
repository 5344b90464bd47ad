import {
  type ConversationSyncBookSummary,
  type ConversationSyncRef,
  type ConversationSyncSession,
  type ConversationSyncSessionSummary,
  conversationSyncBookSchema,
  conversationSyncSessionSchema,
} from "@/domain/sync/conversations/records";
import { checkCancelled } from "@/domain/sync/errors";
import { DamagedSyncContentError } from "@/services/sync/contents";
import type { BookContext } from "./book-context";

/** A session that has changed here or on another device. */
export interface Candidate {
  readonly id: string;
  /** This device's manifest, as its state has it. */
  readonly prev: StoredManifest | null;
  readonly incoming: readonly StoredManifest[];
}

export interface StoredManifest extends ManifestSource {
  readonly manifest: ConversationSyncSession;
}

interface ManifestSource {
  readonly ref: ConversationSyncRef;
  /** Absent for this device. */
  readonly deviceName?: string;
}

export type BookIndex = ReadonlyMap<string, ConversationSyncSessionSummary>;

/** By session id: the other devices' manifests that differ from this device's. */
type ChangedSessions = ReadonlyMap<string, readonly ManifestSource[]>;

/** `markers` are those of the sessions that the local conversation has now. */
export async function findChangedSessions(
  context: BookContext,
  markers: ReadonlyMap<string, string>,
): Promise<ChangedSessions> {
  const { local, own, others } = context;
  const changed = new Map<string, readonly ManifestSource[]>();
  for (const [id, marker] of markers) if (local.get(id)?.marker !== marker) changed.set(id, []);
  for (const [id, { confirmed }] of local) {
    const isGone = !markers.has(id) && confirmed.native !== "absent";
    // A work that was switched off has left this device's commit, and must enter it whole again.
    if (isGone || own === null) changed.set(id, []);
  }
  for (const { deviceName, summary } of others) {
    if (summary.ref.hash === own?.ref.hash && holdsSessionsOf(own, local)) continue;
    for (const [id, { ref }] of await readBookIndex(context, summary)) {
      if (ref.hash === local.get(id)?.ref?.hash) continue;
      changed.set(id, [...(changed.get(id) ?? []), { ref, deviceName }]);
    }
  }
  return changed;
}

/** False while the sessions of a restored work have not all come back. */
function holdsSessionsOf(own: ConversationSyncBookSummary, local: BookContext["local"]): boolean {
  const live = [...local.values()].filter(({ confirmed }) => confirmed.native === "live");
  return local.size > 0 && live.length >= own.sessions;
}

export async function readBookIndex(
  { remote, spaceId }: BookContext,
  { ref }: ConversationSyncBookSummary,
): Promise<BookIndex> {
  const { sessions } = await remote.read(spaceId, ref, conversationSyncBookSchema);
  return new Map(Object.entries(sessions));
}

export async function readCandidates(
  { remote, spaceId, local, signal }: BookContext,
  changed: ChangedSessions,
  ownIndex: BookIndex,
): Promise<readonly Candidate[]> {
  const read = async (id: string, source: ManifestSource): Promise<StoredManifest> => {
    const manifest = await remote.read(spaceId, source.ref, conversationSyncSessionSchema);
    if (manifest.id !== id) throw new Error("对话身份不一致。");
    return { ...source, manifest };
  };
  /** What this device has published of the session can be made again from the session itself. */
  const nullIfLost = (failure: unknown) => {
    if (remote.hasLosses && failure instanceof DamagedSyncContentError) return null;
    throw failure;
  };
  const candidates: Candidate[] = [];
  for (const [id, sources] of changed) {
    checkCancelled(signal);
    const [noted, published] = [local.get(id)?.ref, ownIndex.get(id)?.ref];
    const prev = noted ? await read(id, { ref: noted }).catch(nullIfLost) : null;
    // A run can end between publishing and storing its state. Without what it published, the
    // messages it received would pass for this device's own and replace their originals.
    const unnoted = published && published.hash !== noted?.hash ? [{ ref: published }] : [];
    const incoming: StoredManifest[] = [];
    for (const source of [...unnoted, ...sources]) incoming.push(await read(id, source));
    candidates.push({ id, prev, incoming });
  }
  return candidates;
}

export function manifestsOf({ prev, incoming }: Candidate): readonly StoredManifest[] {
  return prev ? [prev, ...incoming] : incoming;
}
