import type { Conversation } from "@/domain/conversation/conversation";
import { hasUnfinishedWork } from "@/domain/conversation/interrupted-work";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { LruCache } from "@/domain/core/lru-cache";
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
import { readValidatedJson } from "@/storage/files/validated-json";
import { ConversationBlobStore, NodeDigests } from "./blob-store";
import { ConversationCodec, nodesOf, type StoredConversation } from "./codec";
import {
  type ConversationMaintenanceMarker,
  type ConversationMigrationArchive,
  conversationMaintenanceSchema,
  conversationMigrationArchiveSchema,
  manifestIn,
  manifestTextOf,
} from "./files";
import {
  CONVERSATION_DATA_DIRECTORY,
  CONVERSATION_MAINTENANCE_FILE,
  CONVERSATION_MIGRATION_FILE,
} from "./layout";
import { unreadableConversation } from "./unreadable-conversation";

/** The cache's budget for opened conversations, in about UTF-16 units. */
const CACHE_BUDGET = 4_000_000;

export interface ConversationFile {
  readonly raw: string;
  readonly conversation: Conversation;
  /** False for a file of an earlier edition, or of a new work: it holds the conversation itself. */
  readonly segmented: boolean;
}

export interface ConversationWriting {
  /** Collects unreferenced blobs, once nothing in the conversation is running. */
  readonly collectGarbage?: boolean;
  /** Leaves that to a later collection. */
  readonly maintenance?: boolean;
}

/** For a caller that runs the garbage collection itself, to get its warnings. */
export const WITHOUT_COLLECTION: ConversationWriting = { collectGarbage: false, maintenance: true };

/**
 * Stores conversations as small blob files, so that a save writes only what has changed. The
 * conversation file names their index and is written last. Callers hold the conversation's lock.
 */
export class ConversationFileStore {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;
  private readonly digests = new NodeDigests();
  private readonly folders = new Map<string, ConversationFolder>();
  /** By path. An entry is valid while the manifest's text is unchanged. */
  private readonly cache = new LruCache<CachedConversation>(CACHE_BUDGET);

  constructor(options: { backend: FileTreeBackend; writer: AtomicFileWriter }) {
    this.backend = options.backend;
    this.writer = options.writer;
  }

  /** `text` is the file's content, if the caller has already read it. */
  async read(path: string, text?: string): Promise<ConversationFile> {
    const raw = text ?? (await this.backend.read(path));
    const stored = await this.open(path, raw);
    if (stored !== undefined) return { raw, conversation: stored.record, segmented: true };
    return { raw, conversation: migrateStoredConversation(JSON.parse(raw)), segmented: false };
  }

  /**
   * Writes the blobs only. Writing `raw` to the conversation file then commits the conversation.
   */
  async prepare(path: string, conversation: Conversation): Promise<ConversationFile> {
    const { raw, stored } = await this.writeBlobs(path, conversation, true);
    this.putInCache(path, { raw, stored });
    return { raw, conversation: stored.record, segmented: true };
  }

  /** Gives the conversation as it is stored. */
  async write(
    path: string,
    conversation: Conversation,
    { collectGarbage = true, maintenance = false }: ConversationWriting = {},
  ): Promise<Conversation> {
    const written = await this.writeBlobs(path, conversation, collectGarbage || maintenance);
    await this.writer.write(path, written.raw); // commit point
    this.putInCache(path, written);
    if (collectGarbage) await this.collectGarbage(path);
    return written.stored.record;
  }

  /** Deletes unreferenced blobs, and returns warnings for the author. */
  async collectGarbage(path: string): Promise<readonly string[]> {
    const marker = sibling(path, CONVERSATION_MAINTENANCE_FILE);
    try {
      if (!(await this.backend.exists(marker))) return [];
      // A transaction can have prepared blobs that no conversation names yet.
      if (await this.hasPendingTransaction(path)) return [];
      const raw = await this.backend.read(path);
      const stored = await this.open(path, raw);
      if (stored === undefined || hasUnfinishedWork(stored.record)) return [];
      const folder = sibling(path, CONVERSATION_DATA_DIRECTORY);
      const needed = new Set(await this.archivedNodes(path));
      for (const hash of nodesOf(stored)) needed.add(joinWorkspacePath(folder, `${hash}.json`));
      if ((await this.backend.read(path)) !== raw) return [];
      await this.deleteOthers(folder, needed);
      await this.backend.delete(marker);
      return [];
    } catch {
      return ["对话已保存，但旧分块尚未清理；释放存储空间后会重试。"];
    }
  }

  /** Whether blobs were ever written here, in which case a missing manifest means lost data. */
  async hasSegments(path: string): Promise<boolean> {
    for (const file of siblings(path)) if (await this.backend.exists(file)) return true;
    return false;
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

  private async writeBlobs(
    path: string,
    conversation: Conversation,
    maintenance: boolean,
  ): Promise<CachedConversation> {
    const current = (await this.backend.exists(path)) ? await this.backend.read(path) : undefined;
    const isOlder = current !== undefined && manifestIn(current) === undefined;
    if (maintenance || hasUnfinishedWork(conversation)) await this.mark(path);
    if (isOlder) await this.archive(path, current);
    // A damaged conversation is no base for a diff: then every blob is written or compared.
    const published =
      current === undefined ? undefined : await this.open(path, current).catch(() => undefined);
    const stored = await this.folder(path).codec.write(conversation, published);
    return { raw: manifestTextOf(stored.reference), stored };
  }

  /** Nothing when the text is no manifest, but a conversation of an earlier edition. */
  private async open(path: string, raw: string): Promise<StoredConversation | undefined> {
    const cached = this.cache.get(path);
    if (cached?.raw === raw) return cached.stored;
    const manifest = manifestIn(raw);
    if (manifest === undefined) return undefined;
    try {
      const stored = await this.folder(path).codec.read(manifest.index);
      this.putInCache(path, { raw, stored });
      return stored;
    } catch (cause) {
      throw unreadableConversation(cause);
    }
  }

  private putInCache(path: string, cached: CachedConversation): void {
    const weight = conversationWeight(cached.stored.record);
    // The most recently used conversation stays cached, even when it exceeds the budget.
    this.cache.put(path, cached, Math.min(weight, CACHE_BUDGET));
  }

  private async mark(path: string): Promise<void> {
    const marker = sibling(path, CONVERSATION_MAINTENANCE_FILE);
    if (await this.backend.exists(marker)) return;
    const record: ConversationMaintenanceMarker = { schemaVersion: 1 };
    await this.writer.writeJson(marker, record, conversationMaintenanceSchema);
  }

  /** Keeps the whole text of an older file before a manifest takes its place. */
  private async archive(path: string, text: string): Promise<void> {
    const archive = sibling(path, CONVERSATION_MIGRATION_FILE);
    if (await this.backend.exists(archive)) return;
    const source = await this.folder(path).blobs.put(text);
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

  private async deleteOthers(folder: string, needed: ReadonlySet<string>): Promise<void> {
    for (const listed of await this.backend.listStrict(folder)) {
      const { name, path, kind } = assertFileTreeEntry(listed, folder);
      const isBlob = kind === "file" && /^[a-f0-9]{64}\.json$/.test(name);
      if (isBlob && !needed.has(path)) await this.backend.delete(path);
    }
  }

  private folder(path: string): ConversationFolder {
    const directory = sibling(path, CONVERSATION_DATA_DIRECTORY);
    const known = this.folders.get(directory);
    if (known !== undefined) return known;
    const { backend, writer, digests } = this;
    const blobs = new ConversationBlobStore({ backend, writer, directory, digests });
    const folder = { blobs, codec: new ConversationCodec(blobs), archives: new Map() };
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
