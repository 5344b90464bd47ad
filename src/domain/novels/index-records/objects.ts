/*
 * Reads and edits the objects of a novel's index by kind and id, so that callers need not know
 * where each kind is kept. The exported functions look the kind up in `LISTS`: `all` gives the
 * objects to read, and `change` hands the stored list to an edit and returns an index that holds
 * the result. Items and beats sit inside categories and threads, so for them `change` goes through
 * the parent's list and runs the edit on the list of each parent. Parts that an edit leaves alone
 * keep their identity, and callers compare indexes with `===` to learn whether anything changed.
 */
import { changeEach, keepOnly, withValues } from "@/domain/novels/changes/kept-parts";
import type { LongCharacter } from "@/domain/novels/characters";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";

/** The objects of a novel's index, by the kind under which agents address them. */
export interface LongObjects {
  readonly worldbuilding: LongWorldbuildingCategory;
  /**
   * Categories of another format have no `items`, so the type is taken from the list variant of
   * the union.
   */
  readonly worldbuilding_item: Extract<
    LongWorldbuildingCategory,
    { format: "list" }
  >["items"][number];
  readonly character: LongCharacter;
  readonly volume: LongPlot["volumes"][number];
  readonly arc: LongPlot["arcs"][number];
  readonly story_plot: LongPlot["storyPlots"][number];
  readonly chapter: LongPlot["chapterCards"][number];
  readonly event: LongPlot["storyEvents"][number];
  readonly connection: LongPlot["eventConnections"][number];
  readonly placement: LongPlot["narrativePlacements"][number];
  readonly foreshadow: LongPlot["foreshadowing"][number];
  readonly beat: LongForeshadowingBeat;
}
export type LongObjectKind = keyof LongObjects;

/** All objects of a kind; items and beats in the order of their categories and threads. */
export function longObjects<K extends LongObjectKind>(
  index: LongWorkspaceIndex,
  kind: K,
): readonly LongObjects[K][] {
  return LISTS[kind].all(index);
}

export function findLongObject<K extends LongObjectKind>(
  index: LongWorkspaceIndex,
  kind: K,
  id: string,
): LongObjects[K] | undefined {
  // Nested kinds are flattened before the search, so an id is found without naming its parent. An
  // unknown id gives undefined.
  return longObjects(index, kind).find((object) => object.id === id);
}

/** The index with these values in one object. Everything else keeps its identity. */
export function withLongObjectValues<K extends LongObjectKind>(
  index: LongWorkspaceIndex,
  kind: K,
  id: string,
  values: Partial<LongObjects[K]>,
): LongWorkspaceIndex {
  // An id that matches nothing is no error here: each object is passed through as it is. Callers
  // that need the object to exist look it up first.
  return LISTS[kind].change(index, (objects) =>
    changeEach(objects, (object) => (object.id === id ? withValues(object, values) : object)),
  );
}

/** Items and beats have one list for each parent: they are added by changing that parent. */
export function withLongObject<K extends Exclude<LongObjectKind, "worldbuilding_item" | "beat">>(
  index: LongWorkspaceIndex,
  kind: K,
  object: LongObjects[K],
): LongWorkspaceIndex {
  // The object goes to the end of the list. For a nested kind the same edit would run on every
  // parent's list and add the object to all of them, which is why the signature excludes those
  // kinds.
  return LISTS[kind].change(index, (objects) => [...objects, object]);
}

/** Takes the objects out of their lists; references to them and gaps in the orders remain. */
export function withoutLongObjects<K extends LongObjectKind>(
  index: LongWorkspaceIndex,
  kind: K,
  ids: ReadonlySet<string>,
): LongWorkspaceIndex {
  // Ids that are not in the list are ignored. For a nested kind the filter runs on every parent's
  // list, so one call can take items from several categories.
  return LISTS[kind].change(index, (objects) => keepOnly(objects, ({ id }) => !ids.has(id)));
}

interface ObjectList<T> {
  all(index: LongWorkspaceIndex): readonly T[];
  /**
   * An `edit` can be called several times in one change, once for each parent's list, so it must
   * not count on seeing all objects of the kind together.
   */
  change(index: LongWorkspaceIndex, edit: (list: readonly T[]) => readonly T[]): LongWorkspaceIndex;
}

const LISTS: { readonly [K in LongObjectKind]: ObjectList<LongObjects[K]> } = {
  worldbuilding: {
    all: ({ worldbuilding }) => worldbuilding,
    change: (index, edit) => withValues(index, { worldbuilding: edit(index.worldbuilding) }),
  },
  worldbuilding_item: {
    // Categories that are not lists contribute nothing, so the result can be empty although
    // categories exist.
    all: ({ worldbuilding }) =>
      worldbuilding.flatMap((category) => (category.format === "list" ? category.items : [])),
    change: (index, edit) =>
      LISTS.worldbuilding.change(index, (categories) =>
        changeEach(categories, (category) =>
          category.format === "list"
            ? withValues(category, { items: edit(category.items) })
            : category,
        ),
      ),
  },
  character: {
    all: ({ characters }) => characters,
    change: (index, edit) => withValues(index, { characters: edit(index.characters) }),
  },
  volume: plotList("volumes"),
  arc: plotList("arcs"),
  story_plot: plotList("storyPlots"),
  chapter: plotList("chapterCards"),
  event: plotList("storyEvents"),
  connection: plotList("eventConnections"),
  placement: plotList("narrativePlacements"),
  foreshadow: plotList("foreshadowing"),
  beat: {
    all: ({ plot }) => plot.foreshadowing.flatMap(({ beats }) => beats),
    change: (index, edit) =>
      LISTS.foreshadow.change(index, (threads) =>
        changeEach(threads, (thread) => withValues(thread, { beats: edit(thread.beats) })),
      ),
  },
};

/**
 * Serves the kinds whose objects lie directly in one list of the plot.
 */
function plotList<Field extends keyof LongPlot>(field: Field): ObjectList<LongPlot[Field][number]> {
  return {
    all: ({ plot }) => plot[field],
    change(index, edit) {
      const list = edit(index.plot[field]);
      // When the edit hands back the very list it was given, the index itself is returned, not a
      // copy. Comparisons such as `titled === index` depend on this.
      if (list === index.plot[field]) return index;
      return { ...index, plot: { ...index.plot, [field]: list } };
    },
  };
}
