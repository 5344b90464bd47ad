/*
 * Checks the count on white space, punctuation and an emoji, and the form of the id shown beside a
 * count.
 */
import { expect, test } from "vitest";
import { countWritingContentCharacters, writingContentTargetId } from "./content-counts";

// The emoji is a surrogate pair and counts as 2, so with `#` the last row gives 3.
test.each([
  [" \t\n\u3000\u00a0\ufeff", 0],
  ["第一章 你好！", 6],
  ["# 😀", 3],
])("%j counts as %i", (text, count) => {
  expect(countWritingContentCharacters(text)).toBe(count);
});

test("a count names the document only where an object has several", () => {
  const long = { workspaceType: "long" } as const;
  expect(
    writingContentTargetId({ ...long, kind: "chapter", id: "chapter_1", document: "body" }),
  ).toBe("chapter_1／body");
  expect(
    writingContentTargetId({ ...long, kind: "worldbuilding", id: "world_1", document: "overview" }),
  ).toBe("world_1");
});
