import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import type { WorkspaceCatalogSnapshot } from "@/domain/workspace/snapshots";

/** A novel whose worldbuilding can be copied. */
export interface WorldbuildingSource {
  readonly id: string;
  readonly title: string;
  readonly categoryCount: number;
}

/** What the copy would change in the open novel. */
export interface WorldbuildingLoadImpact {
  readonly createdCategoryCount: number;
  readonly deletedCategoryCount: number;
  readonly writtenFileCount: number;
}

export function worldbuildingSources(
  catalog: WorkspaceCatalogSnapshot | null,
  projectId: string,
): WorldbuildingSource[] {
  const novels = catalog?.registry.longProjects.projects ?? [];
  return novels
    .filter(({ id }) => id !== projectId)
    .map(({ id, title, navigation }) => ({
      id,
      title,
      categoryCount: navigation.counts.worldbuildingCategories,
    }));
}

type Worldbuilding = Pick<LongStructureSnapshot, "worldbuilding">;

export function worldbuildingLoadImpact(
  source: Worldbuilding,
  current: Worldbuilding | null,
): WorldbuildingLoadImpact {
  const itemCount = source.worldbuilding.reduce((sum, category) => sum + category.itemCount, 0);
  return {
    createdCategoryCount: source.worldbuilding.length,
    deletedCategoryCount: current?.worldbuilding.length ?? 0,
    // A text is one file, a list has one for its overview and one for each item.
    writtenFileCount: source.worldbuilding.length + itemCount,
  };
}
