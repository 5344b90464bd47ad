import { describe, expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import {
  longVolumeChapterIds,
  setLongVolumeChapterOrder,
} from "@/domain/novels/changes/chapter-order";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import { planAgentLongOperation } from "@/domain/proposals/planning/long/plan";
import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import { deleting } from "../../../../../tests/support/storage/staging";
import { smallNovel } from "../../../../../tests/support/works/small-novel";
import { applyProposalSnapshotChanges } from "./snapshot-changes";

const NOW = "2026-02-01T00:00:00.000Z";
const merge = (base: unknown, result: unknown, current: unknown) =>
  applyProposalSnapshotChanges(base, result, current, NOW);
const CHANGED = "关联影响已改变";

test.each([
  [
    "keeps what only the author changed",
    { a: 1, b: 1 },
    { a: 2, b: 1 },
    { a: 1, b: 3 },
    { a: 2, b: 3 },
  ],
  ["takes the proposal's scalar", { a: 1 }, { a: 2 }, { a: 3 }, { a: 2 }],
  [
    "stamps the time and leaves the revision",
    { updatedAt: "1", revision: 1 },
    { updatedAt: "2", revision: 2 },
    { updatedAt: "5", revision: 5 },
    { updatedAt: NOW, revision: 5 },
  ],
  [
    "removes despite a later time",
    [{ id: "a", updatedAt: "1" }],
    [],
    [{ updatedAt: "2", id: "a" }],
    [],
  ],
  [
    "leaves deleted what it didn't change",
    [{ id: "a" }],
    [{ id: "a" }, { id: "b" }],
    [],
    [{ id: "b" }],
  ],
  ["removes a key", { a: { b: 1 } }, {}, { a: { b: 1 }, c: 1 }, { c: 1 }],
  ["takes a list of ids that only it changed", ["a"], ["b"], ["a"], ["b"]],
])("%s", (_, base, result, current, merged) => {
  expect(merge(base, result, current)).toStrictEqual(merged);
});

test.each([
  [[{ id: "a", title: "旧" }], [], [{ id: "a", title: "新" }], CHANGED],
  [[], [{ id: "a" }], [{ id: "a" }], "要创建的对象已经存在"],
  [[{ id: "a", n: 1 }], [{ id: "a", n: 2 }], [], "提案目标已被删除"],
  [{ a: { n: 1 } }, { a: { n: 2 } }, { a: "text" }, "已不存在或已改变类型"],
  [["a"], ["b"], ["c"], CHANGED],
  [{ a: null }, { a: 1 }, {}, CHANGED],
  [{}, { a: 1 }, { a: null }, CHANGED],
])("refuses %j → %j on %j", (base, result, current, message) => {
  expect(() => merge(base, result, current)).toThrow(message);
});

describe("orders", () => {
  const stages = (ids: string) => ({ plotStages: [...ids].map((id, i) => ({ id, order: i + 1 })) });

  test.each([
    ["an insert keeps the author's order", "axbc", "cab", "caxb"],
    ["so does an insert at the front", "xabc", "cab", "xcab"],
    ["so does a delete", "bc", "acb", "cb"],
    ["an appended entity stays last", "abcx", "cab", "cabx"],
    ["a renumbered neighbour may be gone", "axbc", "ac", "axc"],
    ["so may the predecessor", "abxc", "ac", "axc"],
    ["a move is carried out", "bac", "abcd", "bacd"],
    ["also after its numbers have shifted", "bac", "yzabc", "yzbac"],
    ["also when the author has made it too", "bac", "cba", "cba"],
    ["a delete survives a new number", "ab", "cab", "ab"],
  ])("%s: abc → %s on %s", (_, result, current, expected) => {
    const merged = merge(stages("abc"), stages(result), stages(current));
    expect(merged).toEqual({ plotStages: expect.arrayContaining(stages(expected).plotStages) });
    expect(merged).toHaveProperty("plotStages.length", expected.length);
  });

  test.each([
    ["put something between", "bac", "acb"],
    ["deleted one of", "bac", "bc"],
    ["rearranged", "cab", "bac"],
  ])("a move is refused when the author has %s the moved entities", (_, result, current) => {
    expect(() => merge(stages("abc"), stages(result), stages(current))).toThrow(CHANGED);
  });

  test("a chapter's delete and its undo keep a drag of the author, from sparse fragments", () => {
    const novel = smallNovel([]);
    const ids = (...numbers: number[]) => numbers.map((n) => `chapter_${n}`);
    const { baseIndexFragment: base, resultIndexFragment: result } = durableLongOperationBatch(
      planAgentLongOperation(
        novel.bookId,
        novel,
        deleting(chapterTarget("chapter_2", "body")),
        [],
        {
          createId: (prefix) => `${prefix}_1`,
          now: () => NOW,
        },
      ),
    );
    const dragged = setLongVolumeChapterOrder(novel, "volume_1", ids(1, 2, 5, 3, 4));

    const applied = parse(canonicalLongWorkspaceIndexSchema, merge(base, result, dragged));
    expect(longVolumeChapterIds(applied, "volume_1")).toEqual(ids(1, 5, 3, 4));
    expect(applied.plot.chapterCards.at(-1)).toBe(novel.plot.chapterCards.at(-1));
    const undone = parse(canonicalLongWorkspaceIndexSchema, merge(result, base, applied));
    expect(longVolumeChapterIds(undone, "volume_1")).toEqual(ids(1, 2, 5, 3, 4));
  });
});
