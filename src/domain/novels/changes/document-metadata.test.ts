/*
 * Checks which times change when a document is saved, and when a document's time counts as out of
 * date. The first test saves each Markdown document of two novels in turn; the second tries times
 * around the limit of one minute.
 */
import { expect, test } from "vitest";
import {
  collectLongWorkspaceFileReferences,
  parseLongWorkspaceIndex,
} from "@/domain/novels/rules/index-validation";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { longDocumentMetadataIsStale, updateLongDocumentMetadata } from "./document-metadata";

const NOW = "2026-03-01T00:00:00.000Z";

test("a saved document gets its new time wherever the novel names it, and no other does", () => {
  for (const index of [smallNovel(), generatedNovel({ chapters: 4, volumes: 1 })]) {
    for (const { id, path } of collectLongWorkspaceFileReferences(index)) {
      if (!path.endsWith(".md")) continue;
      const selection = {
        projectId: index.bookId,
        workspaceType: "long",
        documentId: id,
        documentPath: path,
        title: id,
      } as const;
      const revised = updateLongDocumentMetadata(index, selection, "雨", NOW);
      const touched = collectLongWorkspaceFileReferences(revised).filter(
        ({ updatedAt }) => updatedAt === NOW,
      );
      expect(touched.map((file) => file.id)).toEqual([id]);
      // The text also makes an empty chapter written when its body is saved, and the index has to
      // stay valid with that.
      expect(parseLongWorkspaceIndex(revised)).toEqual(revised);
    }
  }
});

test("a time that can't be read counts as old, one from a clock put back as new", () => {
  const index = smallNovel();
  // The book line belongs to no chapter, so its time alone decides here.
  const staleAt = (updatedAt: string) =>
    longDocumentMetadataIsStale(index, { ...index.bookLine, updatedAt }, "雨", NOW);
  // An age of exactly 60,000 ms is stale, and 59,999 ms is not. A time in the future gives a
  // negative age, which is below the limit.
  expect(staleAt("2026-02-28T23:59:00.000Z")).toBe(true);
  expect(staleAt("2026-02-28T23:59:00.001Z")).toBe(false);
  expect(staleAt("2027-01-01T00:00:00.000Z")).toBe(false);
  expect(staleAt("yesterday")).toBe(true);
});
