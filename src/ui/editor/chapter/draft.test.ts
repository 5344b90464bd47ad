/*
 * Checks the functions behind the chapter dialog on a generated novel: when a draft yields an
 * update, what a deletion expects, and which plot points are offered. One draft is shared by the
 * tests, which spread it into new objects and never change it.
 */
import { describe, expect, test } from "vitest";
import { toLongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import { generatedNovel } from "../../../../tests/support/works/novel";
import {
  type ChapterDraftPatch,
  chapterDeletion,
  chapterUpdate,
  openChapterDraft,
  plotPointOptions,
} from "./draft";

const novel = toLongStructureSnapshot(generatedNovel({ chapters: 12, volumes: 2 }), "");
const draft = openChapterDraft(novel, "chapter_7");
// Also narrows the type, so that the tests can use the draft without a null check.
if (!draft) throw new Error("The novel has 12 chapters.");
/**
 * The stored values, which both mutations carry whatever was edited.
 */
const expected = {
  chapterCardId: "chapter_7",
  expectedTitle: "第 7 章",
  expectedPrimaryArcId: "arc_4",
};

describe("a chapter in its dialog", () => {
  // Null means that no mutation is made. The blank title includes a full-width space, which trim
  // removes too, and 257 characters are one over the limit.
  test.each<[string, ChapterDraftPatch, object | null]>([
    ["nothing was changed", {}, null],
    ["only blanks were added", { title: " 第 7 章 " }, null],
    ["the title is blank", { title: "　 ", primaryArcId: null }, null],
    ["the title is too long", { title: "雨".repeat(257) }, null],
    ["it has a new title", { title: " 雨夜 " }, { title: "雨夜", primaryArcId: "arc_4" }],
    ["it was unbound", { primaryArcId: null }, { title: "第 7 章", primaryArcId: null }],
  ])("is saved as it should be when %s", (_, patch, saved) => {
    expect(chapterUpdate({ ...draft, ...patch })).toEqual(
      saved && { type: "update-chapter", ...expected, ...saved },
    );
  });

  test("is deleted only as it was when the dialog opened", () => {
    expect(chapterDeletion({ ...draft, title: "雨夜" })).toEqual({
      type: "delete-chapter",
      ...expected,
    });
  });

  test("can be bound to the plot points of its own volume, in their order", () => {
    // Reversed, so that the expected order can come only from sorting.
    const snapshot = { ...novel, plotPoints: novel.plotPoints.toReversed() };
    expect(plotPointOptions({ ...draft, snapshot }).map(({ value }) => value)).toEqual([
      "",
      "arc_4",
      "arc_5",
      "arc_6",
    ]);
  });
});
