import { expect, test } from "vitest";
import { generatedNovel } from "../../../tests/support/works/novel";
import { novelDocument } from "./documents";
import { canonicalChapterFiles } from "./files/canonical-chapter-files";
import { collectLongWorkspaceFileReferences } from "./files/references";

const NOVEL = generatedNovel({ chapters: 3, volumes: 1, characters: 3 });

test("every file of a novel is found by its id, and no other", () => {
  for (const file of collectLongWorkspaceFileReferences(NOVEL)) {
    expect(novelDocument(NOVEL, file.id)?.file).toBe(file);
  }
  for (const id of [
    "file_chapter_4:body",
    "file_chapter_1:continuity:world-reveals",
    "chapter_1",
  ]) {
    expect(novelDocument(NOVEL, id)).toBeUndefined();
  }
});

test("a file is found with its own chapter, though that one's id begins like another's files", () => {
  const chapter = canonicalChapterFiles("chapter_1:continuity", NOVEL.updatedAt);
  const novel = { ...NOVEL, chapters: [...NOVEL.chapters, chapter] };

  expect(novelDocument(novel, "file_chapter_1:continuity:body")?.chapter).toBe(chapter);
  expect(novelDocument(novel, "file_chapter_1:continuity:foreshadowing-changes")?.chapter).toBe(
    NOVEL.chapters[0],
  );
});
