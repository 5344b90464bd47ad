/*
 * Checks the snapshot for the editors, single edits with their refusals, and long random chains of
 * edits. `apply` names the index's own revision as the expected one, so the check for an outdated
 * state never gets in the way, and it supplies the ids and ledger projections. The chains expect
 * no particular result: a step must either give a valid index or be refused with a
 * `QuillmereError`. Their choices come from a seeded generator, so a failing chain can be
 * repeated.
 */
import { describe, expect, it } from "vitest";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import {
  ledgerProjection,
  smallNovel,
  WRITTEN_AT,
  withLedgerFact,
} from "../../../../tests/support/works/small-novel";
import { RECORDED_CHAPTER_ORDER_MESSAGE } from "./chapter-order";
import {
  applyLongStructureMutation,
  type LongStructureMutation,
  toLongStructureSnapshot,
} from "./structure-mutations";

const NOW = "2026-02-02T08:00:00.000Z";

function apply(index: LongWorkspaceIndex, mutation: LongStructureMutation, now = NOW) {
  let made = 0;
  return applyLongStructureMutation(index, index.updatedAt, mutation, {
    now,
    // The digits of the current revision keep ids from different steps of a chain apart, because
    // each applied edit moves the revision forward. The counter separates ids within one edit. At
    // 2026-01-01T00:00:00.000Z the first category gets `world_new-20260101000000000-1`.
    nextId: (prefix) => `${prefix}_new-${index.updatedAt.replace(/\D/g, "")}-${++made}`,
    ledgerProjections: new Map([1, 2, 3].map((n) => [`commit_${n}`, ledgerProjection(n)])),
  });
}

describe("the structure that the editors show", () => {
  it("counts what belongs to each category and type, in the author's order", () => {
    const { worldbuilding, characterTypes, ...snapshot } = toLongStructureSnapshot(
      smallNovel(),
      "要点",
    );

    expect(snapshot).toMatchObject({
      projectId: "longbook_small",
      revision: WRITTEN_AT,
      agentsMd: "要点",
    });
    // A category in text format has no items to count, so it shows 0.
    expect(worldbuilding).toEqual([
      { id: "world_1", title: "势力", order: 1, format: "text", itemCount: 0 },
      { id: "world_2", title: "地理", order: 2, format: "list", itemCount: 2 },
    ]);
    expect(characterTypes.map(({ title, characterCount }) => [title, characterCount])).toEqual([
      ["主角", 1],
      ["主要配角", 0],
      ["次要配角", 0],
      ["路人", 2],
    ]);
  });
});

describe("an edit of the structure", () => {
  const layout: LongStructureMutation = {
    type: "update-feature-setting",
    setting: "plotItemLayout",
    layout: "left-tree",
  };

  // In the last three cases `now` is not later than the stored time or can't be read, so the
  // revision is the stored time plus 1 ms.
  it.each([
    ["a later clock", NOW, NOW],
    ["a clock that stands still", WRITTEN_AT, "2026-01-01T00:00:00.001Z"],
    ["a clock set back", "2020-01-01T00:00:00.000Z", "2026-01-01T00:00:00.001Z"],
    ["a broken clock", "today", "2026-01-01T00:00:00.001Z"],
  ])("moves the revision forward with %s", (_, now, revision) => {
    expect(apply(smallNovel(), layout, now).index.updatedAt).toBe(revision);
  });

  it("copies only what it touches", () => {
    const novel = smallNovel();

    const { index } = apply(novel, {
      type: "update-chapter",
      chapterCardId: "chapter_6",
      expectedTitle: "第6章",
      expectedPrimaryArcId: "arc_3",
      title: " 雪夜 ",
      primaryArcId: "arc_3",
    });

    expect(index.plot.chapterCards[5]).toEqual({ ...novel.plot.chapterCards[5], title: "雪夜" });
    // `toBe` compares identity. The untouched parts must be the same objects even though the
    // edited index has been through `parseLongWorkspaceIndex`.
    expect(index.plot.chapterCards[4]).toBe(novel.plot.chapterCards[4]);
    expect(index.plot.foreshadowing).toBe(novel.plot.foreshadowing);
    expect(index.chapters).toBe(novel.chapters);
    expect(index.ledger.commits).toBe(novel.ledger.commits);
    expect(index.ledger.projection).toBe(novel.ledger.projection);
  });

  // These values match the fixture's fifth chapter, so a case that spreads them is refused for
  // what it adds or overrides.
  const chapter = {
    chapterCardId: "chapter_5",
    expectedTitle: "第5章",
    expectedPrimaryArcId: "arc_2",
  };
  // The code is "busy" when the author's expected values are outdated, and "configuration" when
  // the request itself can't be carried out.
  it.each<[string, LongStructureMutation, string, string]>([
    [
      "a title of spaces",
      { type: "update-chapter", ...chapter, title: "  ", primaryArcId: null },
      "configuration",
      "标题须为 1–256 字。",
    ],
    [
      "a plot point of another volume",
      { type: "update-chapter", ...chapter, title: "新", primaryArcId: "arc_3" },
      "configuration",
      "目标剧情点必须属于章卡所在分卷。",
    ],
    [
      "a chapter renamed meanwhile",
      { type: "delete-chapter", ...chapter, expectedTitle: "旧名" },
      "busy",
      "章节标题或剧情点绑定已在其他操作中更新，请重新打开弹窗。",
    ],
    [
      "a chapter that is gone",
      { type: "delete-chapter", ...chapter, chapterCardId: "chapter_99" },
      "configuration",
      "章节已不存在，请刷新后重试。",
    ],
    [
      "a chapter bound elsewhere meanwhile",
      {
        type: "set-chapter-primary-arc",
        chapterCardId: "chapter_5",
        expectedPrimaryArcId: "arc_1",
        primaryArcId: null,
      },
      "busy",
      "章卡关联已在其他操作中更新，请刷新后重试。",
    ],
    [
      "a card that is gone",
      {
        type: "set-chapter-primary-arc",
        chapterCardId: "chapter_99",
        expectedPrimaryArcId: "arc_1",
        primaryArcId: null,
      },
      "configuration",
      "章卡已不存在，请刷新后重试。",
    ],
    [
      "a recorded chapter that would move",
      {
        type: "reorder-chapters",
        expectedDocumentIds: [1, 2, 3, 4, 5].map((n) => `file_chapter_${n}:body`),
        documentIds: [2, 1, 3, 4, 5].map((n) => `file_chapter_${n}:body`),
      },
      "configuration",
      RECORDED_CHAPTER_ORDER_MESSAGE,
    ],
  ])("is refused for %s, and nothing changes", (_, mutation, code, message) => {
    const novel = smallNovel();

    expect(() => apply(novel, mutation)).toThrow(
      expect.objectContaining({ detail: { code, message } }),
    );
    // Comparing with a fresh fixture shows whether a refused edit had already changed its input.
    expect(novel).toEqual(smallNovel());
  });

  // Deleting the fifth chapter also removes its placement. A placement has no title, so the
  // message falls back to the general wording.
  it.each([
    ["plot", "chapter_5", "“第5章”"],
    ["plot", "placement_5", "其中的内容"],
    ["world", "world_1", "“势力”"],
  ] as const)(
    "is refused in words when the ledger names what it deletes: %s %s",
    (domain, subjectId, name) => {
      const novel = withLedgerFact(smallNovel(), { domain, subjectId });
      const deletion: LongStructureMutation =
        domain === "world"
          ? { type: "delete-worldbuilding", categoryId: subjectId }
          : { type: "delete-chapter", ...chapter };
      expect(() => apply(novel, deletion)).toThrow(`连续性账本仍引用${name}，不能删除或覆盖。`);
      // The sixth chapter survives both deletions, so a fact about it must not block them.
      const unnamed = withLedgerFact(smallNovel(), { domain: "plot", subjectId: "chapter_6" });
      expect(() => apply(unnamed, deletion)).not.toThrow();
    },
  );

  it("is refused when the author saw an older state", () => {
    const novel = smallNovel();
    const { index } = apply(novel, layout);

    // The revision passed here is that of the novel before the first edit. `String` only fills the
    // place of the id generator, since a layout edit draws no id.
    expect(() =>
      applyLongStructureMutation(index, novel.updatedAt, layout, { now: NOW, nextId: String }),
    ).toThrow("长篇结构已在其他操作中更新，请刷新后重试。");
  });
});

describe("any chain of edits", () => {
  it.each([1, 2, 3, 4, 5, 6, 7, 8])("keeps the novel whole (seed %i)", (seed) => {
    const random = randomFrom(seed);
    let index = smallNovel(random(2) ? [[1], [2, 3], [4]] : [[2], [4], [6]]);
    let applied = 0;
    for (let step = 0; step < 60; step += 1) {
      const before = JSON.stringify(index);
      const previous = index;
      // `index` is assigned only after `apply` returns, so a refused step leaves the chain at its
      // last valid state.
      try {
        index = apply(index, anyEdit(index, random)).index;
        applied += 1;
      } catch (refusal) {
        // Other errors fail the test, including the plain one that `oneOf` throws for an empty
        // list.
        expect(refusal).toHaveProperty("name", "QuillmereError");
      }
      // The text taken before the step shows whether the edit changed its input, whether it was
      // applied or refused.
      expect(JSON.stringify(previous)).toBe(before);
      // Parsed from its text, so that no memoized check applies.
      expect(parseLongWorkspaceIndex(JSON.parse(JSON.stringify(index)))).toEqual(index);
    }
    // Without this, a chain in which nearly every edit was refused would pass while testing very
    // little.
    expect(applied).toBeGreaterThan(20);
  });
});

/** The same numbers for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  return (below: number): number => {
    // The product stays far below 2^53, so the arithmetic is exact. Seed 1 gives 48,271 first, and
    // `random(2)` then returns 1. A seed of 0 would stay 0 for good.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

/**
 * Collects candidates of the kinds that the index allows at this point and picks one. The
 * candidates may break rules on purpose, so some of them are refused.
 */
function anyEdit(
  index: LongWorkspaceIndex,
  random: (below: number) => number,
): LongStructureMutation {
  const oneOf = <T>(list: readonly T[]): T => {
    // For an empty list the remainder by 0 is NaN, which finds no entry and leads to the error
    // below.
    const entry = list[random(list.length)];
    if (entry === undefined) throw new Error("Nothing to choose from.");
    return entry;
  };
  const direction = oneOf(["up", "down"] as const);
  // With only 20 titles, the same one comes up again, so clashes between titles are tried too.
  const title = `题${random(20)}`;
  const format = oneOf(["text", "list"] as const);
  // This needs at least one character type, which holds because deleting the last one is refused.
  const { id: characterTypeId } = oneOf(index.characterTypes);
  const edits: LongStructureMutation[] = [
    { type: "create-worldbuilding", title, format },
    { type: "create-character-type", title },
    { type: "update-character-type", characterTypeId, title },
    { type: "move-character-type", characterTypeId, direction },
    {
      type: "delete-character-type",
      characterTypeId,
      replacementTypeId: oneOf(index.characterTypes).id,
    },
  ];
  // Unlike character types, categories can all be deleted, so the edits that need one are offered
  // only while one is left.
  if (index.worldbuilding.length > 0) {
    const { id: categoryId } = oneOf(index.worldbuilding);
    edits.push(
      { type: "update-worldbuilding", categoryId, title, format },
      { type: "move-worldbuilding", categoryId, direction },
      { type: "delete-worldbuilding", categoryId },
    );
  }
  if (index.plot.chapterCards.length > 0) {
    const card = oneOf(index.plot.chapterCards);
    const expected = {
      chapterCardId: card.id,
      expectedTitle: card.title,
      expectedPrimaryArcId: card.primaryArcId,
    };
    // The plot points of all volumes are drawn from, so a chapter may be offered one of another
    // volume, which is refused.
    const primaryArcId = oneOf([null, ...index.plot.arcs.map(({ id }) => id)]);
    // A reorder request names the chapters of one volume in their current order. `filter` has made
    // a new array, so sorting it in place leaves the index alone.
    const bodies = index.plot.chapterCards
      .filter(({ volumeId }) => volumeId === card.volumeId)
      .sort((a, b) => a.narrativeOrder - b.narrativeOrder)
      .map(({ id }) => `file_${id}:body`);
    // Both lists of the reorder request hold the same ids. The comparator returns -1, 0 or 1 at
    // random, which mixes the second list.
    edits.push(
      { type: "update-chapter", ...expected, title, primaryArcId },
      {
        type: "reorder-chapters",
        expectedDocumentIds: bodies,
        documentIds: bodies.toSorted(() => random(3) - 1),
      },
    );
    // Offered one time in four, so that a chain doesn't use up its chapters too soon.
    if (random(4) === 0) edits.push({ type: "delete-chapter", ...expected });
  }
  return oneOf(edits);
}
