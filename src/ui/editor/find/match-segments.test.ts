/*
 * Checks how the text is cut into highlighted and plain segments, with and without a visible
 * range.
 */
import { expect, test } from "vitest";
import { matchSegments } from "./match-segments";

const MATCHES = [
  { start: 0, end: 2 },
  { start: 2, end: 4 },
];

test("the text is cut at the matches, with nothing between those that touch", () => {
  expect(matchSegments("林舟林舟走了", MATCHES)).toEqual([
    { text: "林舟", index: 0 },
    { text: "林舟", index: 1 },
    { text: "走了\n", index: -1 },
  ]);
  expect(matchSegments("林舟林舟走了", [])).toEqual([]);
});

// The first match starts at 0, before 1, so it joins the plain text; the second keeps index 1, its
// place in the full list.
test("matches out of sight are part of the text around them", () => {
  expect(matchSegments("林舟林舟走了", MATCHES, { start: 1, end: 6 })).toEqual([
    { text: "林舟", index: -1 },
    { text: "林舟", index: 1 },
    { text: "走了\n", index: -1 },
  ]);
});
