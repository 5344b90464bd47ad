import { expect, it } from "vitest";
import { serializeJson } from "@/domain/core/text/json-text";
import { updateLongDocumentMetadata } from "@/domain/novels/changes/document-metadata";
import { isStillHeld } from "../../../tests/support/memory";
import { openedDocument } from "../../../tests/support/storage/novels";
import { generatedNovel } from "../../../tests/support/works/novel";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { IndexTexts } from "./index-text";

it("an index is stored as plain JSON, whatever was stored or prepared before it", async () => {
  const novel = generatedNovel({ chapters: 120, volumes: 2 });
  const chapter = openedDocument(novel, "file_chapter_70:body");
  const { chapters, plot } = novel;
  const states = [
    novel,
    updateLongDocumentMetadata(novel, chapter, "", "2026-03-01T08:00:00.000Z"),
    { ...novel, chapters: chapters.toSpliced(3, 1) },
    { ...novel, chapters: chapters.slice(0, 101) },
    { ...novel, chapters: [], plot: { ...plot, chapterCards: plot.chapterCards.toReversed() } },
    novel,
    smallNovel(),
  ];

  const texts = new IndexTexts();
  for (const index of states) {
    expect(texts.textOf(index)).toBe(serializeJson(index));
    const preparing = texts.prepare(novel);
    expect(texts.textOf(index)).toBe(serializeJson(index));
    await preparing;
  }
});

it("keeps nothing of the indexes before the last", async () => {
  const novel = { ...generatedNovel({ chapters: 120, volumes: 2 }) };
  const texts = new IndexTexts();
  const deleteChapter = (place: number) => {
    const deleted = new WeakRef(novel.chapters[place] ?? novel);
    novel.chapters = novel.chapters.toSpliced(place, 1);
    texts.textOf(novel);
    return deleted;
  };
  deleteChapter(3);
  deleteChapter(3);
  expect(await isStillHeld(deleteChapter(70))).toBe(false);
});
