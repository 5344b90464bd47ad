/*
 * Brings one work's conversation into agreement with what other devices have published. Sessions
 * whose marker or stored reference differs are read from both sides; this device's manifest is
 * derived for each and, unless the run only uploads, merged with the incoming ones and written to
 * the local conversation. Uploads go from the inside out: message records, then the session
 * manifests that refer to them, then the book index that refers to the manifests. A run that
 * breaks off therefore leaves no index pointing at texts still to be uploaded.
 */
import { byId } from "@/domain/core/lists/by-id";
import { parse } from "@/domain/core/schema";
import { stableSyncJson, syncEqual } from "@/domain/sync/canonical-json";
import { limitConversationDeletions } from "@/domain/sync/conversations/deletions";
import {
  confirmedFrom,
  deriveConversationSession,
  type NativeSession,
} from "@/domain/sync/conversations/derive";
import type { ConversationSyncLocalSession } from "@/domain/sync/conversations/local-state";
import { mergeConversationSessions } from "@/domain/sync/conversations/merge";
import { type NativeShape, planConversationSession } from "@/domain/sync/conversations/plan";
import {
  type ConversationSyncBookSummary,
  type ConversationSyncRef,
  type ConversationSyncSession,
  conversationSyncBookSchema,
  conversationSyncSessionSchema,
} from "@/domain/sync/conversations/records";
import type { ConversationSyncIssue } from "@/domain/sync/status";
import { applyConversationPlans, type PlannedSession, type SettledSession } from "./apply-plans";
import type { BookContext } from "./book-context";
import {
  type BookIndex,
  type Candidate,
  findChangedSessions,
  manifestsOf,
  readBookIndex,
  readCandidates,
} from "./candidates";
import { MessageRecords } from "./message-records";

export interface BookResult {
  /** What to publish of the work. */
  readonly summary: ConversationSyncBookSummary | null;
  /**
   * The whole state of the work, not just what changed: it starts as a copy of `local`, in which
   * the settled sessions are replaced.
   */
  readonly sessions: Readonly<Record<string, ConversationSyncLocalSession>>;
  /** Both count sessions. */
  readonly uploaded: number;
  /**
   * Sessions written into the local conversation. One that already agreed with the merge isn't
   * counted.
   */
  readonly downloaded: number;
  readonly issue: ConversationSyncIssue["code"] | null;
}

/** Syncs one work's conversation. Only the sessions that have changed somewhere are read. */
export async function syncConversationBook(context: BookContext): Promise<BookResult> {
  const { port, own, local } = context;
  // Taken before the sessions are read, and later handed on as the expected markers of the writes.
  const markers = new Map((await port.inventory()).map(({ id, marker }) => [id, marker]));
  const found = await findChangedSessions(context, markers);
  const portSessions = await port.read([...found.keys()].filter((id) => markers.has(id)));
  const read = byId(portSessions);
  // Without its messages, a session that is here would pass for deleted. It waits for the next sync.
  const changed = new Map([...found].filter(([id]) => read.has(id) || !markers.has(id)));
  // If three sessions were found and one that is here couldn't be read, the other two still sync
  // and the result carries this issue.
  const unread = changed.size < found.size ? "conversationsFailed" : null;
  // Nothing to publish, so the summary stays the one already published, or null if there is none.
  if (changed.size === 0) {
    const sessions = Object.fromEntries(local);
    return { summary: own, sessions, uploaded: 0, downloaded: 0, issue: unread };
  }

  // The new index is built on this one, which keeps the entries of sessions that haven't changed.
  const index: BookIndex = own ? await readBookIndex(context, own) : new Map();
  const candidates = await readCandidates(context, changed, index);
  const records = new MessageRecords(context, candidates);
  // Must precede `reconcile`: manifests are derived from sessions that describe their messages by
  // uploaded reference.
  const natives = byId(await records.upload(portSessions));

  const { settled, planned, uploaded } = reconcile(context, candidates, natives, markers);
  const { applied, issue } = await applyConversationPlans(context, planned, records);
  // Replaces the derived manifest with the merged one. A session whose plan wasn't applied keeps
  // what `reconcile` settled for it.
  for (const session of applied) settled.set(session.manifest.id, session);
  // A merge often ends in a manifest that some device has stored already; its text then isn't
  // uploaded again.
  const stored = candidates.flatMap(manifestsOf).map(({ ref }) => ref);
  const published = await uploadManifests(context, [...settled.values()], index, stored);
  return {
    summary: await uploadBookIndex(context, published.index),
    sessions: Object.fromEntries(published.local),
    uploaded,
    downloaded: applied.length,
    issue: issue ?? unread,
  };
}

/**
 * Derives this device's manifests and merges them with the others'. A merged manifest is published
 * only once the local conversation agrees with it; until then the derived one stands.
 */
function reconcile(
  { local, now, direction }: BookContext,
  candidates: readonly Candidate[],
  natives: ReadonlyMap<string, NativeSession>,
  markers: ReadonlyMap<string, string>,
) {
  const settled = new Map<string, SettledSession>();
  const planned: PlannedSession[] = [];
  let uploaded = 0;
  for (const { id, ...stored } of candidates) {
    const native = natives.get(id) ?? null;
    const prev = stored.prev?.manifest ?? null;
    const incoming = stored.incoming.map(({ manifest }) => manifest);
    const confirmed = local.get(id)?.confirmed ?? null;
    const derived = deriveConversationSession({ prev, confirmed, native, now });
    // Never published, not known elsewhere and without messages: an empty session leaves no
    // manifest.
    if (prev === null && incoming.length === 0 && !derived?.messages.length) continue;

    // A session that is gone from here has no marker and is noted with an empty one.
    const held = { marker: markers.get(id) ?? "", confirmed: confirmedFrom(native) };
    // Settled even when equal to `prev`, so that the new marker is noted and the next run doesn't
    // find the session changed again.
    if (derived) settled.set(id, { manifest: derived, ...held });
    if (derived && !syncEqual(derived, prev)) uploaded += 1;
    // The incoming manifests stay unmerged, and the derived one is what gets published.
    if (direction === "upload") continue;

    const manifests = limitConversationDeletions(derived ? [derived, ...incoming] : incoming);
    const merged = mergeConversationSessions(manifests);
    const plan = planConversationSession(merged, native && shapeOf(native));
    // The local conversation needs no write, so the merged manifest can replace the derived one at
    // once.
    if (plan.unchanged) settled.set(id, { manifest: merged, ...held });
    else {
      // If the merge is deleted, `prev` live and one incoming manifest deleted, the reference is
      // that of the incoming one.
      const ref = storedLike(merged, stored);
      planned.push({ merged, plan, native, expectedMarker: markers.get(id) ?? null, ref });
    }
  }
  return { settled, planned, uploaded };
}

/** A stored manifest with the same state, or the next run would take the session for (un)deleted. */
function storedLike({ state }: ConversationSyncSession, { prev, incoming }: Omit<Candidate, "id">) {
  // This device's own manifest comes first and wins when several have the same state.
  const manifests = [...(prev ? [prev] : []), ...incoming];
  return manifests.find((one) => one.manifest.state.deleted === state.deleted)?.ref ?? null;
}

function shapeOf({ deleted, messages, pending }: NativeSession): NativeShape {
  return { deleted, pending, messages: messages.map(({ id, ref }) => ({ id, hash: ref.hash })) };
}

/** Returns the book index and the local sessions with the new manifests in them. */
async function uploadManifests(
  context: BookContext,
  sessions: readonly SettledSession[],
  previous: BookIndex,
  stored: readonly ConversationSyncRef[],
) {
  // The canonical text makes equal manifests hash alike, which the comparison of references relies
  // on. An invalid manifest throws here, before any manifest is uploaded.
  const written = sessions.map((session) => ({
    ...session,
    text: stableSyncJson(parse(conversationSyncSessionSchema, session.manifest)),
  }));
  const texts = written.map(({ text }) => text);
  const referenceOf = await upload(context, texts, stored);
  // Copies, since both sources are read-only to this run. Sessions that weren't settled keep their
  // former entries.
  const [index, local] = [new Map(previous), new Map(context.local)];
  for (const { manifest, marker, confirmed, text } of written) {
    const { id, messages, state } = manifest;
    const ref = await referenceOf(text);
    const bytes = totalBytes(messages);
    index.set(id, { ref, messages: messages.length, bytes, deleted: state.deleted });
    local.set(id, { ref, marker, confirmed });
  }
  return { index, local };
}

async function uploadBookIndex(
  context: BookContext,
  index: BookIndex,
): Promise<ConversationSyncBookSummary> {
  const { key, own, others } = context;
  const book = parse(conversationSyncBookSchema, {
    schemaVersion: 1,
    kind: "quillmere.conversation-book",
    key,
    sessions: Object.fromEntries(index),
  });
  const text = stableSyncJson(book);
  // An index equal to another device's takes over its reference. The next run can then see by the
  // hash alone that both hold the same.
  const stored = [...others.map(({ summary }) => summary.ref), ...(own ? [own.ref] : [])];
  const referenceOf = await upload(context, [text], stored);
  // Deleted sessions stay in the index but don't count: with entries of 100, 200 and a deleted 50
  // bytes, the summary says 2 sessions and 300 bytes.
  const live = [...index.values()].filter(({ deleted }) => !deleted);
  return { ref: await referenceOf(text), sessions: live.length, bytes: totalBytes(live) };
}

/** Uploads the texts that aren't stored yet, and returns a lookup of their references. */
async function upload(
  { remote, spaceId }: BookContext,
  texts: readonly string[],
  stored: readonly ConversationSyncRef[],
): Promise<(text: string) => Promise<ConversationSyncRef>> {
  // Keyed by hash, so duplicates collapse. After a loss in the storage, references into damaged
  // packs drop out and their texts are uploaded again.
  const known = await remote.stored(spaceId, new Map(stored.map((ref) => [ref.hash, ref])));
  const references = await remote.upload(spaceId, texts, known);
  return async (text) => {
    // Works for new and known texts alike, as the answer of the upload covers both.
    const ref = references.get(await remote.hashOf(text));
    if (ref === undefined) throw new Error("缺少对话内容上传记录。");
    return ref;
  };
}

function totalBytes(entries: readonly { readonly bytes: number }[]): number {
  return entries.reduce((sum, { bytes }) => sum + bytes, 0);
}
