import { expect, it } from "vitest";
import { canonicalChapterFiles } from "./canonical-chapter-files";

it("keeps a chapter's own files under its storage key, and its continuity under its id", () => {
  const files = canonicalChapterFiles("chapter_1", "2026-01-01T00:00:00.000Z");

  expect(files.body.path).toBe("long/chapters/e4bc689a44a8ba4379e4395599bc0abb/body.md");
  expect(files.foreshadowingChanges.path).toBe(
    "long/continuity/chapters/chapter_1/foreshadowing-changes.md",
  );
});
