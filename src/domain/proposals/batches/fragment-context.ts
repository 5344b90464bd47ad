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
  const context = new Map([...further].map(([listPath, ids]) => [listPath, new Set(ids)]));
  for (const index of indexes) {
    const surroundings = surroundingsIn(index);
    for (const target of targets) {
      for (const [listPath, id] of contextOf(target, surroundings)) {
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
function surroundingsIn({ worldbuilding, plot }: LongWorkspaceIndex) {
  return {
    categoryOfItem: once(() => {
      const categories = worldbuilding.filter((category) => category.format === "list");
      return new Map(categories.flatMap(({ id, items }) => items.map((item) => [item.id, id])));
    }),
    arcOfChapter: once(
      () => new Map(plot.chapterCards.map(({ id, primaryArcId }) => [id, primaryArcId])),
    ),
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

type ListedId = readonly [listPath: string, id: string | null | undefined];

function contextOf(
  target: LongTarget,
  { categoryOfItem, arcOfChapter, threadOf }: ReturnType<typeof surroundingsIn>,
): readonly ListedId[] {
  const { id } = target;
  switch (target.kind) {
    case "worldbuilding":
      return [["worldbuilding", id]];
    case "worldbuilding_item":
      return [["worldbuilding", categoryOfItem().get(id)]];
    case "character":
      return [
        ["characters", id],
        ["characterFiles", id],
        ["chapters", target.chapterId],
      ];
    case "volume":
      return [["plot.volumes", id]];
    case "arc":
      return [["plot.arcs", id]];
    case "chapter":
      return [
        ["plot.chapterCards", id],
        ["chapters", id],
        ["plot.arcs", arcOfChapter().get(id)],
      ];
    case "story_plot":
      return [["plot.storyPlots", id]];
    case "event":
      return [["plot.storyEvents", id]];
    case "connection":
      return [["plot.eventConnections", id]];
    case "placement":
      return [["plot.narrativePlacements", id]];
    case "foreshadow":
    case "beat": {
      const thread = threadOf().get(id);
      const placements = thread?.beats.map(({ placementId }) => placementId) ?? [];
      return [
        ["plot.foreshadowing", thread?.id],
        ...placements.map((placementId): ListedId => ["plot.narrativePlacements", placementId]),
      ];
    }
    case "book_line":
    case "character_overview":
      return []; // in every fragment anyway
  }
}
