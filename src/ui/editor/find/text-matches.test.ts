/*
 * Pins down the search rules: matches are literal and do not overlap, stepping wraps around, and
 * replacements are inserted as they are.
 */
import { describe, expect, test } from "vitest";
import { findTextMatches, nextTextMatch, replaceTextMatches } from "./text-matches";

const starts = (text: string, query: string) =>
  findTextMatches(text, query).map(({ start }) => start);

// In "哈哈哈" the search resumes at 2 after the first match, where one character is left, so there is
// no second.
describe("finding", () => {
  test.each([
    ["哈哈哈哈", "哈哈", [0, 2]],
    ["哈哈哈", "哈哈", [0]],
    ["Night night", "night", [6]],
    ["a.b", ".", [1]],
    ["路\\径", "\\", [1]],
    ["夜雨", "", []],
  ])("%s contains %s at %j", (text, query, places) => {
    expect(starts(text, query)).toEqual(places);
  });

  test.each([
    ["forward from the last", 2, 0, 1, 0],
    ["back from the first", 0, 0, -1, 2],
    ["forward from between", -1, 3, 1, 1],
    ["back from between", -1, 3, -1, 0],
    ["forward from behind all", -1, 99, 1, 0],
    ["back from before all", -1, 0, -1, 2],
  ] as const)("goes %s", (_, current, anchor, direction, next) => {
    // The matches span 0–2, 3–5 and 6–8. Going back from anchor 3, the last one ending by then is
    // index 0.
    const matches = findTextMatches("林舟，林舟，林舟", "林舟");
    expect(nextTextMatch(matches, current, anchor, direction)).toBe(next);
  });
});

// `String.replace` would expand "$&" into the matched text; here it has to survive unchanged.
test.each([
  ["a a", "a", "ba", "ba ba"],
  ["价.价", ".", "$&", "价$&价"],
  ["门\\窗", "\\", "$1\\\\", "门$1\\\\窗"],
  ["林舟走了", "林舟", "", "走了"],
])("in %s, %s becomes %s literally", (text, query, replacement, result) => {
  expect(replaceTextMatches(text, findTextMatches(text, query), replacement)).toBe(result);
});
