/*
 * Covers the rules for reordering chapters around those the ledger has recorded. The bare rule is
 * tested on letters first, then on a fixture novel, and finally through its two entrances: a drag
 * of files in the navigation list and an order proposed by an agent. The two refuse in different
 * ways, so their messages are checked apart.
 */
import { describe, expect, it } from "vitest";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import {
  applyLongVolumeChapterOrder,
  contiguousLongRecordedThrough,
  longChapterOrderMovesRecordedChapters,
  longVolumeChapterIds,
  RECORDED_CHAPTER_ORDER_MESSAGE,
  reorderLongChapters,
  setLongVolumeChapterOrder,
} from "./chapter-order";

/**
 * Build ids from chapter numbers, so that an order reads as a row of numbers.
 */
const chapters = (...numbers: number[]) => numbers.map((n) => `chapter_${n}`);
const bodies = (...numbers: number[]) => numbers.map((n) => `file_chapter_${n}:body`);
const cards = (...numbers: number[]) => numbers.map((n) => `file_chapter_${n}:card`);

describe("recorded chapters", () => {
  // Each row names the recorded letters, the proposed order and whether it is allowed. The last is
  // the subtle one: B and D keep their positions, but C passes from one recorded chapter before it
  // to two, and is refused.
  it.each([
    ["nothing is recorded", "", "DCBA", true],
    ["others trade places behind a recorded one", "B", "ABDC", true],
    ["a recorded one moves", "B", "BACD", false],
    ["another one passes it", "B", "ACBD", false],
    ["recorded ones trade places", "AB", "BACD", false],
    ["another one leaves its gap for one as wide", "BD", "ABEDC", false],
  ])("%s", (_, recorded, proposed, allowed) => {
    // The present order is the alphabet, cut to as many letters as the row proposes.
    const current = "ABCDE".slice(0, proposed.length);
    expect(
      longChapterOrderMovesRecordedChapters(new Set(recorded), [...current], [...proposed]),
    ).toBe(!allowed);
  });

  it("hold their place in a novel, and the others move between them", () => {
    // Chapters 1 and 4 are recorded, so 2 and 3 may trade places between them, while swapping 3
    // and 4 would move a recorded one.
    const novel = smallNovel([[1], [4]]);

    const moved = setLongVolumeChapterOrder(novel, "volume_1", chapters(1, 3, 2, 4, 5));

    expect(longVolumeChapterIds(moved, "volume_1")).toEqual(chapters(1, 3, 2, 4, 5));
    expect(longVolumeChapterIds(moved, "volume_2")).toEqual(chapters(6, 7));
    expect(() => setLongVolumeChapterOrder(novel, "volume_1", chapters(1, 2, 4, 3, 5))).toThrow(
      RECORDED_CHAPTER_ORDER_MESSAGE,
    );
  });

  it("count from the beginning of the book, volume by volume, up to the first gap", () => {
    const novel = smallNovel([[6, 7], [2]]);
    // Turns the orders 1 and 2 into 2 and 1, so that the second volume is read first.
    const volumes = novel.plot.volumes.map((volume) => ({ ...volume, order: 3 - volume.order }));
    const turned = { ...novel, plot: { ...novel.plot, volumes } };

    expect(contiguousLongRecordedThrough(smallNovel([[1, 2], [4]]))).toBe("chapter_2");
    // Chapter 1 is missing from the ledger, so the count ends before it starts, although later
    // chapters are recorded.
    expect(contiguousLongRecordedThrough(novel)).toBeNull();
    expect(orderedLongChapters(turned).map(({ id }) => id)).toEqual(chapters(6, 7, 1, 2, 3, 4, 5));
    // Chapters 6 and 7 now open the book. The count stops at chapter 1, so the recorded chapter 2
    // behind it does not help.
    expect(contiguousLongRecordedThrough(turned)).toBe("chapter_7");
  });
});

describe("a drag in the navigation list", () => {
  const novel = smallNovel([[2]]);
  const order = (index: LongWorkspaceIndex) => longVolumeChapterIds(index, "volume_1");

  it("reorders the bodies or the cards of one volume", () => {
    for (const files of [bodies, cards]) {
      // Only chapters behind the recorded chapter 2 move, so the order is allowed for either kind
      // of file.
      const drag = { expectedDocumentIds: files(1, 2, 3, 4, 5), documentIds: files(1, 2, 5, 3, 4) };
      expect(order(reorderLongChapters(novel, drag))).toEqual(chapters(1, 2, 5, 3, 4));
    }
  });

  // Each row gives the order the list showed, the order after the drag, and the expected code and
  // message. In the last one chapter 2 keeps its position, yet 1 and 3 change sides around it.
  it.each([
    ["a chapter that is gone", bodies(9), bodies(9), "configuration", "正文或章卡已不存在。"],
    ["nothing", [], [], "configuration", "正文或章卡已不存在。"],
    [
      "an order that has changed meanwhile",
      bodies(1, 3, 2, 4, 5),
      bodies(3, 1, 2, 4, 5),
      "busy",
      "目录顺序已更新，请重新拖动。",
    ],
    [
      "bodies among cards",
      bodies(1, 2, 3, 4, 5),
      [...bodies(1, 2, 3, 4), ...cards(5)],
      "configuration",
      "只能在同一目录内调整正文或章卡的顺序。",
    ],
    [
      "a chapter across a recorded one",
      bodies(1, 2, 3, 4, 5),
      bodies(3, 2, 1, 4, 5),
      "configuration",
      RECORDED_CHAPTER_ORDER_MESSAGE,
    ],
  ])("refuses to move %s", (_, expectedDocumentIds, documentIds, code, message) => {
    expect(() => reorderLongChapters(novel, { expectedDocumentIds, documentIds })).toThrow(
      expect.objectContaining({ detail: { code, message } }),
    );
  });
});

describe("an agent's order for a volume", () => {
  const novel = smallNovel([[1], [4]]);
  const apply = (...numbers: number[]) =>
    applyLongVolumeChapterOrder(novel, "volume_1", chapters(...numbers));

  it("gives back the same novel when nothing moves", () => {
    // The unchanged order must return the same object, which shows that no new index was built.
    expect(apply(1, 2, 3, 4, 5)).toBe(novel);
    expect(longVolumeChapterIds(apply(1, 3, 2, 4, 5), "volume_1")).toEqual(chapters(1, 3, 2, 4, 5));
  });

  it("tells the agent what it got wrong", () => {
    // A missing chapter and a repeated one get the same answer, which spells out the present order
    // so that the agent can correct its list.
    const incomplete =
      "chapter_order 必须完整列出本卷全部 5 个章卡 id，且每个只出现一次；当前顺序：chapter_1、chapter_2、chapter_3、chapter_4、chapter_5。";
    expect(() => apply(1, 2, 3, 4)).toThrow(incomplete);
    expect(() => apply(1, 2, 3, 4, 4)).toThrow(incomplete);
    // Swapping 4 and 5 moves the recorded chapter 4. The refusal names the fixed chapters by title
    // and says what may still be moved.
    expect(() => apply(1, 2, 3, 5, 4)).toThrow(
      "已写入连续性账本的章节位置固定，其他章节也不能越过它们：第1章、第4章。未归档章节只能在相邻的已归档章节之间调整先后。",
    );
  });
});
