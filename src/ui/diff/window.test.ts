/*
 * Checks the window by its shape: how many lines stand at each end and how many characters are
 * missing between them.
 */
import { expect, test } from "vitest";
import { createAgentDiffWindow, type DiffWindowLimits } from "./window";

/**
 * Each line is one character, so 30 lines make 59 with their breaks.
 */
const lines = (count: number) => Array(count).fill("行").join("\n");

/** The lines at the beginning, the characters left out, the lines at the end. */
function shape(text: string, limits?: DiffWindowLimits) {
  const { rows, omittedCharacters } = createAgentDiffWindow(text, limits);
  const numbered = rows.filter((row) => row.kind === "line" && row.lineNumber !== null);
  // Repeated keys would make this set smaller than the list of rows.
  expect(new Set(rows.map(({ key }) => key)).size).toBe(rows.length);
  const cut = omittedCharacters > 0 ? 1 : 0;
  return [numbered.length, omittedCharacters, rows.length - numbered.length - cut];
}

// For 30 lines, 14 at each end take 27 characters apiece, and 59 less 54 leaves 5. In the emoji
// case each half holds 1999 instead of 2000, because a pair is not split.
test.each<[string, string, DiffWindowLimits | undefined, number[]]>([
  ["an empty text as one line", "", undefined, [1, 0, 0]],
  ["28 lines whole", lines(28), undefined, [28, 0, 0]],
  ["30 lines without their middle", lines(30), undefined, [14, 5, 14]],
  ["one endless line by its ends", "字".repeat(10_000), undefined, [1, 6000, 1]],
  ["no half of a character", `字${"😀".repeat(5000)}字`, undefined, [1, 6004, 1]],
  ["fewer lines when a limit is given", lines(9), { maxLines: 5 }, [3, 9, 2]],
  ["the defaults for invalid limits", lines(28), { maxLines: 3.5, maxCharacters: 9 }, [28, 0, 0]],
])("shows %s", (_, text, limits, expected) => {
  expect(shape(text, limits)).toEqual(expected);
});
