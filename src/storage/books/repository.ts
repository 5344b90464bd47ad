/*
 * Stores short stories and scripts, one folder per work, with the manifest deciding which
 * documents belong to it. Access to a document starts by finding its selection in the manifest,
 * and only then touches the text file. Structure changes and the writing context are handed to two
 * helpers that share one manifest cache with this class. A scan goes through the work folders and
 * sorts them into opened manifests and warnings, so one damaged work doesn't hide the others.
 */
import type {
  BookCharacterStructureMutation,
  BookCharacterStructureSnapshot,
} from "@/domain/books/character-mutations";
import { revisedBook } from "@/domain/books/edits";
import {
  type BookProjectManifest,
  bookFileReferences,
  bookProjectManifestSchema,
} from "@/domain/books/manifest";
import type {
  BookPlotStructureMutation,
  BookPlotStructureSnapshot,
} from "@/domain/books/plot-mutations";
import { findBookSelectionReference } from "@/domain/books/selections";
import { type Conversation, conversationSchema } from "@/domain/conversation/conversation";
import type {
  BookType,
  WorkspaceDocumentReference,
  WorkspaceDocumentSelection,
} from "@/domain/core/workspace-records";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import type { FileTreeEntry } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_PROJECTS_DIRECTORY,
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
  projectRootPath,
  selectionFilePath,
} from "@/storage/files/layout/project-paths";
import { listWorkFolders } from "@/storage/files/layout/work-folders";
import { readListedText, restoreLostFile } from "@/storage/files/listed-text";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { createStagedProject } from "@/storage/files/transactions/staged-project";
import { InvalidWorkspaceJsonError } from "@/storage/files/validated-json";
import { BookManifests, type BookManifestsOptions } from "./manifests";
import { BookStructureRepository } from "./structure";
import { type BookWritingContext, BookWritingContextStorage } from "./writing-context";

export interface BookProjectRepositoryOptions extends BookManifestsOptions {
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** A new short story or script, ready to be written. */
export interface BookProjectSeed {
  /**
   * Must equal the manifest's own bookType, or the work is refused.
   */
  readonly workspaceType: BookType;
  readonly manifest: BookProjectManifest;
  readonly conversation: Conversation;
  /**
   * Must be a document that the manifest names, or the work is refused.
   */
  readonly initialDocument: WorkspaceDocumentSelection;
  readonly directories?: readonly string[];
  /** The texts by their paths, without the two records above. */
  readonly files: ReadonlyMap<string, string>;
}

export interface BookProjectScan {
  readonly manifests: readonly BookProjectManifest[];
  /** Works that the device failed to read. They are not known to be damaged. */
  readonly unreadableIds: readonly string[];
  /**
   * Finished messages for the author. A folder listed in unreadableIds has its warning here as
   * well.
   */
  readonly warnings: readonly string[];
}

/**
 * The short stories and scripts on the device. Callers hold the work's lock in the project queue.
 */
export class BookProjectRepository {
  private readonly options: BookProjectRepositoryOptions;
  private readonly manifests: BookManifests;
  private readonly structures: BookStructureRepository;
  private readonly contexts: BookWritingContextStorage;

  constructor(options: BookProjectRepositoryOptions) {
    this.options = options;
    this.manifests = new BookManifests(options);
    // Both helpers get this same instance. With caches of their own, each would have to read again
    // what the other had just written.
    const files = { ...options, manifests: this.manifests };
    this.structures = new BookStructureRepository(files);
    this.contexts = new BookWritingContextStorage(files);
  }

  /**
   * Checks the seed against itself before storage is touched, then has the folder built as a
   * staged project. The documents that the manifest names are passed as required files, so a seed
   * lacking one of them is refused. The conversation and the manifest come as separate records,
   * and a text in seed.files may not take the place of either.
   */
  async create(seed: BookProjectSeed): Promise<void> {
    const { workspaceType, manifest, conversation, initialDocument } = seed;
    if (manifest.bookType !== workspaceType) throw new Error("Book seed type mismatch.");
    if (!findBookSelectionReference(manifest, initialDocument)) {
      throw new Error("Initial document does not belong to the book manifest.");
    }
    const { backend, writer, createOperationId } = this.options;
    await createStagedProject({
      backend,
      writer,
      destination: projectRootPath(workspaceType, manifest.id),
      directories: seed.directories ?? [],
      files: seed.files,
      requiredFiles: bookFileReferences(manifest).map(({ path }) => path),
      operationId: createOperationId(),
      jsonFiles: [
        { path: PROJECT_CONVERSATION_FILE, value: conversation, schema: conversationSchema },
        { path: PROJECT_MANIFEST_FILE, value: manifest, schema: bookProjectManifestSchema },
      ],
    });
  }

  loadManifest(type: BookType, projectId: string): Promise<BookProjectManifest> {
    return this.manifests.load(type, projectId);
  }

  /**
   * The time comes from the manifest's entry and not from the file. Since writeDocument leaves the
   * manifest alone, saving a text doesn't change the updatedAt returned here.
   */
  async readDocument(selection: WorkspaceDocumentSelection): Promise<WorkspaceDocumentSnapshot> {
    const { updatedAt } = await this.validateDocumentSelection(selection);
    const content = await readListedText(this.options.backend, selectionFilePath(selection));
    return { selection, content, updatedAt };
  }

  /** Whether a text that reads as empty should not be. */
  async isLostText(selection: WorkspaceDocumentSelection): Promise<boolean> {
    return !(await this.options.backend.exists(selectionFilePath(selection)));
  }

  async validateDocumentSelection(
    selection: WorkspaceDocumentSelection,
  ): Promise<WorkspaceDocumentReference> {
    const { workspaceType, projectId } = selection;
    // Comes before the load because manifests exist here for the two book types only; it also
    // narrows the type to what load accepts.
    if (workspaceType === "long") throw new Error("Expected a short or script selection.");
    const manifest = await this.manifests.load(workspaceType, projectId);
    // Id and path have to match together: a known id with an old path is refused like an unknown
    // document.
    const reference = findBookSelectionReference(manifest, selection);
    if (!reference) throw new Error("Document selection is not present in the book manifest.");
    return reference;
  }

  /** Touches the document alone, and only when its text is new. */
  async writeDocument(selection: WorkspaceDocumentSelection, content: string): Promise<void> {
    const { backend, writer } = this.options;
    await this.validateDocumentSelection(selection);
    const path = selectionFilePath(selection);
    // Compared with what is stored, so saving "雨" over "雨" ends here without a single change on
    // the device.
    const stored = await readListedText(backend, path);
    if (stored === content) return;
    // An empty result can also stand for a file that is gone, so that case is dealt with before
    // the new text is written.
    if (stored === "") await restoreLostFile(this.options, path);
    await writer.write(path, content);
  }

  /**
   * Needs no expected revision from the caller: it builds on the manifest as loaded and raises its
   * revision, for example from 0 to 1. The folder goes by the id, so a new title moves no file.
   */
  async rename(type: BookType, projectId: string, title: string): Promise<void> {
    const manifest = await this.manifests.load(type, projectId);
    await this.manifests.write(revisedBook(manifest, this.options.now(), { title }));
  }

  loadPlotStructure(type: BookType, projectId: string): Promise<BookPlotStructureSnapshot> {
    return this.structures.loadPlot(type, projectId);
  }

  /**
   * The expected revision is the one the caller last saw. If the manifest has moved on, the change
   * is rejected and nothing is written.
   */
  mutatePlotStructure(
    type: BookType,
    projectId: string,
    expectedRevision: number,
    mutation: BookPlotStructureMutation,
  ): Promise<BookProjectManifest> {
    return this.structures.mutatePlot(type, projectId, expectedRevision, mutation);
  }

  loadCharacterStructure(
    type: BookType,
    projectId: string,
  ): Promise<BookCharacterStructureSnapshot> {
    return this.structures.loadCharacter(type, projectId);
  }

  /**
   * Counts on the same revision as the plot: after a plot change from 0 to 1, a character change
   * that still expects 0 is rejected.
   */
  mutateCharacterStructure(
    type: BookType,
    projectId: string,
    expectedRevision: number,
    mutation: BookCharacterStructureMutation,
  ): Promise<BookProjectManifest> {
    return this.structures.mutateCharacter(type, projectId, expectedRevision, mutation);
  }

  /**
   * Can write as well as read: when the file is missing, the default text is returned and put back
   * in its place.
   */
  loadWritingContext(type: BookType, projectId: string): Promise<BookWritingContext> {
    return this.contexts.load(type, projectId);
  }

  /**
   * A text over the character limit is refused here, whereas loading one cuts it and marks it as
   * truncated.
   */
  saveWritingContext(
    type: BookType,
    projectId: string,
    content: string,
  ): Promise<BookWritingContext> {
    return this.contexts.save(type, projectId, content);
  }

  /** Every work that can be opened; a warning for each that can't. No document is read. */
  async scan(): Promise<BookProjectScan> {
    const folders = await listWorkFolders(this.options.backend, CATALOG_PROJECTS_DIRECTORY);
    const unreadableIds: string[] = [];
    // Folders are opened side by side. Manifests and warnings keep the folder order, while
    // unreadableIds fills in the order in which reads fail.
    const found = await Promise.all(
      folders.map((folder) => this.openFolder(folder, unreadableIds)),
    );
    // The kind of outcome decides where it goes: an object is a manifest, a string is a warning,
    // and null is dropped without a word.
    return {
      unreadableIds,
      manifests: found.filter((outcome) => outcome !== null && typeof outcome !== "string"),
      warnings: found.filter((outcome) => typeof outcome === "string"),
    };
  }

  /** The manifest in a folder, if there is one, or a warning for the author. */
  private async openFolder(
    { name, path }: FileTreeEntry,
    unreadableIds: string[],
  ): Promise<BookProjectManifest | string | null> {
    const file = joinWorkspacePath(path, PROJECT_MANIFEST_FILE);
    try {
      // Reads through the cache instead of load, since a missing manifest should give null here
      // and not an error.
      const manifest = await this.manifests.files.read(file);
      // Paths are built from the id, so a folder book_copy whose manifest says book_rain would
      // lead to the files of another work. It is skipped with a warning and left in place.
      if (manifest === null || manifest.id === name) return manifest;
      return `作品目录 ${name} 与清单 ID ${manifest.id} 不一致，已跳过注册。`;
    } catch (failure) {
      // One work that the device can't read must not keep the author from all others.
      if (!(failure instanceof InvalidWorkspaceJsonError)) {
        // The file isn't moved, because the failure lies in the reading; the name lets the caller
        // tell such a work from a missing one.
        unreadableIds.push(name);
        return `无法读取作品：${name}`;
      }
      // Once the file is moved, the next scan finds no manifest in the folder, so this warning is
      // given once.
      return `无效作品清单已备份：${await this.options.corruptBackup.move(file)}`;
    }
  }
}
