/*
 * Translates a book between the local manifest and the portable form that devices exchange. Both
 * directions lean on the identity, which holds the map from local to portable ids and the portable
 * book as last synced, and both return a new identity to be used next time. Export gives documents
 * the portable ids of their owners; import reverses that map and derives stable ids for objects it
 * doesn't know. Input and result are parsed by schema on either side.
 */
import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { inOrder } from "@/domain/core/lists/in-order";
import { parse, safeParse } from "@/domain/core/schema";
import { canonicalFile } from "@/domain/sync/canonical-json";
import { SyncItemValidationError } from "@/domain/sync/errors";
import {
  CHARACTER_DESIGN_ID,
  PORTABLE_STAGE_TITLE_MAX_LENGTH,
  type PortableBook,
  type PortableLinks,
  portableBookSchema,
  portableLinksSchema,
  sectionBodyId,
  sectionCharacterStateId,
} from "@/domain/sync/portable-book";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import {
  bookIdentity,
  DESKTOP_BOOK_MANIFEST,
  mobileId,
  SYNC_BOOK_IDENTITY,
  type SyncBookIdentity,
} from "./book-identity";

/** Converts a manifest and the work's library bindings to the portable book that sync exchanges. */
export function exportSyncBook(
  localManifest: unknown,
  identity?: SyncBookIdentity | null,
  bindings?: unknown,
): { readonly manifest: PortableBook; readonly identity: SyncBookIdentity } {
  const book = parse(bookProjectManifestSchema, localManifest);
  // Runs before the portable schema, so the author gets a message that names the stage instead of
  // a general parse error.
  assertStagesPortable(book);
  const toPortable = portableIdsOf(book, identity);
  // Changes the id and nothing else; an id without a mapping passes through as it is.
  const portable = <T extends { readonly id: string }>(item: T) => ({
    ...item,
    id: toPortable.get(item.id) ?? item.id,
  });
  const { characterStructure: characters, draft } = book;

  // The last synced source is spread first, so fields unknown to the local manifest survive while
  // those listed after it overwrite the old values. Moving the spread to the end would send stale
  // content.
  const manifest = parse(portableBookSchema, {
    ...identity?.source,
    schemaVersion: 4,
    revision: book.revision,
    kind: book.kind,
    id: identity?.portableId ?? book.id,
    title: book.title,
    createdAt: book.createdAt,
    updatedAt: book.updatedAt,
    bookType: book.bookType,
    genre: book.genre,
    status: book.status,
    ...linksIn(bindings, identity),
    documents: book.documents.map(portable),
    characterStructure:
      characters.format === "text"
        ? { format: "text" }
        : {
            format: "list",
            items: characters.items.map(({ documentId: _, ...item }) => portable(item)),
          },
    plotStages: inOrder(book.plotStages).map(({ order: _, documentId: __, ...stage }) =>
      portable(stage),
    ),
    draft: {
      ...draft,
      sections: inOrder(draft.sections).map(({ order: _, ...section }) => ({
        ...portable(section),
        body: portable(section.body),
        characterState: portable(section.characterState),
      })),
    },
  });
  // The new manifest becomes the source of the next identity, so links given as bindings now are
  // remembered for exports without bindings.
  return { manifest, identity: bookIdentity(book.id, toPortable, manifest) };
}

/**
 * Converts a portable book to a manifest, keeping the ids that the work already has. The
 * texts are not among the files: they lie under the same paths everywhere.
 */
export function importSyncBook(
  portableManifest: unknown,
  identity?: SyncBookIdentity | null,
  current?: Pick<BookProjectManifest, "revision"> | null,
): {
  readonly manifest: BookProjectManifest;
  readonly identity: SyncBookIdentity;
  /**
   * Contents by file name: the manifest, the identity and the portable book as received.
   */
  readonly files: Readonly<Record<string, string>>;
} {
  const book = parse(portableBookSchema, portableManifest);
  const { characterStructure: characters, draft } = book;
  const toPortable = new Map(Object.entries(identity?.toPortable ?? {}));
  // The reverse map needs the kind in its key, because a stage and its document share one portable
  // id. With stage_plot and doc_plot both mapped to "stage_plot", the keys are "stage:stage_plot"
  // and "doc:stage_plot".
  const known = new Map(Array.from(toPortable, ([own, id]) => [`${kindOf(own)}:${id}`, own]));
  // Also records the pair in toPortable, so calling it has an effect beyond its result: ids first
  // met here reach the next identity.
  const ownId = (kind: string, id: string) => {
    const own = known.get(`${kind}:${id}`) ?? mobileId(kind, id);
    toPortable.set(own, id);
    return own;
  };
  const own = <T extends { readonly id: string }>(kind: string, item: T) => ({
    ...item,
    id: ownId(kind, item.id),
  });
  // The document of this id in book.documents goes through the same lookup, so the structure and
  // the document list agree on one local id.
  const characterDesign = ownId("doc", CHARACTER_DESIGN_ID);

  // The revision goes one above the current local one, or above the portable one when there is
  // none: current 7 gives 8, whatever the portable book says. Order comes from array position,
  // counted from 1.
  const manifest = parse(bookProjectManifestSchema, {
    schemaVersion: 1,
    revision: (current?.revision ?? book.revision) + 1,
    kind: book.kind,
    id: identity?.projectId ?? mobileId(book.bookType === "short" ? "book" : "script", book.id),
    title: book.title,
    bookType: book.bookType,
    genre: book.genre,
    status: book.status,
    createdAt: book.createdAt,
    updatedAt: book.updatedAt,
    characterStructure:
      characters.format === "text"
        ? { format: "text", documentId: characterDesign }
        : {
            format: "list",
            overviewDocumentId: characterDesign,
            items: characters.items.map((item) => ({
              ...own("character", item),
              documentId: ownId("doc", item.id),
            })),
          },
    plotStages: book.plotStages.map((stage, at) => ({
      ...own("stage", stage),
      order: at + 1,
      documentId: ownId("doc", stage.id),
    })),
    documents: book.documents.map((document) => own("doc", document)),
    draft: {
      ...draft,
      sections: draft.sections.map((section, at) => ({
        ...own("section", section),
        order: at + 1,
        body: own("doc", section.body),
        characterState: own("doc", section.characterState),
      })),
    },
  });

  // Must follow the building of the manifest, which fills toPortable. Entries of objects that are
  // gone stay in the map, so they get their old ids if they come back.
  const nextIdentity = bookIdentity(manifest.id, toPortable, book);
  const files = {
    [PROJECT_MANIFEST_FILE]: canonicalFile(manifest),
    [SYNC_BOOK_IDENTITY]: canonicalFile(nextIdentity),
    [DESKTOP_BOOK_MANIFEST]: canonicalFile(book),
  };
  return { manifest, identity: nextIdentity, files };
}

/** The book is whole, but other devices couldn't take it. */
export class UnportableBookError extends SyncItemValidationError {}

/** The structure dialog allows stages that the portable book doesn't, so say which one to change. */
function assertStagesPortable({ plotStages }: BookProjectManifest): void {
  const most = PORTABLE_STAGE_TITLE_MAX_LENGTH;
  // A title of exactly the maximum length passes. The first offending stage ends the search, so
  // several are reported one at a time.
  const stage = plotStages.find(({ title, description }) => !description || title.length > most);
  if (!stage) return;
  // A stage with both faults is reported for its missing description.
  const fault = stage.description ? `的名称超过 ${most} 字` : "还没有填写说明";
  throw new UnportableBookError(
    [PROJECT_MANIFEST_FILE],
    `剧情结构“${stage.title}”${fault}，此作品暂不能同步；请在“结构管理”中修改后重试。`,
  );
}

/** What was never synced keeps its own id; documents are named after their owners. */
function portableIdsOf(
  { characterStructure: characters, plotStages, documents, draft }: BookProjectManifest,
  identity: SyncBookIdentity | null | undefined,
): ReadonlyMap<string, string> {
  const ids = new Map(Object.entries(identity?.toPortable ?? {}));
  // Keeps a mapping that exists and otherwise records the id as its own portable id.
  const portableId = (own: string) => {
    const id = ids.get(own) ?? own;
    ids.set(own, id);
    return id;
  };

  // Has to come first: the loops below overwrite the entries of documents that have an owner. Here
  // doc_plot maps to itself, then stage_plot claims it and it leaves as "stage_plot".
  for (const { id } of documents) portableId(id);
  for (const { id, documentId } of plotStages) ids.set(documentId, portableId(id));
  // Both ids are built from the section's portable id, as in "draft-section:section_1:body", so
  // they stay the same on devices with other local ids.
  for (const { id, body, characterState } of draft.sections) {
    ids.set(body.id, sectionBodyId(portableId(id)));
    ids.set(characterState.id, sectionCharacterStateId(portableId(id)));
  }
  if (characters.format === "text") {
    ids.set(characters.documentId, CHARACTER_DESIGN_ID);
  } else {
    // The overview takes the same fixed id as the single text does in the other format, so
    // switching formats doesn't rename that document.
    ids.set(characters.overviewDocumentId, CHARACTER_DESIGN_ID);
    for (const { id, documentId } of characters.items) ids.set(documentId, portableId(id));
  }
  return ids;
}

const NO_LINKS: PortableLinks = {
  linkedMaterialIdsByKind: { character: [], gimmick: [], plot: [], draft: [], other: [] },
  linkedSkillIdsByKind: { general: [], plot: [], style: [], other: [] },
};

/**
 * Without bindings, the links of the last sync are sent again, or empty lists for a book that was
 * never synced.
 */
function linksIn(bindings: unknown, identity: SyncBookIdentity | null | undefined): PortableLinks {
  if (bindings === undefined || bindings === null) {
    const { linkedMaterialIdsByKind, linkedSkillIdsByKind } = identity?.source ?? NO_LINKS;
    // Picks the two fields by name, because source is a whole book and the result is spread over
    // newer values.
    return { linkedMaterialIdsByKind, linkedSkillIdsByKind };
  }
  const links = safeParse(portableLinksSchema, bindings);
  // Bindings that are present but unreadable stop the export; falling back would send old links as
  // if they were current.
  if (!links.success) throw new Error("本机资源绑定无法完整读取。");
  return links.output;
}

/**
 * Takes what precedes the first underscore: "stage_import_ab12" gives "stage". Local ids must
 * therefore start with their kind, and a kind can't contain an underscore.
 */
function kindOf(ownId: string): string {
  return ownId.slice(0, ownId.indexOf("_"));
}
