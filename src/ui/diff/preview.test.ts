/*
 * Checks the preview on top of the real line diff, with each omission written as its count in
 * brackets.
 */
import { expect, test } from "vitest";
import { agentLineDiff } from "@/domain/core/text/line-diff";
import { agentDiffPreview } from "./preview";

/**
 * Line numbers start at 1 here, whereas the array index starts at 0.
 */
const numberedText = (count: number, changed: (line: number) => boolean = () => false) =>
  Array.from({ length: count }, (_, i) => (changed(i + 1) ? `new ${i + 1}` : `line ${i + 1}`));

function preview(before: readonly string[], after: readonly string[]) {
  const { rows } = agentLineDiff(before.join("\n"), after.join("\n"));
  return agentDiffPreview(rows).map((row) =>
    row.kind === "omission" ? `(${row.count})` : row.text,
  );
}

test("a change is shown with two lines around it, and the gap before it", () => {
  const text = numberedText(100);
  // Rows 49 and 50 hold the old and the new line, so rows 47 to 52 are kept and 47 are left out
  // before them. The gap after them gets no row.
  expect(
    preview(
      text,
      numberedText(100, (line) => line === 50),
    ),
  ).toEqual(["(47)", "line 48", "line 49", "line 50", "new 50", "line 51", "line 52"]);
  expect(preview(text, text)).toEqual([]);
});

test("new text is shown whole, also a chapter in one line", () => {
  expect(preview([], numberedText(900))).toEqual(numberedText(900));
  // Exactly the longest length that is not cut.
  expect(preview([], ["字".repeat(20_000)])).toEqual(["字".repeat(20_000)]);
});
