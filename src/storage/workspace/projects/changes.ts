/*
 * Puts the repositories' reads and writes of single works under the right locks, and adds the
 * steps that must follow a change. A read takes the work's key alone. A structural change holds
 * the catalog's key throughout: it writes under the work's lock, updates the registries, then
 * compares the stored session with the new structure. Saving a book's writing context or a novel's
 * agents text takes the work's lock and skips the registry and session steps. Expected revisions
 * are handed on to the repositories and not compared here.
 */
import type {
  BookCharacterStructureMutation,
  BookCharacterStructureSnapshot,
} from "@/domain/books/character-mutations";
import type { BookProjectManifest } from "@/domain/books/manifest";
import type {
  BookPlotStructureMutation,
  BookPlotStructureSnapshot,
} from "@/domain/books/plot-mutations";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { BookType, WorkspaceType } from "@/domain/core/workspace-records";
import type {
  LongStructureMutation,
  LongStructureSnapshot,
} from "@/domain/novels/changes/structure-mutations";
import { findLongSelectionReference } from "@/domain/novels/documents";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import type { BookWritingContext } from "@/storage/books/writing-context";
import { projectRootPath } from "@/storage/files/layout/project-paths";
import { removeProject } from "@/storage/files/transactions/staged-project";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";
import { selectedSession } from "@/storage/workspace/session";
import { editableSelections } from "@/storage/workspace/session-recovery";
import type { ProjectCreationOptions } from "./creation";

/**
 * `queue` orders reads and catalog changes, while `locks` guards the writes to a work.
 */
export type ProjectChangesOptions = ProjectCreationOptions & {
  readonly locks: AgentTransactionLocks;
};

/**
 * Changes the structure of works, and keeps the registries and the open document in step with them.
 *
 * Lock order: the catalog's key first, then the work's. The reverse order would deadlock with
 * another change.
 */
export class ProjectMutationCoordinator {
  constructor(private readonly options: ProjectChangesOptions) {}

  loadBookPlotStructure(projectId: string, type: BookType): Promise<BookPlotStructureSnapshot> {
    return this.read(projectId, () => this.options.books.loadPlotStructure(type, projectId));
  }

  mutateBookPlotStructure(
    projectId: string,
    type: BookType,
    expectedRevision: number,
    mutation: BookPlotStructureMutation,
  ): Promise<BookPlotStructureSnapshot> {
    const { books } = this.options;
    // Two callbacks are needed, because the mutation returns the manifest, which the session step
    // uses, while the caller wants the plot structure.
    return this.changeBook(
      projectId,
      () => books.mutatePlotStructure(type, projectId, expectedRevision, mutation),
      () => books.loadPlotStructure(type, projectId),
    );
  }

  loadBookCharacterStructure(
    projectId: string,
    type: BookType,
  ): Promise<BookCharacterStructureSnapshot> {
    return this.read(projectId, () => this.options.books.loadCharacterStructure(type, projectId));
  }

  mutateBookCharacterStructure(
    projectId: string,
    type: BookType,
    expectedRevision: number,
    mutation: BookCharacterStructureMutation,
  ): Promise<BookCharacterStructureSnapshot> {
    const { books } = this.options;
    return this.changeBook(
      projectId,
      () => books.mutateCharacterStructure(type, projectId, expectedRevision, mutation),
      () => books.loadCharacterStructure(type, projectId),
    );
  }

  loadBookWritingContext(projectId: string, type: BookType): Promise<BookWritingContext> {
    return this.read(projectId, () => this.options.books.loadWritingContext(type, projectId));
  }

  saveBookWritingContext(
    projectId: string,
    type: BookType,
    content: string,
  ): Promise<BookWritingContext> {
    const { books } = this.options;
    // Takes no expected revision, unlike the structure changes, and leaves the catalog's key
    // alone.
    return this.edit(projectId, () => books.saveWritingContext(type, projectId, content));
  }

  loadLongStructure(projectId: string): Promise<LongStructureSnapshot> {
    return this.read(projectId, () => this.options.longProjects.loadStructure(projectId));
  }

  mutateLongStructure(
    projectId: string,
    expectedRevision: string,
    mutation: LongStructureMutation,
  ): Promise<LongStructureSnapshot> {
    const { longProjects } = this.options;
    // The mutation itself returns the snapshot for the caller, so a novel needs no second load
    // callback as a book does.
    return this.changeNovel(projectId, () =>
      longProjects.mutateStructure(projectId, expectedRevision, mutation),
    );
  }

  syncLongWorldbuilding(
    projectId: string,
    expectedRevision: string,
    sourceProjectId: string,
  ): Promise<LongStructureSnapshot> {
    const { longProjects } = this.options;
    return this.changeNovel(projectId, () =>
      longProjects.syncWorldbuilding(projectId, expectedRevision, sourceProjectId),
    );
  }

  saveLongAgentsMd(
    projectId: string,
    expectedRevision: string,
    text: string,
  ): Promise<LongStructureSnapshot> {
    const { longProjects } = this.options;
    // Checked against a revision like a structure change, but written under the work's lock alone,
    // with no registry refresh.
    return this.edit(projectId, () => longProjects.saveAgentsMd(projectId, expectedRevision, text));
  }

  async renameProject(projectId: string, type: WorkspaceType, title: string): Promise<void> {
    const { books, longProjects } = this.options;
    // The novel branch returns early because `changeNovel` takes the catalog's key itself. Calling
    // it inside `changeCatalog` would wait for a key that its own caller holds.
    if (type === "long") {
      await this.changeNovel(projectId, () => longProjects.rename(projectId, title));
      return;
    }
    await this.changeCatalog(async () => {
      await this.edit(projectId, () => books.rename(type, projectId, title));
      // Must follow the rename, so that the registries are built from the new title.
      await this.options.registries.bootstrap();
    });
  }

  async deleteProject(projectId: string, type: WorkspaceType): Promise<void> {
    const { backend, createOperationId, registries, sessions } = this.options;
    const root = projectRootPath(type, projectId);
    // Project creation queues under the same key, so no work can be created or registered between
    // the removal and the session update.
    await this.changeCatalog(async () => {
      await this.edit(projectId, () => removeProject(backend, root, createOperationId()));
      // Runs after the folder is gone. Before that, the scan would still find the work and keep it
      // registered.
      await registries.bootstrap();
      const { session } = await sessions.load();
      // The session is emptied when it points to the deleted work, so that the next load does not
      // look for it. Deleting work B while work A is open leaves the session as it is.
      if (session.currentProjectId === projectId) await sessions.save(sessions.empty());
    });
  }

  private changeBook<T>(
    projectId: string,
    mutate: () => Promise<BookProjectManifest>,
    load: () => Promise<T>,
  ): Promise<T> {
    // If the mutation fails, none of the later steps run, and the registries and session stay as
    // they were. `load` comes last, so that its snapshot reflects the mutation. By then `edit` has
    // released the work's key.
    return this.changeCatalog(async () => {
      const manifest = await this.edit(projectId, mutate);
      await this.options.registries.bootstrap();
      await this.refreshCurrentBookSelection(manifest);
      return load();
    });
  }

  private changeNovel<T>(projectId: string, mutate: () => Promise<T>): Promise<T> {
    // Same order as for a book, but the registry step refreshes this one novel instead of
    // bootstrapping them all.
    return this.changeCatalog(async () => {
      const result = await this.edit(projectId, mutate);
      await this.options.registries.refreshLongProject(projectId);
      await this.refreshCurrentNovelSelection(projectId);
      return result;
    });
  }

  /** The open document may have a new title or place now, or be gone from the drawer. */
  private async refreshCurrentBookSelection(manifest: BookProjectManifest): Promise<void> {
    const { sessions, now } = this.options;
    const open = (await sessions.load()).session.currentDocument;
    // Also returns when no document is open: `open?.projectId` is then undefined, which equals no
    // manifest id.
    if (open?.projectId !== manifest.id) return;
    const tree = projectBookWorkspaceTree(manifest);
    // Looked up by document id, so a document that was renamed or moved is still found. The search
    // takes a list of works, hence the array around the single tree.
    const shown = findWorkspaceDocumentSelection([tree], manifest.id, open.documentId);
    if (shown === null) {
      await this.selectFirstDocument(tree);
    } else if (shown.title !== open.title || shown.documentPath !== open.documentPath) {
      await sessions.save(selectedSession(shown, now()));
    }
  }

  private async refreshCurrentNovelSelection(projectId: string): Promise<void> {
    const { longProjects, sessions } = this.options;
    const open = (await sessions.load()).session.currentDocument;
    if (open?.projectId !== projectId) return;
    // Loaded after the check above, so a change to a novel that is not open does not read its
    // manifest and index again here.
    const { manifest, index } = await longProjects.load(projectId);
    // A reference that still resolves keeps the session untouched. Unlike the book version, this
    // one does not compare titles or paths.
    if (findLongSelectionReference(manifest, index, open)) return;
    await this.selectFirstDocument(projectLongWorkspaceTree(manifest, index));
  }

  /** Selects the work's first document after the open one has gone, so that no load warns of it. */
  private async selectFirstDocument(work: WorkspaceTreeNode): Promise<void> {
    // A work without editable documents gives undefined here, and the session then stays as it is.
    const [first] = editableSelections([work]);
    if (first) await this.options.sessions.save(selectedSession(first, this.options.now()));
  }

  private changeCatalog<T>(task: () => Promise<T>): Promise<T> {
    // The key is not re-entrant, so a task passed in must not call this method again. The session
    // helpers above therefore take no catalog key and rely on their caller to hold it.
    return this.options.queue.enqueue(this.options.catalogQueueKey, task);
  }

  private edit<T>(projectId: string, task: () => Promise<T>): Promise<T> {
    // Writes go through `locks`, which can refuse a work that must not be changed now. Tasks must
    // not nest another `edit` or `read` of the same work.
    return this.options.locks.runExclusive(projectId, task);
  }

  private read<T>(projectId: string, task: () => Promise<T>): Promise<T> {
    // Uses the bare queue with the work's id as key, so a read waits its turn but is still
    // possible when the work is locked against changes.
    return this.options.queue.enqueue(projectId, task);
  }
}
