/*
 * Exchanges message records, which are stored by the hash of their canonical text, for the
 * references that manifests hold. The constructor collects the references of the candidates'
 * manifests; `upload` narrows them to those still stored, adds this device's own records and keeps
 * their texts. `receive` comes after it, so that a planned message whose text is already at hand
 * needs no download.
 */
import { grouped } from "@/domain/core/lists/grouped";
import { parse } from "@/domain/core/schema";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import type { NativeMessage, NativeSession } from "@/domain/sync/conversations/derive";
import type { PortSession, ReceivedMessage } from "@/domain/sync/conversations/ports";
import {
  type ConversationSyncEntry,
  type ConversationSyncMessage,
  type ConversationSyncRef,
  conversationSyncMessageSchema,
} from "@/domain/sync/conversations/records";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import type { BookContext } from "./book-context";
import { type Candidate, manifestsOf } from "./candidates";
import type { References } from "./remote";

/** Moves the message records of one work's changed sessions to and from the sync folder. */
export class MessageRecords {
  /** Both by record hash. */
  private known: References;
  /**
   * The device whose manifest brought the record. If several did, the last one read stands;
   * records known only from this device's manifests have no entry.
   */
  private readonly suppliers = new Map<string, string>();
  /** The texts of this device's own records, by hash. */
  private readonly localTexts = new Map<string, string>();

  constructor(
    private readonly context: Pick<BookContext, "remote" | "spaceId">,
    candidates: readonly Candidate[],
  ) {
    const known = new Map<string, ConversationSyncRef>();
    this.known = known;
    for (const { manifest, deviceName } of candidates.flatMap(manifestsOf)) {
      for (const { record } of manifest.messages) {
        known.set(record.hash, record);
        if (deviceName !== undefined) this.suppliers.set(record.hash, deviceName);
      }
    }
  }

  /** Uploads the records that no manifest has yet, and describes the sessions by reference. */
  async upload(sessions: readonly PortSession[]): Promise<readonly NativeSession[]> {
    const { remote, spaceId } = this.context;
    // Has to come before the loop: a copy may refer to its original only if that is still stored.
    this.known = await remote.stored(this.context.spaceId, this.known);
    const described = new Map<ConversationSyncMessage, Described>();
    for (const { record, foreignHash } of sessions.flatMap(({ messages }) => messages)) {
      // Has no text to upload; `nativeSession` lists the message as pending.
      if (record === null) continue;
      const text = stableSyncJson(record);
      // A received message keeps the hash of its original, even if its local form would serialise
      // differently. With the original known, nothing is uploaded for it; otherwise the local text
      // is hashed and uploaded like an own record.
      const isCopy = foreignHash !== undefined && this.known.has(foreignHash);
      const hash = isCopy ? foreignHash : await remote.hashOf(text);
      if (!isCopy) this.localTexts.set(hash, text);
      // Keyed by the record object itself, so `nativeSession` must be given the same sessions.
      described.set(record, { hash, bytes: text.length });
    }
    const references = await remote.upload(spaceId, [...this.localTexts.values()], this.known);
    return sessions.map((session) => nativeSession(session, described, references));
  }

  /** Entries of one pack are read one after another, or each would download it. */
  async receive(entries: readonly ConversationSyncEntry[]): Promise<readonly ReceivedMessage[]> {
    // Different packs are read concurrently. Of entries a and c in one pack and b in another, a
    // and c come back side by side, so the result doesn't keep the order of `entries`.
    const byPack = grouped(entries, ({ record }) => record.pack);
    const received = await mapConcurrently([...byPack.values()], async (ofPack) => {
      const messages: ReceivedMessage[] = [];
      for (const entry of ofPack) messages.push(await this.recordFor(entry));
      return messages;
    });
    return received.flat();
  }

  private async recordFor({ id, record: ref }: ConversationSyncEntry): Promise<ReceivedMessage> {
    const { remote, spaceId } = this.context;
    // Filled by `upload`; anything else is read from the sync folder.
    const text = this.localTexts.get(ref.hash) ?? (await remote.readText(spaceId, ref));
    const record = parse(conversationSyncMessageSchema, JSON.parse(text));
    // Under another id the message would be missing here, and next be published as removed.
    if (record.id !== id) throw new Error("同步文件校验失败。");
    return { record, hash: ref.hash, device: this.suppliers.get(ref.hash) ?? "其他设备" };
  }
}

interface Described {
  readonly hash: string;
  readonly bytes: number;
}

/**
 * Puts the uploaded references in place of the records. A message without a record isn't dropped,
 * which would make it look removed, but reported by id in `pending`.
 */
function nativeSession(
  session: PortSession,
  described: ReadonlyMap<ConversationSyncMessage, Described>,
  references: References,
): NativeSession {
  const messages: NativeMessage[] = [];
  const pending: string[] = [];
  for (const { id, createdAt, record, foreignHash } of session.messages) {
    const description = record && described.get(record);
    if (!description) {
      pending.push(id);
      continue;
    }
    const ref = references.get(description.hash);
    if (ref === undefined) throw new Error("缺少对话内容上传记录。");
    // Stays true when the original was no longer stored and the local text was uploaded in its
    // place.
    const foreign = foreignHash !== undefined;
    messages.push({ id, createdAt, ref, bytes: description.bytes, foreign });
  }
  const { id, createdAt, deleted } = session;
  return { id, createdAt, deleted, messages, pending };
}
