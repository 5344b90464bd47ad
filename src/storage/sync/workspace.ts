import { QuillmereError } from "@/domain/core/app-error";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { sameSyncContent } from "@/domain/sync/content";
import { SyncPendingWriteError } from "@/domain/sync/errors";
import type { SyncItem } from "@/domain/sync/item";
import { isWorkKey, syncKey } from "@/domain/sync/item";
import type { SyncMetadata } from "@/domain/sync/metadata";
import { portableBookSchema } from "@/domain/sync/portable-book";
import type { SyncInventory, SyncWorkspace } from "@/domain/sync/ports";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import type { Digests } from "@/platform/platform";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { pauseAfterMany } from "@/storage/files/slices";
import type { TextNotes } from "@/storage/files/text-notes";
import { nullIfDamaged } from "@/storage/files/validated-json";
import { removeDeletedLibraryMemberships } from "@/storage/libraries/transactions/deletion";
import type { RootContent } from "@/storage/workspace/legacy/root-content";
import type { RegistryRepository } from "@/storage/workspace/registries";
import type { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import {
  DESKTOP_BOOK_MANIFEST,
  mobileId,
  SYNC_BOOK_IDENTITY,
  syncBookIdentitySchema,
} from "./book-identity";
import type { ConversationSyncTarget } from "./conversations/port";
import type { MobileConversationSyncStateStore } from "./conversations/state-store";
import { stageWorkspace } from "./initialization/staging";
import { InitializationSwap } from "./initialization/swap";
import { assertNoPendingInitialization, INITIALIZATION_INTENT } from "./initialization/targets";
import { SYNC_PROJECT_PARENT_BY_KIND } from "./projects/folders";
import {
  type DamagedProject,
  isDamage,
  type LocatedProject,
  type ProjectLocation,
  SyncProjectReader,
  unreadableProject,
} from "./projects/reader";
import { assertStorableFiles } from "./projects/storable-files";
import { SyncProjectValidator } from "./projects/validation";
import {
  assertFolderIsFree,
  planSyncRemoval,
  planSyncRepair,
  planSyncWrite,
} from "./projects/write-plan";
import { readStoredMetadata } from "./settings/metadata-store";
import type { SyncWriteBlock } from "./write-block";
import { SYNC_WRITE_INTENT, type SyncChange, SyncWriteIntent } from "./write-intent";

export interface MobileSyncWorkspaceOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly digests: Digests;
  readonly queue: ProjectOperationQueue;
  readonly catalogQueueKey: string;
  readonly registries: RegistryRepository;
  readonly textNotes: TextNotes;
  readonly block: SyncWriteBlock;
  readonly root: Pick<RootContent, "discardCopyOf" | "giveUpFirstImportId">;
  readonly textJournal: Pick<UnsavedTextJournal, "discard">;
  readonly conversationState: MobileConversationSyncStateStore;
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** The works, libraries and groups as the sync engine lists, checks and writes them. */
export class MobileSyncWorkspace implements SyncWorkspace {
  readonly initialization = {
    inspect: () => this.swap.inspector.inspectInitializationData(),
    replace: this.replace.bind(this),
  };

  private readonly validator = new SyncProjectValidator();
  private readonly reader: SyncProjectReader;
  private readonly intent: SyncWriteIntent;
  private readonly swap: InitializationSwap;
  /** Guards both intents: two replays would delete each other's, and report a false failure. */
  private readonly intentLock = new ProjectOperationQueue();

  constructor(private readonly options: MobileSyncWorkspaceOptions) {
    const { backend, block, textNotes } = options;
    const otherRecords = {
      registeredId: (root: string) => this.registeredId(root),
      receivedId: (localId: string) => this.receivedId(localId),
    };
    this.reader = new SyncProjectReader(backend, this.validator, block, otherRecords, textNotes);
    this.intent = new SyncWriteIntent({
      ...options,
      afterRemoval: (root) => this.unregisterLibrary(root),
    });
    this.swap = new InitializationSwap({ ...options, afterSwap: () => this.forgetOldData() });
  }

  /** Finishes an interrupted initialisation or write. */
  async recover(): Promise<void> {
    await this.finishIntents();
  }

  /** For a load of the workspace: a write that cannot be finished locks only its own project. */
  async recoverOrBlock(): Promise<readonly string[]> {
    try {
      return await this.finishIntents();
    } catch (failure) {
      if (failure instanceof SyncPendingWriteError) return [failure.message];
      throw failure;
    }
  }

  /** Whether `recover` would write into the workspace. */
  async needsRecovery(): Promise<boolean> {
    const { backend } = this.options;
    return (await backend.exists(SYNC_WRITE_INTENT)) || backend.exists(INITIALIZATION_INTENT);
  }

  async list(): Promise<SyncInventory> {
    await assertNoPendingInitialization(this.options.backend);
    return this.reader.inventory();
  }

  async validate(item: SyncItem): Promise<void> {
    await this.validator.validate(item);
    await pauseAfterMany(item.files);
    assertStorableFiles(item.files);
  }

  /**
   * Writes `next`, or removes the project, but only while it still holds what `expected` does. Null
   * also stands for a damaged one, which `next` repairs.
   */
  async apply(key: string, expected: SyncItem | null, next: SyncItem | null): Promise<void> {
    const { queue, catalogQueueKey, registries } = this.options;
    if (next !== null) {
      await this.validator.validate(next);
      if (syncKey(next) !== key) throw targetChanged();
    }
    await this.recover(); // the comparison below must not see a half-written folder
    const location = await this.reader.locate(key);
    await this.settleRootText(key, location);
    await queue.enqueue(catalogQueueKey, async () => {
      await queue.enqueue(location?.localId ?? next?.id ?? key, async () => {
        const damaged = next && location && (await this.readDamaged(location, expected));
        if (damaged) return this.repair(next, damaged);
        const current = await this.readExpected(key, location, expected);
        if (next !== null) await this.write(next, current);
        else if (current) await this.commit(planSyncRemoval(current.root, key, this.options.now()));
      });
      // Keeps the author's order of works. After a failure, the reload that follows catches up.
      await registries.bootstrap().catch(() => {});
    });
  }

  async separate(key: string): Promise<void> {
    const { queue, catalogQueueKey, root, writer, createOperationId } = this.options;
    await this.recover();
    const location = await this.reader.locate(key);
    if (location === null) return;
    // Under the other device's id, the root files would no longer pass for this work's stale copy.
    await root.discardCopyOf(location.localId);
    await queue.enqueue(catalogQueueKey, () =>
      queue.enqueue(location.localId, async () => {
        const { book } = await this.reader.read(location.root, location.kind);
        if (!book) return;
        const portableId = createWorkspaceStableId(location.localId, createOperationId());
        const source = { ...book.identity.source, id: portableId };
        const identity = { ...book.identity, portableId, source };
        const pathOf = (name: string) => joinWorkspacePath(location.root, name);
        await writer.writeJson(pathOf(SYNC_BOOK_IDENTITY), identity, syncBookIdentitySchema);
        // Names the work where the first file is damaged: its folder has the other device's id.
        await writer.writeJson(pathOf(DESKTOP_BOOK_MANIFEST), source, portableBookSchema);
      }),
    );
  }

  async forgetConversation(work: ConversationSyncTarget, sessionId?: string): Promise<void> {
    // For a work that nothing names any more, all are forgotten: the next sync compares them anew.
    const key = await this.keyOfWork(work).catch(() => undefined);
    await this.options.conversationState.forgetSessions(key, sessionId);
  }

  async hasSyncedSession(work: ConversationSyncTarget, sessionId: string): Promise<boolean> {
    const state = await this.options.conversationState.read().catch(nullIfDamaged);
    const session = state?.books[await this.keyOfWork(work)]?.sessions[sessionId];
    return session?.confirmed.native === "live";
  }

  private keyOfWork({ workspaceType, projectId }: ConversationSyncTarget): Promise<string> {
    const kind = workspaceType === "long" ? "long-book" : "book";
    return this.reader.keyOf(projectRootPath(workspaceType, projectId), kind);
  }

  /** Null for a work that is not on this device, or not in the folder that its id names. */
  async conversationTarget(key: string): Promise<ConversationSyncTarget | null> {
    const location = isWorkKey(key) ? await this.reader.locate(key) : null;
    if (!location?.workspaceType) return null;
    if (location.damage) throw unreadableProject(location.damage);
    const { root, kind, localId, workspaceType } = location;
    const isInPlace = root === joinWorkspacePath(SYNC_PROJECT_PARENT_BY_KIND[kind], localId);
    return isInPlace ? { workspaceType, projectId: localId } : null;
  }

  private async replace(
    items: readonly SyncItem[],
    metadata: SyncMetadata,
    fingerprint: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { queue, catalogQueueKey, registries, createOperationId, now } = this.options;
    const options = { validator: this.validator, createOperationId, now };
    await this.recover();
    await queue.enqueue(catalogQueueKey, async () => {
      await this.withIntentLock(() =>
        this.swap.replaceInitializationData(fingerprint, (staging) =>
          stageWorkspace(staging, { items, metadata, signal }, options),
        ),
      );
      await registries.rebuild().catch(() => {}); // the data is replaced; the reload registers it
    });
  }

  /**
   * Every device imports its first root text under the same id. Once another device's work has that
   * id here, this device's import must take a new one, or two works would share one identity.
   */
  private async settleRootText(key: string, location: ProjectLocation | null): Promise<void> {
    const { root } = this.options;
    // A written or removed work no longer proves that the root files are its stale copy.
    if (location !== null) await root.discardCopyOf(location.localId);
    else if (key === `book:${LEGACY_PROJECT_ID}`) await root.giveUpFirstImportId();
  }

  private async readExpected(
    key: string,
    location: ProjectLocation | null,
    expected: SyncItem | null,
  ): Promise<LocatedProject | null> {
    const current =
      location &&
      (await this.reader.read(location.root, location.kind).catch((cause) => {
        throw unreadableProject(cause);
      }));
    if (current && syncKey(current.item) !== key) throw targetChanged();
    if (!sameSyncContent(expected, current?.item ?? null)) {
      throw new QuillmereError("busy", "正文已发生新修改，请重新同步。");
    }
    if (current) await this.assertNoTransaction(current.root);
    return current;
  }

  private async assertNoTransaction(root: string): Promise<void> {
    if (!(await hasPendingTransaction(this.options.backend, root))) return;
    throw new QuillmereError("busy", "作品仍有未完成的写入，请先恢复。");
  }

  /** Null unless the author asks for another version of a project whose files are damaged. */
  private async readDamaged(location: ProjectLocation, expected: SyncItem | null) {
    if (expected !== null) return null;
    try {
      await this.reader.read(location.root, location.kind);
      return null;
    } catch (failure) {
      return isDamage(failure) ? this.reader.readDamaged(location) : null;
    }
  }

  private async repair(next: SyncItem, damaged: DamagedProject): Promise<void> {
    const { backend, corruptBackup } = this.options;
    const { root } = damaged;
    await this.assertNoTransaction(root);
    const change = planSyncRepair(next, damaged);
    assertStorableFiles(change.writes, Object.keys(damaged.files));
    for (const path of Object.keys(change.writes)) {
      const file = joinWorkspacePath(root, path);
      if (await backend.exists(file)) await corruptBackup.copy(file);
    }
    await this.commit(change);
  }

  private async write(item: SyncItem, current: LocatedProject | null): Promise<void> {
    const { backend, textNotes } = this.options;
    await pauseAfterMany(item.files);
    const change = planSyncWrite(item, current);
    await pauseAfterMany(item.files);
    assertStorableFiles(change.writes, Object.keys(current?.files ?? {}));
    if (current === null) await assertFolderIsFree(backend, change.root);
    else textNotes.recordShorter(textChanges(change, current));
    await pauseAfterMany(item.files);
    await this.commit(change);
    const written = Object.keys(change.writes).map((path) => joinWorkspacePath(change.root, path));
    textNotes.forgetFound(written);
    await this.reader.cacheWritten(change.root, change.writes);
  }

  private finishIntents(): Promise<readonly string[]> {
    return this.withIntentLock(async () => {
      const warnings = await this.swap.recoverInitializationData();
      return [...warnings, ...(await this.intent.recoverMobileSync())];
    });
  }

  private commit(change: SyncChange): Promise<void> {
    return this.withIntentLock(() => this.intent.commitMobileSync(change));
  }

  private async registeredId(root: string): Promise<string | undefined> {
    const libraries = (await this.options.registries.loadStoredCatalog())?.libraryProjects ?? [];
    return libraries.find(({ projectPath }) => projectPath === root)?.id;
  }

  /** A book that came from another device has a hash of its id there. One that was made here has the same. */
  private async receivedId(localId: string): Promise<string | undefined> {
    const synced = await readStoredMetadata(this.options);
    const ids = Object.keys(synced?.baselines ?? {}).map((key) => key.slice(key.indexOf(":") + 1));
    return ids.find((id) =>
      [id, mobileId("book", id), mobileId("script", id)].some((own) => own === localId),
    );
  }

  /**
   * The registry keeps a library whose folder is missing, and shows it as unavailable. A group that
   * still names it could not be synced, and the author can't edit groups.
   */
  private async unregisterLibrary(root: string): Promise<void> {
    const { registries } = this.options;
    const libraries = (await registries.loadStoredCatalog())?.libraryProjects ?? [];
    const registration = libraries.find(({ projectPath }) => projectPath === root);
    if (!registration) return;
    await removeDeletedLibraryMemberships(this.options, libraries, registration);
    await registries.removeLibraryProject(registration);
  }

  /** The new works have no conversations, and no text was typed over theirs. */
  private async forgetOldData(): Promise<void> {
    this.options.textJournal.discard();
    this.options.textNotes.discardFound();
    await this.options.conversationState.forgetSessions();
  }

  private withIntentLock<T>(task: () => Promise<T>): Promise<T> {
    return this.intentLock.enqueue("intents", task);
  }
}

function textChanges({ root, writes }: SyncChange, { files }: LocatedProject) {
  return Object.entries(writes).flatMap(([path, after]) => {
    const before = files[path];
    return before === undefined ? [] : [{ path: joinWorkspacePath(root, path), before, after }];
  });
}

export async function hasPendingTransaction(
  backend: FileTreeBackend,
  root: string,
): Promise<boolean> {
  const entries = await backend.listStrict(joinWorkspacePath(root, "transactions"));
  return entries.some(({ name }) => name.endsWith("intent.json"));
}

function targetChanged(): QuillmereError {
  return new QuillmereError("busy", "同步目标已变化。");
}
