import { createCatalogStableId } from "@/domain/catalog/ids";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { Platform } from "@/platform/platform";
import { BookProjectRepository } from "@/storage/books/repository";
import { ProjectConversationRepository } from "@/storage/conversations/repository";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import { DeviceFileTreeBackend } from "@/storage/files/backend/device-file-tree-backend";
import { WorkspaceStartupCleanup } from "@/storage/files/cleanup/startup-cleanup";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { newTokens, operationIds } from "@/storage/files/operation-ids";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { CatalogProjectRepository } from "@/storage/libraries/projects";
import { LongProjectRepository } from "@/storage/novels/repository";
import { AgentStorageFacade } from "@/storage/proposals/facade";
import { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";
import { AgentTransactionRecovery } from "@/storage/proposals/transactions/recovery";
import { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/import";
import { RootContent } from "@/storage/workspace/legacy/root-content";
import { FileWorkspaceRepository } from "@/storage/workspace/legacy/workspace";
import { NO_LIBRARY_SYNC, NO_MARKETPLACE, NO_PROJECT_SYNC } from "@/storage/workspace/ports";
import { ProjectMutationCoordinator } from "@/storage/workspace/project-changes";
import { ProjectDocumentCoordinator } from "@/storage/workspace/project-documents";
import { ProjectWorkspaceRepository } from "@/storage/workspace/project-workspace";
import { RegistryRepository } from "@/storage/workspace/registries";
import { SessionRepository } from "@/storage/workspace/session";
import { WorkspaceSessionRecovery } from "@/storage/workspace/session-recovery";
import type { MarkStartup } from "./startup/diagnostics";

export type AppStorage = ReturnType<typeof composeStorage>;

interface StorageHooks {
  /** Runs a step of the start-up cleanup later, when the author is not kept waiting by it. */
  scheduleIdleWork(step: () => void): void;
  readonly markStartup: MarkStartup;
}

/**
 * Builds the storage of one device. Whatever else writes into a work must use this queue, this
 * writer and these repositories: the queue is the only lock, and the repositories hold the caches.
 */
export function composeStorage(
  device: Pick<Platform, "files" | "clock" | "random" | "digests">,
  { scheduleIdleWork, markStartup }: StorageHooks,
) {
  const { clock, random } = device;
  const backend = new DeviceFileTreeBackend(device.files);
  const now = () => new Date(clock.now()).toISOString();
  const createOperationId = operationIds(clock, random);
  const createToken = newTokens(clock, random);
  const files = {
    backend,
    writer: new AtomicFileWriter({ backend, createOperationId }),
    corruptBackup: new CorruptFileBackup({ backend, clock }),
    createOperationId,
    now,
  };
  const queue = new ProjectOperationQueue();
  const keys = {
    catalogQueueKey: "__workspace_catalog__",
    sessionQueueKey: "__workspace_session__",
  };

  const books = new BookProjectRepository(files);
  const transactions = new LongProjectTransactions(files);
  const longProjects = new LongProjectRepository({ ...files, transactions });
  const conversations = new ProjectConversationRepository(files);
  const catalogLibraries = new CatalogProjectRepository({ ...files, syncBlock: NO_LIBRARY_SYNC });
  const registries = new RegistryRepository({
    ...files,
    books,
    longProjects,
    catalogLibraries,
    marketplace: NO_MARKETPLACE,
    createCatalogSummary: (manifest) =>
      createCatalogProjectSummary(manifest, projectRootPath(manifest.bookType, manifest.id)),
    createLongSummary: (manifest, index) =>
      createLongProjectSummary(manifest, index, projectRootPath("long", manifest.id)),
  });
  const libraries = new CatalogCoordinator({
    projects: catalogLibraries,
    registries,
    queue,
    ...keys,
    createId: (prefix) => createCatalogStableId(prefix, createToken()),
  });

  const appends = new ProjectAppendTransactionCoordinator({
    ...files,
    books,
    longProjects,
    syncBlock: NO_PROJECT_SYNC,
  });
  const revisions = new ContentRevisions(backend, device.digests);
  const agent = new AgentStorageFacade({
    ...files,
    queue,
    revisions,
    conversations,
    conversationFiles: conversations.conversations.files,
    novels: longProjects.records,
    locks: new AgentTransactionLocks(appends),
  });
  const locks = {
    agent: new AgentTransactionRecovery({ backend, storage: agent, conversations, queue }),
    appends,
  };
  const sessions = new SessionRepository(files);
  const shared = { ...files, ...keys, ...locks, queue, books, longProjects, registries, sessions };
  const documents = new ProjectDocumentCoordinator({ ...shared, conversations });
  const changes = new ProjectMutationCoordinator(shared);
  const projects = new ProjectWorkspaceRepository({
    ...shared,
    documents,
    libraries,
    cleanup: new WorkspaceStartupCleanup({ backend, queue, scheduleIdle: scheduleIdleWork }),
    sessionRecovery: new WorkspaceSessionRecovery({
      backend,
      sessions,
      // Opening a conversation deletes its unused blobs, so it must not overlap with a save.
      loadSelection: (selection) =>
        queue.enqueue(selection.projectId, () => documents.load(selection)),
      now,
    }),
    markStartup,
  });

  const legacy = new FileWorkspaceRepository(files);
  const importMarker = new LegacyWorkspaceImportMarker(backend);
  const root = new RootContent({ ...files, legacy, importMarker, projects, createToken });
  const workspace = new CompositeWorkspaceRepository({ backend, projects, changes, legacy, root });
  return {
    files,
    queue,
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
    catalogQueueKey: keys.catalogQueueKey,
  };
}
