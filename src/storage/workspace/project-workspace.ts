import { createCatalogStableId } from "@/domain/catalog/ids";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
} from "@/domain/workspace/project-summaries";
import type { Clock, Random } from "@/platform/platform";
import { BookProjectRepository } from "@/storage/books/repository";
import { ProjectConversationRepository } from "@/storage/conversations/repository";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { WorkspaceStartupCleanup } from "@/storage/files/cleanup/startup-cleanup";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { newTokens, operationIds } from "@/storage/files/operation-ids";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { LongProjectTransactions } from "@/storage/files/transactions/long-project-transactions";
import { CatalogProjectRepository } from "@/storage/libraries/projects";
import { type LongProjectReload, reloadLongProject } from "@/storage/novels/reload";
import { LongProjectRepository } from "@/storage/novels/repository";
import { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import { CatalogCoordinator } from "./catalog-coordinator";
import {
  NO_LIBRARY_SYNC,
  NO_MARKETPLACE,
  NO_PROJECT_SYNC,
  UnfinishedAgentTransactions,
} from "./ports";
import { bootstrapProjectWorkspace, type ProjectWorkspaceLoad } from "./project-bootstrap";
import { ProjectMutationCoordinator } from "./project-changes";
import { createWorkspaceProject, type NewProject } from "./project-creation";
import { ProjectDocumentCoordinator } from "./project-documents";
import { RegistryRepository } from "./registries";
import { SessionRepository } from "./session";
import { WorkspaceSessionRecovery } from "./session-recovery";

const CATALOG_QUEUE_KEY = "__workspace_catalog__";
const SESSION_QUEUE_KEY = "__workspace_session__";

export interface ProjectWorkspaceOptions {
  readonly backend: FileTreeBackend;
  readonly clock: Clock;
  readonly random: Random;
  /** Runs a step of tidying up when the author is not kept waiting by it. */
  scheduleIdleWork(step: () => void): void;
  markStartup(step: string): void;
}

/**
 * All works and libraries on the device.
 *
 * One queue orders everything that is done to them, by key: the catalog's or the session's first, and
 * within it a single work's or library's. Nothing waits for its own key or for an outer one.
 */
export class ProjectWorkspaceRepository {
  readonly documents: ProjectDocumentCoordinator;
  readonly changes: ProjectMutationCoordinator;
  readonly libraries: CatalogCoordinator;
  private readonly parts: ReturnType<typeof buildParts>;

  constructor(options: ProjectWorkspaceOptions) {
    this.parts = buildParts(options);
    this.documents = this.parts.documents;
    this.changes = this.parts.changes;
    this.libraries = this.parts.libraries;
  }

  bootstrap(): Promise<ProjectWorkspaceLoad> {
    return bootstrapProjectWorkspace(this.parts);
  }

  createProject(template: NewProject): Promise<ProjectWorkspaceLoad> {
    return createWorkspaceProject(template, this.parts, () => this.bootstrap());
  }

  reloadLongProject(
    projectId: string,
    selection: WorkspaceDocumentSelection | null,
  ): Promise<LongProjectReload> {
    const { longProjects, queue, documents } = this.parts;
    const readDocument = (document: WorkspaceDocumentSelection) => documents.read(document);
    return reloadLongProject({ longProjects, queue, readDocument }, projectId, selection);
  }
}

function buildParts(options: ProjectWorkspaceOptions) {
  const { backend, clock, random, markStartup } = options;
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
  const keys = { catalogQueueKey: CATALOG_QUEUE_KEY, sessionQueueKey: SESSION_QUEUE_KEY };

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

  const locks = {
    agent: new UnfinishedAgentTransactions(),
    appends: new ProjectAppendTransactionCoordinator({
      ...files,
      books,
      longProjects,
      syncBlock: NO_PROJECT_SYNC,
    }),
  };
  const sessions = new SessionRepository(files);
  const shared = { ...files, ...keys, ...locks, queue, books, longProjects, registries, sessions };
  const documents = new ProjectDocumentCoordinator({ ...shared, conversations });
  return {
    ...shared,
    libraries,
    documents,
    changes: new ProjectMutationCoordinator(shared),
    cleanup: new WorkspaceStartupCleanup({
      backend,
      queue,
      scheduleIdle: (step) => options.scheduleIdleWork(step),
    }),
    sessionRecovery: new WorkspaceSessionRecovery({
      backend,
      sessions,
      // A conversation that is saved just now would lose the pieces that its opening tidies away.
      loadSelection: (selection) =>
        queue.enqueue(selection.projectId, () => documents.load(selection)),
      now,
    }),
    markStartup,
  };
}
