import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import {
  type LongWorkspaceFileReference,
  longWorldbuildingFileId,
  longWorldbuildingItemFileId,
  longWorldbuildingOverviewFileId,
} from "./long-files";
import {
  longReference,
  longWorldbuildingContentPath,
  longWorldbuildingItemContentPath,
  longWorldbuildingOverviewContentPath,
} from "./long-layout";

export function worldbuildingContent(categoryId: string, time: string): LongWorkspaceFileReference {
  const id = longWorldbuildingFileId(categoryId);
  return longReference(id, longWorldbuildingContentPath(categoryId), time);
}

export function worldbuildingOverview(
  categoryId: string,
  time: string,
): LongWorkspaceFileReference {
  const id = longWorldbuildingOverviewFileId(categoryId);
  return longReference(id, longWorldbuildingOverviewContentPath(categoryId), time);
}

export function worldbuildingItem(
  categoryId: string,
  itemId: string,
  time: string,
): LongWorkspaceFileReference {
  const id = longWorldbuildingItemFileId(itemId);
  return longReference(id, longWorldbuildingItemContentPath(categoryId, itemId), time);
}

/** The files that go with a category: its text, or its overview and then its items. */
export function worldbuildingFiles(
  category: LongWorldbuildingCategory,
): readonly LongWorkspaceFileReference[] {
  if (category.format === "text") return [category.file];
  const items = category.items.map(({ file }) => file);
  return category.overview ? [category.overview, ...items] : items;
}
