/*
 * Builds a new index from an old one by adding a record, giving it a position number and filling
 * in the fields that a caller may not choose. The position comes from nextOrder over the siblings,
 * and what counts as a sibling differs by kind: a whole list, or the records under the same
 * parent. The creation function then wraps the finished index as a change, together with the
 * target and the first texts.
 */
import { canonicalChapterFiles } from "@/domain/novels/files/canonical-chapter-files";
import { longStoryPlotBodyFileId } from "@/domain/novels/files/long-files";
import { canonicalCharacterFiles, longReference } from "@/domain/novels/files/long-layout";
import { worldbuildingItem } from "@/domain/novels/files/worldbuilding-files";
import {
  findLongObject,
  type LongObjects,
  withLongObject,
  withLongObjectValues,
} from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { LongWorkspaceDocumentWrite } from "@/domain/proposals/batches/operations";
import type { LongChange } from "@/domain/proposals/planning/long/change";

// Each function adds one object at the end of its group, with the references of its files. Whether
// the objects that it names exist is left to the validation of the resulting index.

type Index = LongWorkspaceIndex;
/**
 * The Derived names are the fields set in this module, so the type keeps callers from passing an
 * order, file reference or commit of their own.
 */
type New<Kind extends keyof LongObjects, Derived extends string> = Omit<LongObjects[Kind], Derived>;
type ListCategory = Extract<LongWorldbuildingCategory, { readonly format: "list" }>;

export function creation(
  index: Index,
  target: LongTarget,
  parentId: string | null = null,
  documentWrites: readonly LongWorkspaceDocumentWrite[] = [],
): LongChange {
  return { index, operation: { kind: "create", target, parentId }, documentWrites };
}

/**
 * Gives undefined both for an unknown id and for a category of another format, so callers report
 * the two cases alike.
 */
export function findListCategory(index: Index, id: string): ListCategory | undefined {
  const category = findLongObject(index, "worldbuilding", id);
  return category?.format === "list" ? category : undefined;
}

/**
 * The item list is rebuilt from the category passed in, not read again from the index. The
 * category must therefore come from this same index, or items added since would be lost.
 */
export function addWorldbuildingItem(
  index: Index,
  { id: categoryId, items }: ListCategory,
  item: New<"worldbuilding_item", "order" | "file">,
  time: string,
): Index {
  const file = worldbuildingItem(categoryId, item.id, time);
  return withLongObjectValues(index, "worldbuilding", categoryId, {
    items: [...items, { ...item, order: nextOrder(items, "order"), file }],
  });
}

export function addCharacter(
  index: Index,
  character: New<"character", "order">,
  time: string,
): Index {
  // Positions count within one character type, so the first character of a type gets 1 however
  // many others exist.
  const siblings = index.characters.filter(({ group }) => group === character.group);
  // The record and its entry in characterFiles are added in one step, so that neither exists
  // without the other.
  return {
    ...withLongObject(index, "character", { ...character, order: nextOrder(siblings, "order") }),
    characterFiles: [...index.characterFiles, canonicalCharacterFiles(character.id, time)],
  };
}

export function addVolume(index: Index, volume: New<"volume", "order">): Index {
  const order = nextOrder(index.plot.volumes, "order");
  return withLongObject(index, "volume", { ...volume, order });
}

export function addArc(index: Index, arc: New<"arc", "order" | "outline">): Index {
  const siblings = index.plot.arcs.filter(({ volumeId }) => volumeId === arc.volumeId);
  return withLongObject(index, "arc", { ...arc, order: nextOrder(siblings, "order"), outline: "" });
}

/**
 * The path comes from the caller, because the two create forms derive it from the id in different
 * ways. The file id is derived here.
 */
export function addStoryPlot(
  index: Index,
  storyPlot: New<"story_plot", "order" | "file">,
  path: string,
  time: string,
): Index {
  const siblings = index.plot.storyPlots.filter(({ arcId }) => arcId === storyPlot.arcId);
  return withLongObject(index, "story_plot", {
    ...storyPlot,
    order: nextOrder(siblings, "order"),
    file: longReference(longStoryPlotBodyFileId(storyPlot.id), path, time),
  });
}

export function addChapter(
  index: Index,
  card: New<"chapter", "narrativeOrder">,
  time: string,
): Index {
  // Numbering restarts in each volume. With chapters 1 and 2 in this volume and 1 to 9 in another,
  // the new card gets 3.
  const siblings = index.plot.chapterCards.filter(({ volumeId }) => volumeId === card.volumeId);
  const narrativeOrder = nextOrder(siblings, "narrativeOrder");
  return {
    ...withLongObject(index, "chapter", { ...card, narrativeOrder }),
    chapters: [...index.chapters, canonicalChapterFiles(card.id, time)],
  };
}

export function addEvent(index: Index, event: New<"event", "storyOrder">): Index {
  // Story order runs across the whole novel, unlike the narrative order of chapters, so all events
  // are siblings.
  const storyOrder = nextOrder(index.plot.storyEvents, "storyOrder");
  return withLongObject(index, "event", { ...event, storyOrder });
}

export function addPlacement(
  index: Index,
  placement: New<"placement", "orderInChapter" | "commitId">,
): Index {
  const siblings = index.plot.narrativePlacements.filter(
    ({ chapterCardId }) => chapterCardId === placement.chapterCardId,
  );
  const orderInChapter = nextOrder(siblings, "orderInChapter");
  // A new placement belongs to no ledger commit yet.
  return withLongObject(index, "placement", { ...placement, orderInChapter, commitId: null });
}

/**
 * As with worldbuilding items, the list is rebuilt from the thread passed in, which must come from
 * this index. A beat starts as planned and without a commit.
 */
export function addBeat(
  index: Index,
  { id: threadId, beats }: LongObjects["foreshadow"],
  beat: New<"beat", "order" | "status" | "commitId">,
): Index {
  const order = nextOrder(beats, "order");
  return withLongObjectValues(index, "foreshadow", threadId, {
    beats: [...beats, { ...beat, order, status: "planned", commitId: null }],
  });
}

/**
 * One above the highest number in use, so gaps stay open: 1, 2 and 5 give 6, and an empty group
 * gives 1. Counting the siblings instead would give 4 here, and for 1 and 3 it would repeat the 3.
 * NoInfer makes the field argument alone decide which property the siblings must have.
 */
function nextOrder<Field extends string>(
  siblings: readonly Readonly<Record<NoInfer<Field>, number>>[],
  field: Field,
): number {
  return siblings.reduce((highest, sibling) => Math.max(highest, sibling[field]), 0) + 1;
}
