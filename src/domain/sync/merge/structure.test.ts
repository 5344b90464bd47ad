import { expect, it } from "vitest";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import {
  addChapter,
  addCharacter,
  addVolume,
  addWorldbuildingItem,
  findListCategory,
} from "@/domain/proposals/planning/long/create/additions";
import { sameSyncContent } from "@/domain/sync/content";
import type { SyncItem } from "@/domain/sync/item";
import { smallNovel, WRITTEN_AT } from "../../../../tests/support/works/small-novel";
import { mergeSyncItems } from "./item";

const PATH = "long/index.json";

const novelOf = (index: unknown): SyncItem => ({
  kind: "long-book",
  id: "longbook_small",
  title: "守塔人",
  files: { [PATH]: JSON.stringify(index) },
});
const indexIn = (item: SyncItem | null): LongWorkspaceIndex =>
  parseLongWorkspaceIndex(JSON.parse(item?.files[PATH] ?? ""));

/** Merges the two changes on both devices, and checks that the result is one valid novel. */
function merged(change: (index: LongWorkspaceIndex) => unknown, other: typeof change) {
  const base = smallNovel();
  const sides = [base, change(base), other(base)].map(novelOf);
  const [common = null, a = null, b = null] = sides;
  const [here, there] = [mergeSyncItems(common, a, b), mergeSyncItems(common, b, a)];
  expect([here.conflicts, there.conflicts]).toEqual([[], []]);
  expect(sameSyncContent(here.item, there.item)).toBe(true);
  return indexIn(here.item);
}

const chapter = (name: string) => (index: LongWorkspaceIndex) => {
  const [card] = index.plot.chapterCards;
  if (!card) throw new Error("Expected a chapter.");
  return addChapter(index, { ...card, id: `chapter_${name}`, title: name }, WRITTEN_AT);
};
const character = (name: string) => (index: LongWorkspaceIndex) => {
  const id = `character_${name}`;
  return addCharacter(index, { id, name, group: "passerby", aliases: [] }, WRITTEN_AT);
};
const volume = (name: string) => (index: LongWorkspaceIndex) =>
  addVolume(index, { id: `volume_${name}`, title: name, summary: "" });
const worldItem = (name: string) => (index: LongWorkspaceIndex) => {
  const category = findListCategory(index, "world_2");
  if (!category) throw new Error("Expected a list.");
  return addWorldbuildingItem(
    index,
    category,
    { id: `worlditem_${name}`, title: name },
    WRITTEN_AT,
  );
};
const withoutFirstItem = (index: LongWorkspaceIndex) => {
  const { worldbuilding } = index;
  return {
    ...index,
    worldbuilding: worldbuilding.map((category) =>
      category.format === "list"
        ? { ...category, items: category.items.slice(1).map((item) => ({ ...item, order: 1 })) }
        : category,
    ),
  };
};

it.each([
  ["chapters", chapter],
  ["characters", character],
  ["volumes", volume],
  ["worldbuilding items", worldItem],
])("keeps both added %s", (_, adding) => {
  const index = JSON.stringify(merged(adding("x"), adding("y")));
  expect(index).toContain("_x");
  expect(index).toContain("_y");
});

it("closes the gap of a deleted item before one that was added", () => {
  const { worldbuilding } = merged(withoutFirstItem, worldItem("x"));
  expect(worldbuilding[1]).toMatchObject({
    items: [
      { id: "worlditem_2", order: 1 },
      { id: "worlditem_x", order: 2 },
    ],
  });
});
