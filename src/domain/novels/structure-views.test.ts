import { describe, expect, it } from "vitest";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { longStorageKey } from "./files/long-layout";
import { longStructureView, longStructureViews, readLongStructureView } from "./structure-views";

describe("what has no file of its own", () => {
  it("reads as a document, with what is still open named as such", () => {
    const novel = smallNovel();

    expect(readLongStructureView(novel, "file_view:arc_1")).toBe("# 入京\n\n\n\n\n");
    expect(readLongStructureView(novel, "file_view:event_1")).toBe(
      "# 事件1\n\n\n\n时间：未定\n\n地点：未定\n",
    );
    expect(readLongStructureView(novel, "file_view:beat_2")).toBe(
      "# 强化\n\n\n\n计划范围：\n\n状态：计划中\n",
    );
  });

  it("tells a foreshadowing thread beat by beat, in their order", () => {
    const novel = smallNovel();
    const [thread] = novel.plot.foreshadowing;
    const foreshadowing = thread ? [{ ...thread, beats: thread.beats.toReversed() }] : [];
    const text = readLongStructureView(
      { ...novel, plot: { ...novel.plot, foreshadowing } },
      "file_view:foreshadow_1",
    );

    expect(text).toMatch(
      /^# 玉佩\n\n## 核心问题\n\n玉佩是谁的？\n\n## 隐藏真相\n\n\n\n## 预期读者效果/,
    );
    expect(text?.match(/^## \d.*$/gm)).toEqual(["## 1. 埋设", "## 2. 强化", "## 3. 回收"]);
    expect(text).toMatch(/状态：计划中$/);
  });

  it("has an id that fits, however long the entity's own", () => {
    const longest = `volume_${"v".repeat(143)}`;

    expect(longStructureView(longest, "").id).toBe(`file_view:${longest}`);
    expect(longStructureView(`${longest}v`, "")).toMatchObject({
      id: `file_view:${longStorageKey(`${longest}v`)}`,
      path: `long/.views/${longest}v.md`,
    });
  });

  it("opens every view that is listed, and nothing else", () => {
    const novel = smallNovel();
    const views = longStructureViews(novel);

    expect(views).toHaveLength(2 + 3 + 7 + 1 + 3);
    expect(views.every(({ id }) => readLongStructureView(novel, id))).toBe(true);
    for (const id of ["file_view:", "volume_1", "file_view:chapter_1", "file_view:storyplot_1"]) {
      expect(readLongStructureView(novel, id)).toBeUndefined();
    }
  });
});
