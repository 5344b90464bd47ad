/*
 * Tests the three-way merge of texts by lines, and the variant that adopts one side where changes
 * collide. `mergeSyncText` prefers neither side, so its cases also run with the sides swapped and
 * give null on a collision. `adoptSyncText` takes the chosen side first, so its cases run one way.
 * Tables pin down the edge cases, and seeded random edits check the general rule.
 */
import { expect, it } from "vitest";
import { adoptSyncText, mergeSyncText } from "./text";

const lines = (letters: string) => [...letters].map((letter) => `${letter}\n`).join("");

it.each([
  ["different lines", "abc", "Xbc", "abY", "XbY"],
  ["neighbouring lines", "abcd", "aXcd", "abYd", "aXYd"],
  ["the same change once", "abcde", "aXcdY", "aXcde", "aXcdY"],
  ["a deletion and an addition", "abc", "bc", "abcY", "bcY"],
  ["the same line", "abc", "aXc", "aYc", null],
  ["two insertions at one place", "ab", "aXb", "aYb", null],
  ["an insertion before a replaced line", "abc", "aXbc", "aYc", null],
  ["an insertion after a replaced line", "abc", "abXc", "aYc", null],
  ["a change inside a deletion", "abcd", "ad", "aYcd", null],
  ["two beginnings of an empty text", "", "X", "Y", null],
])("%s", (_, base, local, remote, merged) => {
  const expected = merged === null ? null : lines(merged);
  expect(mergeSyncText(lines(base), lines(local), lines(remote))).toBe(expected);
  expect(mergeSyncText(lines(base), lines(remote), lines(local))).toBe(expected);
});

it.each([
  [
    "the rest of a text whose first line collides",
    "a\n\nb",
    "L\n\nb",
    "R\n\nb\n\nnew",
    "L\n\nb\n\nnew",
  ],
  ["what follows a changed last line", "a\nb", "a\nL", "a\nb\n\nnew", "a\nL\n\nnew"],
  ["what precedes a changed line", "a\nb", "a\nL", "a\nnew\nb", "a\nnew\nL"],
  ["only the chosen one of two continuations", "a", "a\n\nL", "a\n\nR", "a\n\nL"],
  ["only the chosen one of two beginnings", "", "L", "R\n\nR\n", "L"],
  [
    "what the chosen side continues, though the other emptied it",
    "a\n",
    "a\n\nL\n",
    "",
    "a\n\nL\n",
  ],
  [
    "what it continues, though the other wrote it anew",
    "a\n\nb",
    "a\n\nb\n\nL",
    "R",
    "a\n\nb\n\nL",
  ],
  ["a deletion with what was changed in it", "a\nb\nc\nd", "a\nd", "a\nR\nc\nd", "a\nd"],
])("keeps %s when a side is adopted", (_, base, chosen, other, adopted) => {
  expect(adoptSyncText(base, chosen, other)).toBe(adopted);
});

it("keeps carriage returns and a last line without line feed", () => {
  // Only a line feed ends a line, so `b\rY` is one changed last line.
  expect(mergeSyncText("a\r\n\r\nb", "X\r\n\r\nb", "a\r\n\r\nb\rY")).toBe("X\r\n\r\nb\rY");
});

it("compares texts of any length", () => {
  const base = `${"旧\n".repeat(3000)}中\n尾`;
  const merged = mergeSyncText(base, `${"新\n".repeat(2000)}中\n尾`, `${base}声`);
  expect(merged).toBe(`${"新\n".repeat(2000)}中\n尾声`);
});

it("loses no added line and brings back no deleted one, in random edits", () => {
  let seed = 1;
  const random = () => {
    // The fixed seed repeats the same edits in every run. The product stays near 10^14 at most,
    // which a number holds exactly.
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647;
  };
  const base = Array.from({ length: 12 }, (_, n) => `${n}\n`);
  const edited = (mark: string) =>
    base.flatMap((line) => {
      const choices = [[], [mark + line], [line, mark + line]];
      // Of 16 equally likely draws, 0 deletes the line, 1 adds a marked line before it and 2 one
      // after it. The other 13 fall past the end of `choices` and keep it as it is.
      return choices[Math.floor(random() * 16)] ?? [line];
    });
  let merges = 0;
  for (let round = 0; round < 2000; round++) {
    const [local, remote] = [edited("L"), edited("R")];
    const merged = mergeSyncText(base.join(""), local.join(""), remote.join(""));
    if (merged === null) continue;
    merges++;
    const result = merged.split(/(?<=\n)/);
    for (const [side, other, otherMark] of [
      [local, remote, "R"],
      [remote, local, "L"],
    ] as const) {
      // A side's own lines must survive, and so must base lines that the other side still has.
      // Comparing whole lists checks their order too.
      const surviving = side.filter((line) => !base.includes(line) || other.includes(line));
      expect(result.filter((line) => !line.startsWith(otherMark))).toEqual(surviving);
    }
  }
  // Colliding rounds are skipped, so without this bound the loop could pass with hardly anything
  // checked.
  expect(merges).toBeGreaterThan(500);
});
