/*
 * Turns one requested edit of a book's characters into a new manifest, together with the document
 * references it adds or drops; no file is touched here. An edit first has to match the book's
 * revision, then goes either to the format switch or to the item edits. Both routes return a
 * CharacterEdit, which revisedBook merges into the book and validates. Structure and document list
 * change in the same step, because the schema rejects a structure that names an unlisted document.
 * What the author can act on is refused with a QuillmereError, while a broken precondition throws
 * a plain Error.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { inOrder, type MoveDirection, moved } from "@/domain/core/lists/in-order";
import type { BookType, WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import { checkedTitle, newDocument, numbered, refusal, revisedBook, withDocument } from "./edits";
import {
  type BookCharacterItem,
  type BookCharacterStructure,
  type BookProjectManifest,
  MAX_BOOK_CHARACTER_DOCUMENTS,
} from "./manifest";

/** What the author edits when they work on the characters of a book. */
export interface BookCharacterStructureSnapshot {
  readonly projectId: string;
  readonly workspaceType: BookType;
  readonly revision: number;
  readonly structure: BookCharacterStructure;
}

type ItemMutation =
  | { readonly type: "create-item"; readonly title: string }
  | { readonly type: "update-item"; readonly itemId: string; readonly title: string }
  | { readonly type: "move-item"; readonly itemId: string; readonly direction: MoveDirection }
  | { readonly type: "delete-item"; readonly itemId: string };

export type BookCharacterStructureMutation =
  { readonly type: "set-format"; readonly format: BookCharacterStructure["format"] } | ItemMutation;

export interface BookCharacterMutationContext {
  /**
   * Becomes the book's updatedAt, and the time stamped on documents that are added or retitled.
   */
  readonly now: string;
  /** Fresh ids for a new item and its document. */
  readonly createIds?: () => { readonly itemId: string; readonly documentId: string };
  /** Whether the one character text holds anything that a list must take over. */
  readonly sourceTextHasContent?: boolean;
}

export interface BookCharacterMutationResult {
  readonly manifest: BookProjectManifest;
  /**
   * Present only when the edit added an item.
   */
  readonly createdDocument?: WorkspaceDocumentReference;
  readonly deletedDocuments: readonly WorkspaceDocumentReference[];
}

/**
 * Sorts the items, because the schema asks for distinct order values but not for a sorted array.
 */
export function toBookCharacterStructureSnapshot(
  manifest: BookProjectManifest,
): BookCharacterStructureSnapshot {
  const structure = manifest.characterStructure;
  return {
    projectId: manifest.id,
    workspaceType: manifest.bookType,
    revision: manifest.revision,
    structure:
      structure.format === "list" ? { ...structure, items: inOrder(structure.items) } : structure,
  };
}

/** Applies one edit of the characters; fails when the book's revision has changed. */
export function applyBookCharacterStructureMutation(
  manifest: BookProjectManifest,
  expectedRevision: number,
  mutation: BookCharacterStructureMutation,
  context: BookCharacterMutationContext,
): BookCharacterMutationResult {
  // Comes before the no-op check below, so a stale editor is told so even when its switch would
  // change nothing.
  if (manifest.revision !== expectedRevision) {
    throw new QuillmereError("busy", "人物结构已在其他操作中更新，请刷新后重试。");
  }
  // Hands back the same manifest object, with no new revision and no new updatedAt.
  if (mutation.type === "set-format" && mutation.format === manifest.characterStructure.format) {
    return { manifest, deletedDocuments: [] };
  }
  const edit =
    mutation.type === "set-format"
      ? inOtherFormat(manifest, context)
      : withEditedItems(manifest, mutation, context);
  const { characterStructure, documents, createdDocument, deletedDocuments = [] } = edit;
  return {
    manifest: revisedBook(manifest, context.now, { characterStructure, documents }),
    ...(createdDocument && { createdDocument }),
    deletedDocuments,
  };
}

type Documents = BookProjectManifest["documents"];
type CharacterList = Extract<BookCharacterStructure, { format: "list" }>;

/**
 * Structure and documents are complete replacements for the manifest's fields, not differences.
 */
interface CharacterEdit {
  readonly characterStructure: BookCharacterStructure;
  readonly documents: Documents;
  readonly createdDocument?: WorkspaceDocumentReference;
  readonly deletedDocuments?: Documents;
}

function inOtherFormat(
  { characterStructure, documents }: BookProjectManifest,
  context: BookCharacterMutationContext,
): CharacterEdit {
  return characterStructure.format === "text"
    ? listFromText(characterStructure.documentId, documents, context)
    : textFromList(characterStructure, documents, context.now);
}

/** The text's document becomes the overview, and what it held moves into a first item. */
function listFromText(
  documentId: string,
  documents: Documents,
  context: BookCharacterMutationContext,
): CharacterEdit {
  // Id and path stay the same, so the overview goes on using the text's file.
  const overview = { ...documentOf(documentId, documents), title: "概览", updatedAt: context.now };
  const list: CharacterList = { format: "list", overviewDocumentId: documentId, items: [] };
  const renamed = withDocument(documents, overview);
  // An undefined flag counts as no content: the list then starts empty and needs no ids.
  if (!context.sourceTextHasContent) return { characterStructure: list, documents: renamed };

  assertDocumentLimit(documents);
  return withNewItem(
    list,
    renamed,
    "人物设定",
    context,
    "Converting character text requires stable ids.",
  );
}

/** The overview becomes the one text; the caller has joined the items into it. */
function textFromList(
  { overviewDocumentId, items }: CharacterList,
  documents: Documents,
  now: string,
): CharacterEdit {
  const text = { ...documentOf(overviewDocumentId, documents), title: "人物设计", updatedAt: now };
  const itemDocumentIds = new Set(items.map(({ documentId }) => documentId));
  const deletedDocuments = documents.filter(({ id }) => itemDocumentIds.has(id));
  // The set holds one id per item document, so a smaller count means that an item names an
  // unlisted document. With three ids and two matches the switch stops here, before anything is
  // dropped.
  if (deletedDocuments.length !== itemDocumentIds.size) {
    throw new Error("Character item document is missing from the manifest.");
  }
  return {
    characterStructure: { format: "text", documentId: overviewDocumentId },
    documents: withDocument(documents, text).filter(({ id }) => !itemDocumentIds.has(id)),
    deletedDocuments,
  };
}

function withEditedItems(
  { characterStructure, documents }: BookProjectManifest,
  mutation: ItemMutation,
  context: BookCharacterMutationContext,
): CharacterEdit {
  if (characterStructure.format === "text") throw refusal("人物条目操作仅适用于条目样式。");
  // Sorting first makes array position agree with order, which moving and renumbering both rely
  // on.
  const items = inOrder(characterStructure.items);
  // Renumbers whatever it is given: deleting the second of three items leaves orders 1 and 3,
  // which become 1 and 2.
  const listOf = (edited: readonly BookCharacterItem[]): CharacterList => ({
    ...characterStructure,
    items: numbered(edited),
  });

  if (mutation.type === "create-item") {
    assertDocumentLimit(documents);
    const title = freeTitle(mutation.title, items);
    // The list is renumbered before the item is appended, so that length + 1 is a free order
    // value. Orders 2 and 5 become 1 and 2, and the new item gets 3.
    return withNewItem(
      listOf(items),
      documents,
      title,
      context,
      "Creating a character item requires stable ids.",
    );
  }

  const item = items.find(({ id }) => id === mutation.itemId);
  if (!item) throw refusal("人物条目已删除或不存在。");
  const others = items.filter((other) => other !== item);

  switch (mutation.type) {
    case "update-item": {
      // Compared with the other items only, so an item may keep its title or change just its case.
      const title = freeTitle(mutation.title, others);
      const document = documentOf(item.documentId, documents);
      return {
        characterStructure: listOf(
          items.map((other) => (other === item ? { ...item, title } : other)),
        ),
        documents: withDocument(documents, { ...document, title, updatedAt: context.now }),
      };
    }
    case "move-item": {
      // The swapped entries still carry their old order values, 2 before 1 for instance, until
      // listOf renumbers them.
      const reordered = moved(items, item, mutation.direction);
      if (!reordered) throw refusal("人物条目已经位于列表边界。");
      return { characterStructure: listOf(reordered), documents };
    }
    case "delete-item": {
      const deleted = documentOf(item.documentId, documents);
      return {
        characterStructure: listOf(others),
        documents: documents.filter((document) => document !== deleted),
        deletedDocuments: [deleted],
      };
    }
  }
}

function withNewItem(
  list: CharacterList,
  documents: Documents,
  title: string,
  { now, createIds }: BookCharacterMutationContext,
  missingIds: string,
): CharacterEdit {
  // Checked only when an item is really added, so other edits can leave createIds out.
  if (!createIds) throw new Error(missingIds);
  const { itemId, documentId } = createIds();
  const item = { id: itemId, title, order: list.items.length + 1, documentId };
  // The path is built from the item's id and not its title, so renaming an item never moves its
  // file.
  const createdDocument = newDocument(documentId, title, `stages/characters/${itemId}.md`, now);
  return {
    characterStructure: { ...list, items: [...list.items, item] },
    documents: [...documents, createdDocument],
    createdDocument,
  };
}

function assertDocumentLimit(documents: Documents): void {
  // Reaching the limit is already too many, since the caller is about to add one: 4095 documents
  // pass and 4096 do not.
  if (documents.length >= MAX_BOOK_CHARACTER_DOCUMENTS) {
    throw refusal("作品文件数量已达上限，无法新建人物条目。");
  }
}

function freeTitle(wanted: string, others: readonly BookCharacterItem[]): string {
  const title = checkedTitle(wanted, "人物条目名称不能为空，且最多 256 字。");
  // The schema compares item titles without case as well. Catching “ANN” beside “Ann” here gives
  // the author a message that names the title, before validation would fail.
  const caseless = title.toLowerCase();
  if (others.some((other) => other.title.toLowerCase() === caseless)) {
    throw refusal(`人物条目“${title}”已经存在。`);
  }
  return title;
}

function documentOf(documentId: string, documents: Documents): WorkspaceDocumentReference {
  const document = documents.find(({ id }) => id === documentId);
  // A plain Error, because the manifest schema already requires each referenced document to be
  // listed.
  if (!document) throw new Error("Character document is missing from the manifest.");
  return document;
}
