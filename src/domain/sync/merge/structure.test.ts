/*
 * Tests that two devices' structural edits to one long novel merge into a single index. Each test
 * hands change functions to `merged`, which applies them to a common base, merges in both
 * directions and gives back the parsed result. The adders are curried, so one kind of addition can
 * be made under two ids. The ledger test also calls `mergeSyncItems` directly, for a record file
 * and a preferred side, which `merged` takes no arguments for.
 */
import { expect, it } from "vitest";
import { longStorageKey } from "@/domain/novels/files/long-layout";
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
import {
  ledgerProjection,
  smallNovel,
  WRITTEN_AT,
} from "../../../../tests/support/works/small-novel";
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
function merged(
  change: (index: LongWorkspaceIndex) => unknown,
  other: typeof change,
  base = smallNovel(),
) {
  // Both changes get the same `base` object, and it becomes text only after both have run. A
  // change must therefore return a new index; one made in place would leak into the ancestor and
  // the other side.
  const sides = [base, change(base), other(base)].map(novelOf);
  const [common = null, a = null, b = null] = sides;
  // The swapped call is the other device's view of the same merge. Were the results to differ, the
  // devices would never settle on one state.
  const [here, there] = [mergeSyncItems(common, a, b), mergeSyncItems(common, b, a)];
  expect([here.conflicts, there.conflicts]).toEqual([[], []]);
  expect(sameSyncContent(here.item, there.item)).toBe(true);
  return indexIn(here.item);
}

const chapter = (name: string) => (index: LongWorkspaceIndex) => {
  const [card] = index.plot.chapterCards;
  if (!card) throw new Error("Expected a chapter.");
  // Every field but id and title comes from a card that the index already has.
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
/**
 * Gives order 1 to whatever remains, which is a correct numbering only for lists of at most two
 * items.
 */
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
  // Searching the index as text lets one check serve each kind, since the added ids end in the
  // mark, as in `volume_x`.
  const index = JSON.stringify(merged(adding("x"), adding("y")));
  expect(index).toContain("_x");
  expect(index).toContain("_y");
});

it("makes one ledger of what each has recorded", () => {
  const recording = (chapter: number, commitId: string) => () => {
    const index = smallNovel([[1], [chapter]]);
    // Both sides carry the same projection, so it adds no difference of its own between them.
    const ledger = { ...index.ledger, projection: ledgerProjection(1) };
    const text = JSON.stringify({ ...index, ledger }).replaceAll("commit_2", commitId);
    // References made from the storage key need a replacement of their own to follow the new
    // commit id.
    return JSON.parse(text.replaceAll(longStorageKey("commit_2"), longStorageKey(commitId)));
  };
  const [here, there] = [recording(2, "commit_x"), recording(3, "commit_y")];
  const { ledger } = merged(here, there, smallNovel([[1]]));
  expect(ledger).toMatchObject({
    commits: [
      { id: "commit_1", sequence: 1 },
      { id: "commit_x", sequence: 2 },
      { id: "commit_y", sequence: 3 },
    ],
    committedThroughChapterId: "chapter_3",
  });

  const [base, local, remote] = [smallNovel([[1]]), here(), there()].map(novelOf);
  const record = `long/ledger/${longStorageKey("commit_y")}.json`;
  const recorded = remote && { ...remote, files: { ...remote.files, [record]: '{"sequence":2}' } };
  const { item } = mergeSyncItems(base ?? null, local ?? null, recorded ?? null);
  // The record's file repeats the sequence of its commit, so when `commit_y` moves from 2 to 3
  // behind `commit_x`, the file has to be rewritten with it.
  expect(item?.files[record]).toBe('{"sequence":3}\n');

  const again = novelOf(recording(2, "commit_z")()); // the same chapter: the author has to choose
  const chosen = mergeSyncItems(base ?? null, local ?? null, again, { preferred: again });
  // Preferring `again` also drops `commit_x`, so that the chapter doesn't end up with two commits.
  expect(indexIn(chosen.item).ledger.commits.map(({ id }) => id)).toEqual(["commit_1", "commit_z"]);
});

it("closes the gap of a deleted item before one that was added", () => {
  const { worldbuilding } = merged(withoutFirstItem, worldItem("x"));
  // The added item came third where it was added, behind both old ones. With the first gone,
  // `worlditem_2` moves to 1 and the new one to 2.
  expect(worldbuilding[1]).toMatchObject({
    items: [
      { id: "worlditem_2", order: 1 },
      { id: "worlditem_x", order: 2 },
    ],
  });
});
