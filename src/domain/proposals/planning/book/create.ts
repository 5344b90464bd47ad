/*
 * Plans the creation of a character, plot stage or draft section in a book, without changing the
 * manifest it is given. Each creator makes document references, inserts the item at its place in a
 * sorted list and hands the new manifest with its writes to one shared builder. That builder
 * derives the operations and impact targets from the writes, so the three always agree.
 */
import type { AgentCreateIntent } from "@/domain/agent/tools/create-intents";
import { newDocument, numbered } from "@/domain/books/edits";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { inOrder } from "@/domain/core/lists/in-order";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { BookDocumentWrite } from "@/domain/proposals/book-batch";
import { newDocumentWrite } from "@/domain/proposals/changes";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { BookChange } from "./change";
import { characterStateTitle } from "./locations";

type CreateOf<Entity> = Extract<AgentCreateIntent, { readonly entity: Entity }>;
type NewReference = (title: string, path: string) => WorkspaceDocumentReference;

export function planBookCreate(
  manifest: BookProjectManifest,
  intent: AgentCreateIntent,
  createId: PlanningContext["createId"],
  time: string,
): BookChange {
  // Binds the id source and the time once, so that the creators supply only a title and a path.
  const reference: NewReference = (title, path) => newDocument(createId("doc"), title, path, time);
  switch (intent.entity) {
    case "character":
      return createCharacter(manifest, intent, reference);
    case "plot_stage":
      return createPlotStage(manifest, intent, reference);
    case "draft_section":
      return createSection(manifest, intent, reference, time);
    default:
      throw new Error("Expected a book entity.");
  }
}

function createCharacter(
  manifest: BookProjectManifest,
  { provisionalId: id, title, afterId, initialContent = "" }: CreateOf<"character">,
  reference: NewReference,
): BookChange {
  const { characterStructure: characters, documents, bookType: workspaceType } = manifest;
  // Only the list format has items to insert into; in text format the characters share one
  // document.
  if (characters.format !== "list") throw new Error("人物文本模式不能创建独立人物条目。");
  const document = reference(title, `stages/characters/${id}.md`);
  // The zero is provisional: insertBookItemAfter runs the list through numbered once the item is
  // in place.
  const item = { id, title, order: 0, documentId: document.id };
  const items = insertBookItemAfter(characters.items, afterId, item);
  return created(
    {
      ...manifest,
      characterStructure: { ...characters, items },
      documents: [...documents, document],
    },
    [newDocumentWrite({ workspaceType, kind: "character", id }, title, initialContent)],
  );
}

function createPlotStage(
  manifest: BookProjectManifest,
  { provisionalId: id, title, description, afterId, initialContent = "" }: CreateOf<"plot_stage">,
  reference: NewReference,
): BookChange {
  const { documents, bookType: workspaceType } = manifest;
  const document = reference(title, `stages/${id}.md`);
  // A new stage starts enabled, and its text is reached through documentId, so the document must
  // be added to the manifest in the same step.
  const stage = { id, title, description, enabled: true, order: 0, documentId: document.id };
  const plotStages = insertBookItemAfter(manifest.plotStages, afterId, stage);
  return created({ ...manifest, plotStages, documents: [...documents, document] }, [
    newDocumentWrite({ workspaceType, kind: "plot_stage", id }, title, initialContent),
  ]);
}

function createSection(
  manifest: BookProjectManifest,
  intent: CreateOf<"draft_section">,
  reference: NewReference,
  time: string,
): BookChange {
  const { provisionalId: id, title, initialContent = "", initialCharacterState = "" } = intent;
  const stateTitle = characterStateTitle(title);
  // A section carries its two references itself, so unlike a character or stage it adds nothing to
  // manifest.documents.
  const sections = insertBookItemAfter(manifest.draft.sections, intent.afterId, {
    id,
    title,
    order: 0,
    wordCountRequirement: intent.wordCountRequirement,
    body: reference(title, `stages/draft/${id}.body.md`),
    characterState: reference(stateTitle, `stages/draft/${id}.state.md`),
    createdAt: time,
    updatedAt: time,
  });
  const section = { workspaceType: manifest.bookType, kind: "draft_section", id } as const;
  // Both files are written even when the intent gives no content, because the section already
  // refers to both; missing content becomes an empty string.
  return created({ ...manifest, draft: { ...manifest.draft, sections, updatedAt: time } }, [
    newDocumentWrite({ ...section, document: "body" }, title, initialContent),
    newDocumentWrite(
      { ...section, document: "character_state" },
      stateTitle,
      initialCharacterState,
    ),
  ]);
}

/** Sorts first: an accepted move changes the numbers and leaves the stored sequence as it was. */
function insertBookItemAfter<T extends { readonly id: string; readonly order: number }>(
  items: readonly T[],
  afterId: string | null,
  item: T,
): readonly T[] {
  // The id is also part of the file path, so a second item with the same id would point to the
  // same file.
  if (items.some(({ id }) => id === item.id)) throw new Error("创建 ID 与现有结构冲突。");
  const sorted = inOrder(items);
  // Null means the end of the list, not its start.
  if (afterId === null) return numbered([...sorted, item]);
  const predecessor = sorted.findIndex(({ id }) => id === afterId);
  // Without this check the -1 of a failed search would insert the item at index 0, silently making
  // it the first.
  if (predecessor < 0) throw new Error("创建位置 after_id 不存在。");
  // With a, b, c and afterId a, the predecessor is 0 and the item goes in at index 1: a, new, b,
  // c.
  return numbered(sorted.toSpliced(predecessor + 1, 0, item));
}

/**
 * Yields one operation and one impact target per write, so a new section appears as two creations,
 * its body and its character state.
 */
function created(manifest: BookProjectManifest, writes: readonly BookDocumentWrite[]): BookChange {
  return {
    manifest,
    operations: writes.map(({ target, title }) => ({ kind: "create", target, title })),
    documentWrites: writes,
    impactTargets: writes.map(({ target, title }) => ({ target, title, effect: "create" })),
  };
}
