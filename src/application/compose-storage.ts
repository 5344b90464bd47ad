/*
 * Builds the whole storage layer of one device, from the file backend up to the composite
 * workspace and device sync. Parts are created in order of dependency, since most constructors
 * take objects made above them. One queue, one writer, one sync block and one set of repositories
 * are handed to all who need them, so that locks exclude each other and caches agree. Later work,
 * such as garbage sweeps, is only prepared here and runs through the scheduling hook.
 */
import { createCatalogStableId } from "@/domain/catalog/ids";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { Platform } from "@/platform/platform";
import { BookProjectRepository } from "@/storage/books/repository";
import { GarbageSweeps } from "@/storage/conversations/garbage-sweeps";
import { ProjectConversationRepository } from "@/storage/conversations/repository";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import { DeviceFileTreeBackend } from "@/storage/files/backend/device-file-tree-backend";
import { workspaceBaseName, workspaceParentPath } from "@/storage/files/backend/file-tree-paths";
import { WorkspaceStartupCleanup } from "@/storage/files/cleanup/startup-cleanup";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { newTokens, operationIds } from "@/storage/files/operation-ids";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { TextNotes } from "@/storage/files/text-notes";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { FileMarketplaceRepository } from "@/storage/libraries/installs/repository";
import { marketplaceInstalls } from "@/storage/libraries/installs/transaction";
import { LibraryFileAccess } from "@/storage/libraries/management/file-access";
import { CatalogLibraryManagementRepository } from "@/storage/libraries/management/repository";
import { CatalogProjectRepository } from "@/storage/libraries/projects";
import { LongProjectRepository } from "@/storage/novels/repository";
import { AgentStorageFacade } from "@/storage/proposals/facade";
import { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";
import { AgentTransactionRecovery } from "@/storage/proposals/transactions/recovery";
import { MobileConversationSyncStateStore } from "@/storage/sync/conversations/state-store";
import { forgetSyncedModels } from "@/storage/sync/settings/metadata-store";
import { MobileSyncWorkspace } from "@/storage/sync/workspace";
import { SyncWriteBlock } from "@/storage/sync/write-block";
import { FileAgentTeamRepository } from "@/storage/teams/repository";
import { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import { FoundTexts } from "@/storage/workspace/found-texts";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/import";
import { RootContent } from "@/storage/workspace/legacy/root-content";
import { FileWorkspaceRepository } from "@/storage/workspace/legacy/workspace";
import { LostStructures } from "@/storage/workspace/lost-structures";
import { ProjectMutationCoordinator } from "@/storage/workspace/projects/changes";
import { ProjectDocumentCoordinator } from "@/storage/workspace/projects/documents";
import { ProjectWorkspaceRepository } from "@/storage/workspace/projects/workspace";
import { RegistryRepository } from "@/storage/workspace/registries";
import { SessionRepository } from "@/storage/workspace/session";
import { WorkspaceSessionRecovery } from "@/storage/workspace/session-recovery";
import { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import type { MarkStartup } from "./startup/diagnostics";

/** By then the start is over, and the author reads or writes. */
const GARBAGE_DELAY_MS = 10_000;

/**
 * Derived from the return value, so a part added there is at once available to the other compose
 * functions.
 */
export type AppStorage = ReturnType<typeof composeStorage>;

interface StorageHooks {
  /** Runs a step of a cleanup later, when the author is not kept waiting by it. */
  scheduleIdleWork(step: () => void, delayMs?: number): void;
  readonly markStartup: MarkStartup;
}

/**
 * Builds the storage of one device. Whatever else writes into a work must use this queue, this
 * writer and these repositories: the queue is the only lock, and the repositories hold the caches.
 */
export function composeStorage(
  device: Pick<Platform, "files" | "clock" | "random" | "digests" | "notes">,
  { scheduleIdleWork, markStartup }: StorageHooks,
) {
  const { clock, random } = device;
  const backend = new DeviceFileTreeBackend(device.files);
  // Turns clock milliseconds into ISO text in UTC: 0 becomes `1970-01-01T00:00:00.000Z`. Using the
  // device clock rather than `Date.now()` lets a caller supply the time.
  const now = () => new Date(clock.now()).toISOString();
  const createOperationId = operationIds(clock, random);
  const createToken = newTokens(clock, random);
  // Shared by the file writer and the sync workspace, which must see the same notes.
  const textNotes = new TextNotes(device.notes);
  // Spread into most constructors below, so they all write through the same writer and name
  // operations in the same way.
  const files = {
    backend,
    writer: new AtomicFileWriter({ backend, createOperationId, textNotes }),
    corruptBackup: new CorruptFileBackup({ backend, clock }),
    createOperationId,
    now,
  };
  const queue = new ProjectOperationQueue();
  // One instance for the library, append, sync and lost-structure code: a block set through one of
  // them is seen by the others.
  const syncBlock = new SyncWriteBlock();
  // Lock names for the catalog and the session, which belong to no single work. The queue also
  // takes project ids as keys, so neither name may equal an id.
  const keys = {
    catalogQueueKey: "__workspace_catalog__",
    sessionQueueKey: "__workspace_session__",
  };

  const books = new BookProjectRepository(files);
  const transactions = new LongProjectTransactions(files);
  const longProjects = new LongProjectRepository({ ...files, transactions });
  // A sweep holds two locks: the catalog's, then that of the folder containing the path. For
  // `a/b/c` the second key is `b`. Code that needs both must take them in this order, or two tasks
  // could wait for each other forever.
  const sweeps = new GarbageSweeps({
    // Every operation on a library holds the catalog's lock.
    withLock: (path, task) =>
      queue.enqueue(keys.catalogQueueKey, () =>
        queue.enqueue(workspaceBaseName(workspaceParentPath(path)), task),
      ),
    // Resolves when the scheduler runs the step, so a sweep can simply await its turn. The first
    // wait lasts at least the delay of 10 seconds; other kinds leave the delay to the scheduler.
    idle: (kind) =>
      new Promise((resolve) =>
        scheduleIdleWork(resolve, kind === "first" ? GARBAGE_DELAY_MS : undefined),
      ),
  });
  const conversations = new ProjectConversationRepository({
    ...files,
    digests: device.digests,
    sweeps,
  });
  const catalogLibraries = new CatalogProjectRepository({ ...files, syncBlock });
  const registries = new RegistryRepository({
    ...files,
    books,
    longProjects,
    catalogLibraries,
    marketplace: marketplaceInstalls({ ...files, digests: device.digests }),
    // The manifest holds no path of its own here: the root is worked out from its type and id.
    createCatalogSummary: (manifest) =>
      createCatalogProjectSummary(manifest, projectRootPath(manifest.bookType, manifest.id)),
    // Long works always lie under the `long` root, so just the id varies.
    createLongSummary: (manifest, index) =>
      createLongProjectSummary(manifest, index, projectRootPath("long", manifest.id)),
  });
  // Both the library coordinator and the marketplace create ids through this, with a new token at
  // each call.
  const createCatalogId = (prefix: string) => createCatalogStableId(prefix, createToken());
  const libraries = new CatalogCoordinator({
    projects: catalogLibraries,
    registries,
    queue,
    ...keys,
    createId: createCatalogId,
  });
  // Used by the marketplace, library management and project repositories alike, so their file
  // access shares one queue and one sync block.
  const libraryFiles = new LibraryFileAccess({
    ...files,
    ...keys,
    queue,
    registries,
    projects: catalogLibraries,
    syncBlock,
    createId: createOperationId,
  });
  const marketplace = new FileMarketplaceRepository({
    ...files,
    ...keys,
    queue,
    libraryFiles,
    digests: device.digests,
    // A function, not a loaded catalog: the libraries are asked when an install needs them, not
    // while storage is being built.
    catalog: () => libraries.bootstrap(),
    createId: createCatalogId,
  });
  const agentTeams = new FileAgentTeamRepository(files, queue);
  const libraryManagement = new CatalogLibraryManagementRepository({
    ...files,
    queue,
    libraryFiles,
    conversations: conversations.conversations,
    agentTeams,
    catalog: () => libraries.bootstrap(),
  });

  const appends = new ProjectAppendTransactionCoordinator({
    ...files,
    books,
    longProjects,
    syncBlock,
  });
  const revisions = new ContentRevisions(backend, device.digests);
  // Combines the append transactions with the common queue, so agent changes wait for other
  // operations on the same work.
  const locks = new AgentTransactionLocks(appends, queue);
  const agent = new AgentStorageFacade({
    ...files,
    queue,
    revisions,
    conversations,
    conversationFiles: conversations.conversations.files,
    novels: longProjects.records,
    locks,
  });
  const sessions = new SessionRepository(files);
  // Documents, changes, projects and sync all receive this bundle. Giving one of them its own
  // queue or repository would break the mutual exclusion or leave it with an outdated cache.
  const shared = { ...files, ...keys, queue, locks, books, longProjects, registries, sessions };
  // Built before `projects`, which uses it both directly and to load the selection during session
  // recovery.
  const documents = new ProjectDocumentCoordinator({ ...shared, conversations, agent });
  const changes = new ProjectMutationCoordinator(shared);
  // Brings together what opening the workspace may need: recovery of agent transactions, appends
  // and the session, and the startup cleanup, whose steps go to the idle scheduler.
  const projects = new ProjectWorkspaceRepository({
    ...shared,
    agentRecovery: new AgentTransactionRecovery({ backend, storage: agent, conversations, queue }),
    appends,
    documents,
    libraries,
    libraryFiles,
    cleanup: new WorkspaceStartupCleanup({ backend, queue, scheduleIdle: scheduleIdleWork }),
    sessionRecovery: new WorkspaceSessionRecovery({
      sessions,
      // Opening a conversation deletes its unused blobs, so it must not overlap with a save.
      loadSelection: (selection) =>
        queue.enqueue(selection.projectId, () => documents.load(selection)),
      now,
    }),
    markStartup,
  });

  const legacy = new FileWorkspaceRepository({
    ...files,
    // Passed in as a hook, so the legacy repository can have the synced model records forgotten
    // before it resets the models.
    beforeModelReset: () => forgetSyncedModels(files),
  });
  const importMarker = new LegacyWorkspaceImportMarker(backend);
  const root = new RootContent({ ...files, legacy, importMarker, projects, createToken });
  // The text journal and the lost-structure repair share this instance, so texts found by either
  // go to the same place.
  const foundTexts = new FoundTexts({ ...files, projects });
  // Needs the library, document and root writers, because unsaved text can belong to any of these;
  // `foundTexts` is there as well.
  const textJournal = new UnsavedTextJournal({
    notes: device.notes,
    backend,
    libraries: libraryManagement,
    documents,
    root,
    foundTexts,
  });
  const conversationSyncState = new MobileConversationSyncStateStore(backend, files.writer);
  // Receives the same `syncBlock` as the ordinary writers, which is how sync and their writes
  // learn of each other.
  const deviceSyncWorkspace = new MobileSyncWorkspace({
    ...shared,
    digests: device.digests,
    textNotes,
    block: syncBlock,
    root,
    textJournal,
    conversationState: conversationSyncState,
  });
  // Puts projects, changes, legacy data, root content and sync behind one workspace object. The
  // same parts are also returned singly for code that needs just one of them.
  const workspace = new CompositeWorkspaceRepository({
    backend,
    projects,
    changes,
    legacy,
    root,
    sync: deviceSyncWorkspace,
    lostStructures: new LostStructures({ ...files, syncBlock, foundTexts, createToken }),
  });
  // The catalog key is returned for code that queues library work from outside, as the agents'
  // catalog reader does. The session key stays internal.
  return {
    files,
    queue,
    syncBlock,
    deviceSyncWorkspace,
    conversationSyncState,
    textJournal,
    createToken,
    workspace,
    legacy,
    root,
    projects,
    documents,
    changes,
    books,
    longProjects,
    conversations,
    registries,
    agent,
    revisions,
    agentTeams,
    libraryFiles,
    libraryManagement,
    marketplace,
    catalogQueueKey: keys.catalogQueueKey,
  };
}
