import { describe, expect, it } from "vitest";
import { setLongChapterPrimaryArc } from "@/domain/novels/changes/chapter-mutations";
import { setLongVolumeChapterOrder } from "@/domain/novels/changes/chapter-order";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { longChapterBindingImpact, longChapterOrderWarnings } from "./chapter-change-impact";

const novel = smallNovel([]);

describe("a change of the chapter order", () => {
  const reversed = (index: LongWorkspaceIndex) =>
    setLongVolumeChapterOrder(index, "volume_2", ["chapter_7", "chapter_6"]);

  it("is told by titles, for the volumes that it touches", () => {
    expect(longChapterOrderWarnings(novel, reversed(novel))).toEqual([
      "「卷二」章节顺序：第6章、第7章 → 第7章、第6章。",
    ]);
    expect(longChapterOrderWarnings(novel, novel)).toEqual([]);
  });

  it("fits the preview however many and long the titles are", () => {
    const chapterCards = Array.from({ length: 13 }, (_, i) => ({
      id: `chapter_${i}`,
      volumeId: "volume_2",
      primaryArcId: null,
      title: `${i}`.padEnd(256, "长"),
      narrativeOrder: i + 1,
    }));
    const base = { ...novel, plot: { ...novel.plot, chapterCards } };
    const order = chapterCards.map(({ id }) => id).reverse();

    const [warning = ""] = longChapterOrderWarnings(
      base,
      setLongVolumeChapterOrder(base, "volume_2", order),
    );

    expect(warning.length).toBeLessThanOrEqual(2000);
    expect(warning).toMatch(/^「卷二」章节顺序：0长+、1长.*… → 12长+、11长.*…。$/);
  });
});

describe("a chapter bound to another plot point", () => {
  it("is shown with the foreshadowing that follows it", () => {
    const beats = novel.plot.foreshadowing.map((thread) => ({
      ...thread,
      title: "玉".repeat(256),
      beats: thread.beats.map((beat) =>
        beat.id === "beat_2" ? { ...beat, arcId: "arc_2" } : beat,
      ),
    }));
    const base = { ...novel, plot: { ...novel.plot, foreshadowing: beats } };

    const impact = longChapterBindingImpact(
      base,
      setLongChapterPrimaryArc(base, "chapter_5", "arc_1"),
    );

    expect(impact).toEqual({
      warnings: ["章卡“第5章”的主剧情点：夜宴 → 入京。", "1 个关联伏笔触点的剧情锚点会同步校正。"],
      affectedTargets: [
        {
          target: { workspaceType: "long", kind: "beat", id: "beat_2" },
          title: `伏笔“${"玉".repeat(248)}…”的触点`,
          effect: "update",
        },
      ],
      summary: "将章卡「第5章」从「夜宴」改绑到「入京」，同步调整 1 处伏笔关联。",
    });
  });

  it("is told as bound or released when it had or has none", () => {
    const free = setLongChapterPrimaryArc(novel, "chapter_6", null);

    expect(longChapterBindingImpact(novel, free).summary).toBe(
      "解除章卡「第6章」与剧情点「远行」的关联。",
    );
    expect(longChapterBindingImpact(free, novel)).toEqual({
      warnings: ["章卡“第6章”的主剧情点：未关联剧情点 → 远行。"],
      affectedTargets: [],
      summary: "将章卡「第6章」关联到剧情点「远行」。",
    });
    expect(longChapterBindingImpact(novel, novel)).toEqual({ warnings: [], affectedTargets: [] });
  });
});
