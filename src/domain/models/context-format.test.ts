/*
 * Pins how token counts and percentages are written out for display.
 */
import { expect, test } from "vitest";
import { formatContextPercentage, formatContextTokens } from "./context-format";

test("only the whole part of a count is grouped", () => {
  expect([999, 1_234_567, 1234.5678].map(formatContextTokens)).toEqual([
    "999",
    "1,234,567",
    "1,234.5678",
  ]);
});

test("a percentage has one decimal at most, and a tiny one isn't shown as zero", () => {
  // 12.25 becomes 122.5 tenths, which round up to 123, and 99.96 rounds up to a whole 100.
  expect([0, 0.05, 12.25, 50, 99.96].map(formatContextPercentage)).toEqual([
    "0%",
    "<0.1%",
    "12.3%",
    "50%",
    "100%",
  ]);
});
