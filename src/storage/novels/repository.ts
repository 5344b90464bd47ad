/*
 * Creates, reads, saves and scans the novels on the device. A document call first loads the
 * manifest and index through the shared records, which cache them, and finds the selection in that
 * index before touching a file. A save takes one of two ways: if it changes whether a chapter
 * counts as written, text and index are committed together; otherwise the document is written
 * alone and its time waits in memory until `refreshDocumentTimes`. Structure changes are passed to
 * a storage that works on the same records, so both see the same cache.
 */
import { type Conversation, conversationSchema } from "@/domain/conversation/conversation";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type {
  WorkspaceDocumentSelection,
  WorkspaceFileReference,
} from "@/domain/core/workspace-records";
import {
  changesLongBodyStatus,
  longDocumentMetadataIsStale,
  updateLongDocumentMetadata,
} from "@/domain/novels/changes/document-metadata";
import type {
  LongStructureMutation,
  LongStructureSnapshot,
} from "@/domain/novels/changes/structure-mutations";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import {
  assertLongWorkspaceDocumentWritable,
  findLongSelectionReference,
} from "@/domain/novels/documents";
import { isLongForeshadowingChangesFileId } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { type LongProjectManifest, LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import {
  canonicalLongWorkspaceIndexSchema,
  collectLongWorkspaceFileReferences,
} from "@/domain/novels/rules/index-validation";
import { readLongStructureView } from "@/domain/novels/structure-views";
import type { WorkspaceDocumentSnapshot } from "@/domain/workspace/snapshots";
import { workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import { hasCopiedTexts } from "@/storage/files/copied-texts";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import {
  LONG_PROJECTS_DIRECTORY,
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
  projectManifestPath,
  projectRootPath,
  selectionFilePath,
} from "@/storage/files/layout/project-paths";
import { listWorkFolders } from "@/storage/files/layout/work-folders";
import { readListedText, restoreLostFile } from "@/storage/files/listed-text";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { createStagedProject } from "@/storage/files/transactions/staged-project";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";
import { withReason } from "@/storage/files/with-reason";
import type { LongProjectAccess } from "./opening";
import type { LoadedLongProject } from "./parse-cache";
import { NovelRecords } from "./records";
import { LongStructureStorage } from "./structure";

export interface LongProjectRepositoryOptions extends LongProjectAccess {
  readonly corruptBackup: CorruptFileBackup;
  readonly createOperationId: CreateOperationId;
  /**
   * Gives the time as a string that is stored in the index, where it also serves as the novel's
   * revision.
   */
  now(): string;
}

/** A new novel, ready to be written. */
export interface LongProjectSeed {
  readonly manifest: LongProjectManifest;
  readonly index: LongWorkspaceIndex;
  readonly conversation: Conversation;
  /**
   * Must be present in the index, or `create` refuses the seed. It is checked there but not
   * stored.
   */
  readonly initialDocument: WorkspaceDocumentSelection;
  readonly directories?: readonly string[];
  /** The texts by their paths, without the three records above. */
  readonly files: ReadonlyMap<string, string>;
}

/**
 * Projects and warnings both follow the order of the folder listing, whatever order the folders
 * were opened in.
 */
export interface LongProjectScan {
  readonly projects: readonly LoadedLongProject[];
  /** Novels that the device failed to read or to recover. They are not known to be damaged. */
  readonly unreadableIds: readonly string[];
  /**
   * Ready to be shown to the author. A device failure appears here as well as in `unreadableIds`.
   */
  readonly warnings: readonly string[];
}

/**
 * Names no novel, and one scan adds it at most once, however many damaged intents were counted.
 */
const DAMAGED_INTENT =
  "一部长篇上次的保存没有全部写完，保存记录已损坏并换名保留；作品可以继续编辑，请核对最近改动的章节。";

/**
 * The novels on the device. A typed save writes only the document: writing the index blocks typing,
 * so its timestamps are flushed when idle.
 */
export class LongProjectRepository {
  private readonly options: LongProjectRepositoryOptions;
  /** Also for agents' transactions, which write the same two files through their own intents. */
  readonly records: NovelRecords;
  private readonly structures: LongStructureStorage;
  /** The documents saved since the index's timestamps were last flushed, by novel and path. */
  private readonly pendingTimes = new Map<string, Map<string, WorkspaceDocumentSelection>>();

  constructor(options: LongProjectRepositoryOptions) {
    this.options = options;
    this.records = new NovelRecords(options);
    // It gets the same records object, so that a structure change updates the cache that `load`
    // reads from.
    this.structures = new LongStructureStorage({ ...options, records: this.records });
  }

  async create(seed: LongProjectSeed): Promise<void> {
    // All checks come before the first write, so a seed that is refused leaves nothing on the
    // device. The parsed values, not the seed's own, are what gets stored.
    const manifest = parse(LongProjectManifestSchema, seed.manifest);
    const index = parse(canonicalLongWorkspaceIndexSchema, seed.index);
    const conversation = parse(conversationSchema, seed.conversation);
    // The folder is named after the manifest's id, and `load` puts aside a record whose id differs
    // from it, so a mismatched pair could not be opened again.
    if (manifest.id !== index.bookId) throw new Error("Long project manifest/index mismatch.");
    if (!findLongSelectionReference(manifest, index, seed.initialDocument)) {
      throw new Error("Initial document does not belong to the long project index.");
    }
    const { backend, writer, createOperationId } = this.options;
    // The required files are taken from the index rather than from the seed's texts, so the two
    // can be held against each other. The cache is not filled here: the first load reads the new
    // files.
    await createStagedProject({
      backend,
      writer,
      destination: projectRootPath("long", manifest.id),
      directories: seed.directories ?? [],
      files: seed.files,
      requiredFiles: collectLongWorkspaceFileReferences(index).map(({ path }) => path),
      operationId: createOperationId(),
      jsonFiles: [
        { path: PROJECT_CONVERSATION_FILE, value: conversation, schema: conversationSchema },
        {
          path: manifest.workspaceIndexFile.path,
          value: index,
          schema: canonicalLongWorkspaceIndexSchema,
        },
        { path: PROJECT_MANIFEST_FILE, value: manifest, schema: LongProjectManifestSchema },
      ],
    });
  }

  /**
   * The result may be the cached object that other callers hold too, so it must be copied rather
   * than changed. A record with another novel's id is moved aside and the call rejects.
   */
  load(projectId: string): Promise<LoadedLongProject> {
    return this.records.load(projectId);
  }

  /** Opens the whole novel only when the manifest is invalid or another novel's. */
  async loadManifest(projectId: string): Promise<LongProjectManifest> {
    const path = projectManifestPath("long", projectId);
    try {
      // Reads the manifest by itself, which spares parsing the index when the caller doesn't need
      // it.
      const manifest = await readValidatedJson(
        this.options.backend,
        path,
        LongProjectManifestSchema,
      );
      if (manifest.id === projectId) return manifest;
    } catch (failure) {
      // A device failure goes to the caller as it is. Damaged JSON alone falls through to the full
      // load, so a file that merely couldn't be read isn't handled as an invalid one.
      if (!(failure instanceof InvalidWorkspaceJsonError)) throw failure;
    }
    return (await this.load(projectId)).manifest;
  }

  async readDocument(selection: WorkspaceDocumentSelection): Promise<WorkspaceDocumentSnapshot> {
    const { index, reference } = await this.find(selection);
    // Some documents have no file and are built from the index. The check is for undefined, not
    // for emptiness, so a view that happens to be empty is still returned as a view.
    const view = readLongStructureView(index, selection.documentId);
    const content = view ?? (await this.readText(selection));
    // The time comes from the index and can lag behind the text while a save is waiting to be
    // flushed.
    return { selection, content, updatedAt: reference.updatedAt };
  }

  /** Whether a text that reads as empty should not be: its file is missing, or the index knows of words. */
  async isLostText(selection: WorkspaceDocumentSelection): Promise<boolean> {
    const { index, reference } = await this.find(selection);
    // A view has no file that could be lost.
    if (readLongStructureView(index, selection.documentId) !== undefined) return false;
    // Asks whether an empty text would change the chapter's status. It would if the index has the
    // chapter as written, so an empty reading then contradicts the index.
    if (changesLongBodyStatus(index, reference, "")) return true;
    const path = selectionFilePath(selection);
    // For the remaining documents empty is a valid text, so just a missing file counts as a loss,
    // unless the document may be missing.
    return !canBeMissing(selection) && !(await this.options.backend.exists(path));
  }

  /**
   * Rejects if the index doesn't have the selection. The document's own file is not read.
   */
  async validateDocumentSelection(
    selection: WorkspaceDocumentSelection,
  ): Promise<WorkspaceFileReference> {
    return (await this.find(selection)).reference;
  }

  async writeDocument(selection: WorkspaceDocumentSelection, content: string): Promise<void> {
    const { manifest, index } = await this.load(novelIdOf(selection));
    const reference = referenceIn({ manifest, index }, selection);
    // Refuses views and sealed chapter files before anything is read or written.
    assertLongWorkspaceDocumentWritable(index, selection);
    const stored = await this.readText(selection);
    // An unchanged text causes no write and no pending time, so saving again doesn't make the
    // document look newer.
    if (stored === content) return;
    // An empty reading can also mean that the file is missing, so a lost file is dealt with before
    // the new text is written to its path.
    if (stored === "" && !canBeMissing(selection)) {
      await restoreLostFile(this.options, selectionFilePath(selection));
    }
    // Text and status must not disagree after a crash. With a chapter listed as empty, the first
    // words make this true and go into one transaction with the index; the words after them don't
    // and take the cheaper way below.
    if (changesLongBodyStatus(index, reference, content)) {
      const revised = updateLongDocumentMetadata(index, selection, content, this.options.now());
      await this.records.commit(manifest, revised, [[reference.path, content]]);
      return;
    }
    const path = selectionFilePath(selection);
    // The time is noted after the write has succeeded, so a failed save leaves no pending entry of
    // its own.
    await this.options.writer.write(path, content);
    const pendingTimes =
      this.pendingTimes.get(selection.projectId) ?? new Map<string, typeof selection>();
    // The inner map is keyed by path, so many saves of one document between two flushes leave a
    // single entry with the latest selection.
    this.pendingTimes.set(selection.projectId, pendingTimes.set(path, selection));
  }

  /**
   * A copy of the ids, so a caller can flush the novels one by one while entries are being
   * removed.
   */
  novelsWithPendingTimes(): readonly string[] {
    return [...this.pendingTimes.keys()];
  }

  /** Writes the pending timestamps into the index. Call it when the author is idle. */
  async refreshDocumentTimes(projectId: string): Promise<void> {
    const pendingTimes = this.pendingTimes.get(projectId);
    // Without pending saves the novel isn't even loaded.
    if (!pendingTimes) return;
    // They stay pending until the end: whoever flushes meanwhile must wait for the new revision.
    await this.writeDocumentTimes(projectId, pendingTimes).finally(() =>
      this.pendingTimes.delete(projectId),
    );
  }

  private async writeDocumentTimes(
    projectId: string,
    pendingTimes: ReadonlyMap<string, WorkspaceDocumentSelection>,
  ): Promise<void> {
    const { manifest, index } = await this.load(projectId);
    // One time for the whole batch: documents that are flushed together get the same one.
    const now = this.options.now();
    // Starts as the loaded object itself, so that comparing identities at the end tells whether
    // anything was revised.
    let revised = index;
    for (const [path, selection] of pendingTimes) {
      const reference = findLongSelectionReference(manifest, index, selection);
      if (!reference) continue; // deleted since
      // Reads the text as it is stored now. The pending entry keeps just the selection, not the
      // words that were saved.
      const content = await this.options.backend.read(path);
      // Limits index writes during steady typing: with an index time of 00:00:00.000, a flush at
      // 00:00:59.999 changes nothing and one at 00:01:00.000 does.
      if (longDocumentMetadataIsStale(index, reference, content, now)) {
        // Builds on the previous revision rather than on the loaded index; otherwise each document
        // would discard the time of the one before it.
        revised = updateLongDocumentMetadata(revised, selection, content, now);
      }
    }
    // However many documents were stale, the index is written once, and not at all if none was.
    if (revised !== index) await this.records.commit(manifest, revised);
  }

  async rename(projectId: string, title: string): Promise<void> {
    const { manifest, index } = await this.load(projectId);
    // A new title is a new revision too, though nothing else in the index changes. The commit
    // copies this time into the manifest.
    const updatedAt = nextLongRevision(index.updatedAt, this.options.now());
    // Both records are copied, since the loaded ones are shared with the cache.
    await this.records.commit({ ...manifest, title }, { ...index, updatedAt });
  }

  /**
   * The snapshot carries the revision that the changing calls below expect back.
   */
  loadStructure(projectId: string): Promise<LongStructureSnapshot> {
    return this.structures.load(projectId);
  }

  /**
   * `expectedRevision` is the one the caller's view of the structure was loaded with, and the
   * result is the structure after the change.
   */
  mutateStructure(
    projectId: string,
    expectedRevision: string,
    mutation: LongStructureMutation,
  ): Promise<LongStructureSnapshot> {
    return this.structures.mutate(projectId, expectedRevision, mutation);
  }

  syncWorldbuilding(
    projectId: string,
    expectedRevision: string,
    sourceProjectId: string,
  ): Promise<LongStructureSnapshot> {
    return this.structures.syncWorldbuilding(projectId, expectedRevision, sourceProjectId);
  }

  saveAgentsMd(
    projectId: string,
    expectedRevision: string,
    text: string,
  ): Promise<LongStructureSnapshot> {
    return this.structures.saveAgentsMd(projectId, expectedRevision, text);
  }

  /** Every novel that can be opened; a warning for each that can't. */
  async scan(): Promise<LongProjectScan> {
    const folders = await listWorkFolders(this.options.backend, LONG_PROJECTS_DIRECTORY);
    // Keyed by folder because the opening order differs from the listing. With folders A, B and C
    // and only C cached, C is opened first, yet the result lists A, B, C.
    const outcomes = new Map<string, LoadedLongProject | string | null>();
    const unreadableIds: string[] = [];
    // One folder at a time, which keeps the cached-first order that `forOpeningAll` has arranged.
    for (const root of this.records.forOpeningAll(folders.map(({ path }) => path))) {
      outcomes.set(root, await this.openFolder(root, unreadableIds));
    }
    // A null outcome becomes an empty list here and so disappears from both the projects and the
    // warnings.
    const inOrder = folders.flatMap(({ path }) => outcomes.get(path) ?? []);
    const warnings = inOrder.filter((outcome) => typeof outcome === "string");
    // Asked after all folders have been opened, so this warning stands last.
    if (this.options.transactions.takeDamagedIntents() > 0) warnings.push(DAMAGED_INTENT);
    return {
      unreadableIds,
      projects: inOrder.filter((outcome) => typeof outcome !== "string"),
      warnings,
    };
  }

  /** The novel in a folder, or a warning for the author. Null for a damaged one that they know of. */
  private async openFolder(
    root: string,
    unreadableIds: string[],
  ): Promise<LoadedLongProject | string | null> {
    const name = workspaceBaseName(root);
    try {
      const novel = await this.records.open(projectRootPath("long", name));
      const { id } = novel.manifest;
      // The `await` is needed: without it a rejection from `complete` would pass by the `catch`
      // below, and one bad novel would end the whole scan.
      if (id === name) return await this.records.complete(name, novel);
      // A folder with another novel's id may be a copy that the author made. It is skipped without
      // calling `complete`, which would move its manifest aside.
      return `长篇目录 ${name} 与清单 ID ${id} 不一致，已跳过注册。`;
    } catch (failure) {
      // Comes before the failure is sorted, so a folder with copied texts is neither warned about
      // nor listed as unreadable.
      if (await hasCopiedTexts(this.options.backend, root)) return null;
      // The backend reports device failures as storage errors; damage has other error classes.
      if (failure instanceof QuillmereError) unreadableIds.push(name);
      return withReason(`无法读取长篇作品：${name}`, failure);
    }
  }

  /**
   * A listed file that is missing reads as an empty text, which is why `writeDocument` and
   * `isLostText` look more closely at empty ones.
   */
  private readText(selection: WorkspaceDocumentSelection): Promise<string> {
    return readListedText(this.options.backend, selectionFilePath(selection));
  }

  /**
   * Index and reference come from the same load, so they belong to one revision.
   */
  private async find(selection: WorkspaceDocumentSelection) {
    const novel = await this.load(novelIdOf(selection));
    return { index: novel.index, reference: referenceIn(novel, selection) };
  }
}

/**
 * For these files absence is a normal state, so they are neither restored before a write nor
 * reported as lost.
 */
function canBeMissing({ documentId }: WorkspaceDocumentSelection): boolean {
  return isLongForeshadowingChangesFileId(documentId);
}

/**
 * Guards the paths built from the id: a selection from another type of work fails before any novel
 * is loaded.
 */
function novelIdOf({ workspaceType, projectId }: WorkspaceDocumentSelection): string {
  if (workspaceType !== "long") throw new Error("Expected a long project selection.");
  return projectId;
}

/**
 * For callers that can't go on without the entry. `writeDocumentTimes` searches by itself, because
 * there a document that has gone is skipped.
 */
function referenceIn(
  { manifest, index }: LoadedLongProject,
  selection: WorkspaceDocumentSelection,
) {
  const reference = findLongSelectionReference(manifest, index, selection);
  if (!reference) throw new Error("Document selection is not present in the long project index.");
  return reference;
}
