import {
  type Conversation,
  type ConversationSession,
  isRead,
  isUnread,
} from "@/domain/conversation/conversation";
import { hasUnfinishedWork } from "@/domain/conversation/interrupted-work";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import {
  allConversationMessages,
  conversationSessions,
  type SessionPart,
} from "@/domain/conversation/sessions";
import { LruCache } from "@/domain/core/lru-cache";
import type { Digests } from "@/platform/platform";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import {
  joinWorkspacePath,
  WORKSPACE_ROOT,
  workspaceParentPath,
} from "@/storage/files/backend/file-tree-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { readValidatedJson } from "@/storage/files/validated-json";
import { ConversationBlobStore, NodeDigests } from "./blob-store";
import {
  ConversationCodec,
  isReadSession,
  type NeedsSession,
  nodesOf,
  type PublishedConversation,
  type StoredConversation,
} from "./codec";
import {
  type ConversationBlobReference,
  type ConversationFileManifest,
  type ConversationMaintenanceMarker,
  type ConversationMigrationArchive,
  conversationMaintenanceSchema,
  conversationMigrationArchiveSchema,
  manifestIn,
  manifestTextOf,
} from "./files";
import type { GarbageSweeps, SweptConversations, UnreadNodes } from "./garbage-sweeps";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "./layout";
import type { StoredMessage } from "./message-codec";
import { unreadableConversation } from "./unreadable-conversation";

/** The cache's budget for opened conversations, in about UTF-16 units. */
const CACHE_BUDGET = 4_000_000;

export interface ConversationFile {
  readonly raw: string;
  readonly conversation: Conversation;
  /** False for a file of an earlier edition, or of a new work: it holds the conversation itself. */
  readonly segmented: boolean;
}

export interface SessionListing {
  readonly id: string;
  /** Changes whenever the session does. */
  readonly version: string;
  readonly updatedAt: string;
  readonly messageIds: readonly string[];
}

export interface ConversationFileStoreOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  /** Hashes what is read. */
  readonly digests?: Digests;
  /** Without it, what unread sessions may need is never deleted. */
  readonly sweeps?: GarbageSweeps;
}

/**
 * Stores conversations as small blob files, so that a save writes only what has changed. The
 * conversation file names their index and is written last. Callers hold the conversation's lock.
 *
 * Earlier sessions are read only when they are needed. One that wasn't is kept as it is stored.
 */
export class ConversationFileStore implements SweptConversations {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;
  private readonly digests: NodeDigests;
  private readonly folders = new Map<string, ConversationFolder>();
  /** By path. An entry is valid while the manifest's text is unchanged. */
  private readonly cache = new LruCache<CachedConversation>(CACHE_BUDGET);

  constructor(private readonly options: ConversationFileStoreOptions) {
    this.backend = options.backend;
    this.writer = options.writer;
    this.digests = new NodeDigests(options.digests);
  }

  /**
   * `text` is the file's content, if the caller has already read it. Of the earlier sessions, those
   * that are needed are read, and perhaps others.
   */
  async read(path: string, text?: string, needs = NO_SESSION): Promise<ConversationFile> {
    const raw = text ?? (await this.backend.read(path));
    const stored = await this.open(path, raw, needs);
    if (stored !== undefined) return { raw, conversation: stored.record, segmented: true };
    return { raw, conversation: migrateStoredConversation(JSON.parse(raw)), segmented: false };
  }

  /** One session, or only what the history shows of it. Undefined when there is none. */
  async readSession(
    path: string,
    sessionId: string,
    part: SessionPart,
  ): Promise<ConversationSession | undefined> {
    const raw = await this.backend.read(path);
    const stored = await this.open(path, raw);
    const session = stored?.sessions.find(({ record }) => record.id === sessionId);
    const { codec } = this.folder(path);
    if (session) return part === "whole" ? codec.readWhole(session) : codec.readExcerpt(session);
    const sessions = stored ? [] : conversationSessions((await this.read(path, raw)).conversation);
    return sessions.filter(isRead).find(({ id }) => id === sessionId);
  }

  /**
   * All sessions but an empty open one, without reading their messages. One that can't be read is listed
   * without any.
   */
  async listSessions(path: string): Promise<readonly SessionListing[]> {
    const raw = await this.backend.read(path);
    const stored = await this.open(path, raw);
    if (stored === undefined) {
      const { conversation } = await this.read(path, raw);
      return conversationSessions(conversation)
        .filter(isRead)
        .map((session) => listingOf(session, raw));
    }
    const { codec } = this.folder(path);
    const [open, ...earlier] = stored.sessions;
    const sessions = stored.record.messages.length > 0 && open ? [open, ...earlier] : earlier;
    return mapConcurrently(sessions, async (session) => {
      const { record, reference } = session;
      const head = isReadSession(session)
        ? session.record
        : await codec.readHead(session).catch(() => ({ updatedAt: LONG_AGO, messages: [] }));
      return listingOf({ ...head, id: record.id }, reference.hash);
    });
  }

  /**
   * Writes the blobs only. Writing `raw` to the conversation file then commits the conversation.
   */
  async prepare(path: string, conversation: Conversation): Promise<ConversationFile> {
    const { raw, stored } = await this.writeBlobs(path, conversation);
    this.putInCache(path, { raw, stored });
    return { raw, conversation: stored.record, segmented: true };
  }

  /** Gives the conversation as it is stored. The caller collects the garbage, to get its warnings. */
  async write(path: string, conversation: Conversation): Promise<Conversation> {
    const written = await this.writeBlobs(path, conversation);
    await this.writer.write(path, written.raw); // commit point
    this.putInCache(path, written);
    return written.stored.record;
  }

  /** Writes what `prepare` gave: the commit point. */
  commit(path: string, { raw }: ConversationFile): Promise<void> {
    return this.writer.write(path, raw);
  }

  /**
   * Deletes unreferenced blobs, and returns warnings for the author. Those that unread sessions might
   * need wait for a sweep.
   */
  async collectGarbage(path: string): Promise<readonly string[]> {
    try {
      const unknown = await this.sweepGarbage(path, new Map());
      if (unknown.length > 0) void this.options.sweeps?.sweep(path, this);
      return [];
    } catch {
      return ["对话已保存，但旧分块尚未清理；释放存储空间后会重试。"];
    }
  }

  async sweepGarbage(
    path: string,
    unread: UnreadNodes,
  ): Promise<readonly ConversationBlobReference[]> {
    const marker = sibling(path, CONVERSATION_MAINTENANCE_FILE);
    if (!(await this.backend.exists(marker))) return [];
    // A transaction can have prepared blobs that no conversation names yet.
    if (await this.hasPendingTransaction(path)) return [];
    const stored = await this.open(path, await this.backend.read(path));
    if (stored === undefined || hasUnfinishedWork(stored.record)) return [];

    const folder = this.folder(path);
    const needed = new Set(nodesOf(stored));
    await this.deleteDisposable(folder, needed);
    if (!folder.isGarbageKnown) {
      const sessions = stored.sessions.filter((session) => !isReadSession(session));
      const nodes = sessions.map(({ reference }) => unread.get(reference.hash));
      // What a damaged session needs may look like garbage. All of it stays until another sweep.
      if (!nodes.includes(null)) {
        const unknown = sessions.filter((_, at) => nodes[at] === undefined);
        if (unknown.length > 0) return unknown.map(({ reference }) => reference);
        for (const hashes of nodes) for (const hash of hashes ?? []) needed.add(hash);
        await this.deleteOthers(path, needed);
      }
    }
    await this.backend.delete(marker);
    return [];
  }

  nodesOfSession(path: string, session: ConversationBlobReference): Promise<ReadonlySet<string>> {
    return this.folder(path).codec.nodesOfSession(session);
  }

  /** Whether blobs were ever written here, in which case a missing manifest means lost data. */
  async hasSegments(path: string): Promise<boolean> {
    for (const file of siblings(path)) if (await this.backend.exists(file)) return true;
    return false;
  }

  /**
   * Opens a new session beside all stored ones, of which none is read: the one that was open is damaged.
   * With "same", the new one takes over its id. Gives the id that it has then, or null, with nothing changed,
   * when their list is damaged too.
   */
  async beginBeside(
    path: string,
    conversation: Conversation,
    sessionId: "new" | "same",
  ): Promise<string | null> {
    const manifest = manifestIn(await this.backend.read(path).catch(() => ""));
    if (manifest === undefined) return null;
    this.forgetGarbage(path);
    const { codec } = this.folder(path);
    const index = await codec.readIndex(manifest.index).catch(() => undefined);
    if (index === undefined) return null;
    const damagedId = index.activeSessionId;
    const [openId, earlierId] =
      sessionId === "same"
        ? [damagedId, conversation.activeSessionId]
        : [conversation.activeSessionId, damagedId];
    const sessions = index.sessions.map((session) =>
      session.record.id === damagedId
        ? { ...session, record: { ...session.record, id: earlierId } }
        : session,
    );
    const history = sessions.map(({ record }) => record);
    await this.mark(path);
    const next = { ...conversation, activeSessionId: openId, history };
    const written = await this.encode(path, next, { ...index, sessions });
    await this.writer.write(path, written.raw); // commit point
    this.putInCache(path, written);
    return earlierId;
  }

  /**
   * Moves all files of a conversation elsewhere. What a crash leaves of them is an unreadable
   * conversation still, and can be moved again.
   */
  async moveAway(path: string, move: (file: string) => Promise<unknown>): Promise<void> {
    this.folders.delete(sibling(path, CONVERSATION_DATA_DIRECTORY)); // it knows blobs that will be gone
    // The conversation itself goes last: blobs that are left without it block every later save.
    for (const file of [...siblings(path), path]) {
      if (await this.backend.exists(file)) await move(file);
    }
  }

  /** Whether a change of several files, the conversation perhaps among them, is not finished. */
  async hasPendingTransaction(path: string): Promise<boolean> {
    const folder = workspaceParentPath(path);
    if (folder === WORKSPACE_ROOT) return this.backend.exists("append-intent.json");
    const transactions = await this.backend.listStrict(joinWorkspacePath(folder, "transactions"));
    return transactions.some(({ name }) => name.endsWith("intent.json"));
  }

  /**
   * Whether no run was interrupted. The maintenance marker exists while a reply grows, so this
   * needs no message to be read.
   */
  async isSettled(path: string): Promise<boolean> {
    if (!(await this.backend.exists(path))) return false;
    if (manifestIn(await this.backend.read(path)) === undefined) return false;
    return !(await this.backend.exists(sibling(path, CONVERSATION_MAINTENANCE_FILE)));
  }

  private async writeBlobs(path: string, conversation: Conversation): Promise<CachedConversation> {
    const current = (await this.backend.exists(path)) ? await this.backend.read(path) : undefined;
    const isOlder = current !== undefined && manifestIn(current) === undefined;
    // A damaged conversation is no base for a diff: then every blob is written or compared.
    const published =
      current === undefined
        ? undefined
        : await this.open(path, current, isReadIn(conversation)).catch(() => undefined);
    // Only the stored conversation has the sessions that weren't read.
    if (published === undefined && !isOlder && conversation.history.some(isUnread)) {
      throw unreadableConversation();
    }
    await this.mark(path);
    if (isOlder) await this.archive(path, current);
    return this.encode(path, conversation, published);
  }

  private async encode(
    path: string,
    conversation: Conversation,
    published?: PublishedConversation,
  ): Promise<CachedConversation> {
    const folder = this.folder(path);
    const stored = await folder.codec.write(conversation, published);
    if (published) noteReplaced(folder, published, stored);
    return { raw: manifestTextOf(stored.reference), stored };
  }

  /** Nothing when the text is no manifest, but a conversation of an earlier edition. */
  private async open(
    path: string,
    raw: string,
    needs: NeedsSession = NO_SESSION,
  ): Promise<StoredConversation | undefined> {
    const manifest = manifestIn(raw);
    if (manifest === undefined) return undefined;
    const cached = this.cache.get(path);
    const { codec } = this.folder(path);
    try {
      const known = cached?.raw === raw ? cached.stored : await this.openStored(path, manifest);
      const stored = await codec.readMore(known, needs);
      if (stored !== cached?.stored) this.putInCache(path, { raw, stored });
      return stored;
    } catch (cause) {
      throw unreadableConversation(cause);
    }
  }

  private openStored(path: string, { index }: ConversationFileManifest) {
    this.forgetGarbage(path);
    return this.folder(path).codec.read(index);
  }

  /** From here on, any blob that is there may belong to a session that wasn't read. */
  private forgetGarbage(path: string): void {
    const folder = this.folder(path);
    folder.disposable.clear();
    folder.isGarbageKnown = false;
  }

  private putInCache(path: string, cached: CachedConversation): void {
    const weight = conversationWeight(cached.stored.record);
    // The most recently used conversation stays cached, even when it exceeds the budget.
    this.cache.put(path, cached, Math.min(weight, CACHE_BUDGET));
  }

  /** To be called once the conversation is open, so that all garbage from here on is noted. */
  private async mark(path: string): Promise<void> {
    const marker = sibling(path, CONVERSATION_MAINTENANCE_FILE);
    if (await this.backend.exists(marker)) return;
    const record: ConversationMaintenanceMarker = { schemaVersion: 1 };
    await this.writer.writeJson(marker, record, conversationMaintenanceSchema);
    this.folder(path).isGarbageKnown = true;
  }

  /** Keeps the whole text of an older file before a manifest takes its place. */
  private async archive(path: string, text: string): Promise<void> {
    const archive = sibling(path, CONVERSATION_MIGRATION_FILE);
    if (await this.backend.exists(archive)) return;
    const { blobs, disposable } = this.folder(path);
    const nodes = new Set<string>();
    const source = await blobs.put(text, nodes);
    for (const hash of nodes) disposable.delete(hash);
    const record: ConversationMigrationArchive = { schemaVersion: 1, source };
    await this.writer.writeJson(archive, record, conversationMigrationArchiveSchema);
  }

  private async archivedNodes(path: string): Promise<Iterable<string>> {
    const archive = sibling(path, CONVERSATION_MIGRATION_FILE);
    if (!(await this.backend.exists(archive))) return [];
    const schema = conversationMigrationArchiveSchema;
    const { source } = await readValidatedJson(this.backend, archive, schema);
    const { blobs, archives } = this.folder(path);
    const nodes = archives.get(source.hash) ?? (await blobs.references(source));
    archives.set(source.hash, nodes);
    return nodes;
  }

  private async deleteOthers(path: string, needed: ReadonlySet<string>): Promise<void> {
    const data = sibling(path, CONVERSATION_DATA_DIRECTORY);
    const kept = new Set(await this.archivedNodes(path));
    for (const hash of needed) kept.add(joinWorkspacePath(data, `${hash}.json`));
    for (const listed of await this.backend.listStrict(data)) {
      const { name, path: file, kind } = assertFileTreeEntry(listed, data);
      const isBlob = kind === "file" && /^[a-f0-9]{64}\.json$/.test(name);
      if (isBlob && !kept.has(file)) await this.backend.delete(file);
    }
  }

  private async deleteDisposable(
    { blobs, disposable }: ConversationFolder,
    needed: ReadonlySet<string>,
  ): Promise<void> {
    for (const hash of disposable) {
      if (needed.has(hash)) continue;
      await this.backend.delete(blobs.nodePath({ hash }));
      disposable.delete(hash);
    }
  }

  private folder(path: string): ConversationFolder {
    const directory = sibling(path, CONVERSATION_DATA_DIRECTORY);
    const known = this.folders.get(directory);
    if (known !== undefined) return known;
    const { backend, writer, digests } = this;
    const disposable = new Set<string>();
    const created = disposable;
    const blobs = new ConversationBlobStore({ backend, writer, directory, digests, created });
    const codec = new ConversationCodec(blobs);
    const folder = { blobs, codec, archives: new Map(), disposable, isGarbageKnown: false };
    this.folders.set(directory, folder);
    return folder;
  }
}

interface CachedConversation {
  /** The text of the conversation file. */
  readonly raw: string;
  readonly stored: StoredConversation;
}

interface ConversationFolder {
  readonly blobs: ConversationBlobStore;
  readonly codec: ConversationCodec;
  /** The files of archived texts, which never change, by their roots. */
  readonly archives: Map<string, ReadonlySet<string>>;
  /**
   * The blobs that no unread session can need, as they came after it: those that were written here
   * where there were none, since the conversation was last opened from the disk, but for whole texts,
   * which one may have lost. And what only an index or a session can need, as both hold times and ids
   * of their own.
   */
  readonly disposable: Set<string>;
  /** Whether all garbage is among them. */
  isGarbageKnown: boolean;
}

/** For imports, which take a conversation as a whole. */
export const EVERY_SESSION: NeedsSession = () => true;
/** The sessions that a conversation has read. The open one may be an earlier one on the disk. */
export function isReadIn({ activeSessionId, history }: Conversation): NeedsSession {
  const read = new Set([activeSessionId, ...history.filter(isRead).map(({ id }) => id)]);
  return (id) => read.has(id);
}

const LONG_AGO = "1970-01-01T00:00:00.000Z";
const NO_SESSION: NeedsSession = () => false;

/** Notes what becomes garbage once the new conversation is published. */
function noteReplaced(
  folder: ConversationFolder,
  published: PublishedConversation,
  next: StoredConversation,
): void {
  const { disposable } = folder;
  const dispose = ({ nodes, sharedEnd }: Pick<StoredConversation, "nodes" | "sharedEnd">) => {
    // Some letters aren't worth reading all chats: a shared end stays until another sweep.
    for (const hash of nodes) if (hash !== sharedEnd) disposable.add(hash);
  };
  dispose(published);
  const successors = new Map(next.sessions.map((session) => [session.record.id, session]));
  for (const session of published.sessions) {
    const successor = successors.get(session.record.id);
    if (successor?.reference.hash === session.reference.hash) continue;
    if (!isReadSession(session)) {
      folder.isGarbageKnown = false;
      continue;
    }
    dispose(session);
    const kept = successor && isReadSession(successor) ? successor.messages : [];
    const keptById = new Map(kept.map((message) => [message.record.id, message]));
    // A message may share its texts with an unread session.
    const isKnown = (message: StoredMessage) => {
      const next = keptById.get(message.record.id);
      if (next?.reference.hash === message.reference.hash) return true;
      return [...message.nodes].every((hash) => next?.nodes.has(hash) || disposable.has(hash));
    };
    if (!session.messages.every(isKnown)) folder.isGarbageKnown = false;
  }
}

function siblings(path: string): readonly string[] {
  return [
    CONVERSATION_DATA_DIRECTORY,
    CONVERSATION_MIGRATION_FILE,
    CONVERSATION_MAINTENANCE_FILE,
  ].map((name) => sibling(path, name));
}

function sibling(path: string, name: string): string {
  return joinWorkspacePath(workspaceParentPath(path), name);
}

function listingOf(
  session: Pick<ConversationSession, "id" | "updatedAt"> & {
    readonly messages: readonly { readonly id: string }[];
  },
  version: string,
): SessionListing {
  const { id, updatedAt, messages } = session;
  return { id, version, updatedAt, messageIds: messages.map((message) => message.id) };
}

/** About how much memory a conversation takes, in UTF-16 units. */
function conversationWeight(conversation: Conversation): number {
  let weight = 0;
  for (const message of allConversationMessages(conversation)) {
    const { content, agentEvents = [], processingSteps = [] } = message;
    weight += 256 + content.length + 128 * agentEvents.length;
    for (const step of processingSteps) {
      weight += 64 + ("content" in step ? step.content.length : 0);
    }
  }
  return weight;
}
