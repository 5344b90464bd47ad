/*
 * Works out which index entries a fragment needs besides the changed ones, so that a target can be
 * shown with its surroundings. For each index it prepares lookup tables, asks which related ids
 * each target has there, and merges them into sets by list path. Because both sides are merged, an
 * arc moved from one volume to another brings both volumes along.
 */
import { byId } from "@/domain/core/lists/by-id";
import { once } from "@/domain/core/once";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "./novel-targets";

/**
 * The entries that both fragments of a change carry even when they stay as they are, so that its
 * targets can be shown: ids by the path of their list in the index.
 */
export type FragmentContext = ReadonlyMap<string, ReadonlySet<string>>;

/** What the targets need of the index before and of the one after the change, and `further`. */
export function longFragmentContext(
  indexes: readonly LongWorkspaceIndex[],
  targets: readonly LongTarget[],
  further: FragmentContext = new Map(),
): FragmentContext {
  // The sets are copied because ids are added to them below, and the caller's `further` must stay
  // as it is.
  const context = new Map([...further].map(([listPath, ids]) => [listPath, new Set(ids)]));
  for (const index of indexes) {
    // Tables are made per index, as the same chapter can belong to different arcs before and
    // after.
    const surroundings = surroundingsIn(index);
    for (const target of targets) {
      for (const [listPath, id] of contextOf(target, surroundings)) {
        // An id is missing when an optional reference is empty or when the target is not in this
        // index, such as a new entry on the earlier side.
        if (!id) continue;
        const ids = context.get(listPath);
        if (ids) ids.add(id);
        else context.set(listPath, new Set([id]));
      }
    }
  }
  return context;
}

/** Lookup tables, built lazily, since most changes need one of them or none. */
function surroundingsIn({ worldbuilding, characters, plot }: LongWorkspaceIndex) {
  // `once` builds a table at its first use and shares it among all targets of this index.
  return {
    characters,
    categoryOfItem: once(() => {
      // Only categories in list format have items to look up.
      const categories = worldbuilding.filter((category) => category.format === "list");
      return new Map(categories.flatMap(({ id, items }) => items.map((item) => [item.id, id])));
    }),
    arcOfChapter: once(
      () => new Map(plot.chapterCards.map(({ id, primaryArcId }) => [id, primaryArcId])),
    ),
    plot,
    threadOf: once(
      () =>
        new Map(
          plot.foreshadowing.flatMap((thread) =>
            [thread, ...thread.beats].map(({ id }) => [id, thread]),
          ),
        ),
    ),
  };
}

/**
 * Allows missing ids so that the cases below can pass on optional references unchecked; the caller
 * drops them.
 */
type ListedId = readonly [listPath: string, id: string | null | undefined];

/**
 * Names the target's own entry and what it refers to directly. A path given here must match the
 * name of its list in the index.
 */
function contextOf(
  target: LongTarget,
  { plot, characters, categoryOfItem, arcOfChapter, threadOf }: ReturnType<typeof surroundingsIn>,
): readonly ListedId[] {
  const { id } = target;
  switch (target.kind) {
    case "worldbuilding":
      return [["worldbuilding", id]];
    case "worldbuilding_item":
      return [["worldbuilding", categoryOfItem().get(id)]];
    case "character":
      // A character spans several lists: its entry, its type, its files and, for a document tied
      // to a chapter, the files of that chapter.
      return [
        ["characters", id],
        ["characterTypes", byId(characters).get(id)?.group],
        ["characterFiles", id],
        ["chapters", target.chapterId],
      ];
    case "volume":
      return [["plot.volumes", id]];
    case "arc":
      return [
        ["plot.arcs", id],
        ["plot.volumes", byId(plot.arcs).get(id)?.volumeId],
      ];
    case "chapter":
      return [
        ["plot.chapterCards", id],
        ["chapters", id],
        ["plot.arcs", arcOfChapter().get(id)],
      ];
    case "story_plot":
      return [["plot.storyPlots", id]];
    case "event": {
      // The empty defaults cover an event that is not in this index; its own id is still listed.
      const { arcIds = [], characterIds = [] } = byId(plot.storyEvents).get(id) ?? {};
      return [
        ["plot.storyEvents", id],
        ...arcIds.map((arcId): ListedId => ["plot.arcs", arcId]),
        ...characterIds.map((characterId): ListedId => ["characters", characterId]),
      ];
    }
    case "connection": {
      const connection = byId(plot.eventConnections).get(id);
      return [
        ["plot.eventConnections", id],
        ["plot.storyEvents", connection?.sourceEventId],
        ["plot.storyEvents", connection?.targetEventId],
      ];
    }
    case "placement": {
      const placement = byId(plot.narrativePlacements).get(id);
      return [
        ["plot.narrativePlacements", id],
        ["plot.storyEvents", placement?.eventId],
        ["plot.chapterCards", placement?.chapterCardId],
      ];
    }
    case "foreshadow":
    case "beat": {
      // The table is keyed by thread ids and beat ids alike, so both kinds of target find their
      // thread here. For a thread, `beat` stays undefined and the chapter, arc and volume drop
      // out.
      const thread = threadOf().get(id);
      const beat = thread?.beats.find((one) => one.id === id);
      // Takes the placements of all beats in the thread and not just the target's, so one beat can
      // be shown within its whole thread.
      const placements = thread?.beats.map(({ placementId }) => placementId) ?? [];
      return [
        ["plot.foreshadowing", thread?.id],
        ["plot.storyEvents", thread?.truthEventId],
        ["plot.chapterCards", beat?.chapterCardId],
        ["plot.arcs", beat?.arcId],
        ["plot.volumes", beat?.volumeId],
        ...placements.map((placementId): ListedId => ["plot.narrativePlacements", placementId]),
      ];
    }
    case "book_line":
    case "character_overview":
      return []; // in every fragment anyway
  }
}
