import {
  applyBookCharacterStructureMutation,
  type BookCharacterMutationResult,
  type BookCharacterStructureMutation,
  type BookCharacterStructureSnapshot,
  toBookCharacterStructureSnapshot,
} from "@/domain/books/character-mutations";
import type { BookProjectManifest } from "@/domain/books/manifest";
import {
  applyBookPlotStructureMutation,
  type BookPlotStructureMutation,
  type BookPlotStructureSnapshot,
  toBookPlotStructureSnapshot,
} from "@/domain/books/plot-mutations";
import { QuillmereError } from "@/domain/core/app-error";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import type { BookType, WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { type BookStructureFiles, bookPath, commitStructureChange } from "./structure-change";

export interface BookStructureOptions extends BookStructureFiles {
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** Loads and edits the plot stages and the character structure of a short story or script. */
export class BookStructureRepository {
  private readonly options: BookStructureOptions;
  private mutationSequence = 0;

  constructor(options: BookStructureOptions) {
    this.options = options;
  }

  async loadPlot(type: BookType, projectId: string): Promise<BookPlotStructureSnapshot> {
    return toBookPlotStructureSnapshot(await this.options.manifests.load(type, projectId));
  }

  async mutatePlot(
    type: BookType,
    projectId: string,
    expectedRevision: number,
    mutation: BookPlotStructureMutation,
  ): Promise<BookProjectManifest> {
    const before = await this.options.manifests.load(type, projectId);
    const { manifest, createdDocument, deletedDocument } = applyBookPlotStructureMutation(
      before,
      expectedRevision,
      mutation,
      { now: this.options.now(), createIds: () => this.nextPlotIds() },
    );
    return commitStructureChange(this.options, {
      before,
      after: manifest,
      texts: createdDocument ? [{ document: createdDocument, text: "" }] : [],
      dropped: deletedDocument ? [deletedDocument] : [],
    });
  }

  async loadCharacter(type: BookType, projectId: string): Promise<BookCharacterStructureSnapshot> {
    return toBookCharacterStructureSnapshot(await this.options.manifests.load(type, projectId));
  }

  async mutateCharacter(
    type: BookType,
    projectId: string,
    expectedRevision: number,
    mutation: BookCharacterStructureMutation,
  ): Promise<BookProjectManifest> {
    const before = await this.options.manifests.load(type, projectId);
    const mutate = (sourceTextHasContent = false) =>
      applyBookCharacterStructureMutation(before, expectedRevision, mutation, {
        now: this.options.now(),
        createIds: () => this.nextCharacterIds(),
        sourceTextHasContent,
      });
    const { format } = before.characterStructure;
    if (mutation.type === "set-format" && mutation.format !== format) {
      return format === "text" ? this.textToList(before, mutate) : this.listToText(before, mutate);
    }
    const { manifest, createdDocument, deletedDocuments } = mutate();
    if (manifest === before) return before; // it has the wanted format already
    return commitStructureChange(this.options, {
      before,
      after: manifest,
      texts: createdDocument ? [{ document: createdDocument, text: "" }] : [],
      dropped: deletedDocuments,
    });
  }

  /** The text moves into a first item, and its document is the overview from then on. */
  private async textToList(
    before: BookProjectManifest,
    mutate: (sourceTextHasContent: boolean) => BookCharacterMutationResult,
  ): Promise<BookProjectManifest> {
    const overview = overviewOf(before);
    const text = await this.read(before, overview);
    const { manifest, createdDocument } = mutate(text.trim() !== "");
    await commitStructureChange(this.options, {
      before,
      after: manifest,
      texts: createdDocument ? [{ document: createdDocument, text }] : [],
      dropped: [],
    });
    // Cleared last, so that a crash leaves the text twice rather than not at all.
    try {
      await this.options.writer.write(bookPath(before, overview), "");
    } catch (failure) {
      await this.returnToText(before, overview, text, createdDocument).catch(() => {});
      throw failure;
    }
    return manifest;
  }

  /** In this order, so that a text is deleted only after the structure shows it elsewhere. */
  private async returnToText(
    before: BookProjectManifest,
    overview: WorkspaceDocumentReference,
    text: string,
    item: WorkspaceDocumentReference | undefined,
  ): Promise<void> {
    const { backend, writer, manifests } = this.options;
    await writer.write(bookPath(before, overview), text);
    await manifests.write(before);
    if (item) await backend.delete(bookPath(before, item));
  }

  /** Merges the texts of all items into the overview. */
  private async listToText(
    before: BookProjectManifest,
    mutate: () => BookCharacterMutationResult,
  ): Promise<BookProjectManifest> {
    const overview = overviewOf(before);
    const former = await this.read(before, overview);
    const text = mergeCharacterText(former, await this.readCharacterItems(before));
    const { manifest, deletedDocuments } = mutate();
    return commitStructureChange(this.options, {
      before,
      after: manifest,
      texts: [{ document: overview, text, former }],
      dropped: deletedDocuments,
    });
  }

  private readCharacterItems(manifest: BookProjectManifest): Promise<readonly CharacterText[]> {
    const { structure } = toBookCharacterStructureSnapshot(manifest);
    const items = structure.format === "list" ? structure.items : [];
    return Promise.all(
      items.map(async ({ id, title, documentId }) => {
        const document = documentOf(manifest, documentId, `人物条目 ${id} 缺少文件。`);
        return { title, text: await this.read(manifest, document) };
      }),
    );
  }

  private read(manifest: BookProjectManifest, document: WorkspaceDocumentReference) {
    return this.options.backend.read(bookPath(manifest, document));
  }

  private nextPlotIds() {
    const token = this.nextMutationToken();
    return {
      stageId: createWorkspaceStableId("stage", token),
      documentId: createWorkspaceStableId("doc", token),
    };
  }

  private nextCharacterIds() {
    const token = this.nextMutationToken();
    return {
      itemId: createWorkspaceStableId("character", token),
      documentId: createWorkspaceStableId("doc", token),
    };
  }

  private nextMutationToken(): string {
    this.mutationSequence += 1;
    const token = `${this.options.createOperationId()}_${this.mutationSequence.toString(36)}`;
    const plain = token.toLowerCase().replace(/[^a-z0-9_-]/g, "-");
    return plain.replace(/^[_-]+/, "").slice(0, 110);
  }
}

function overviewOf(manifest: BookProjectManifest): WorkspaceDocumentReference {
  const structure = manifest.characterStructure;
  const id = structure.format === "text" ? structure.documentId : structure.overviewDocumentId;
  return documentOf(manifest, id, "人物结构缺少人物概览文件。");
}

function documentOf(
  { documents }: BookProjectManifest,
  documentId: string,
  missing: string,
): WorkspaceDocumentReference {
  const document = documents.find(({ id }) => id === documentId);
  if (!document) throw new QuillmereError("storage", missing);
  return document;
}

interface CharacterText {
  readonly title: string;
  readonly text: string;
}

function mergeCharacterText(overview: string, items: readonly CharacterText[]): string {
  const written = overview.trim() === "" ? items : [{ title: "概览", text: overview }, ...items];
  return written.map(({ title, text }) => `# ${title}\n\n${text.trim()}`.trim()).join("\n\n");
}
