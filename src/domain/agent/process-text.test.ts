/*
 * Pins down how streamed text is cut and joined around the limit of 50,000 UTF-16 units per event.
 * Small builders make the events, so each case varies only the text, time, child or activity type
 * that it is about.
 */
import { expect, test } from "vitest";
import {
  mergeSubagentDelta,
  mergeThinkingProcessText,
  splitAgentProcessText,
} from "./process-text";

const thinking = (delta: string, occurredAt = "1") =>
  ({ type: "thinking-delta", occurredAt, delta }) as const;
const childText = (
  delta: string,
  childId = "c",
  type: "text-delta" | "thinking-delta" = "text-delta",
) => ({ type: "subagent", childId, activity: { type, delta } }) as const;

// In the last case, 49,999 letters, a pair of two units and 69,999 letters make 120,000 units. A
// cut at 50,000 would halve the pair, so the first piece ends one unit early and the last grows to
// 20,001.
test.each([
  ["nothing", "", [0]],
  ["as much as one event holds", "a".repeat(50_000), [50_000]],
  ["more", "a".repeat(120_000), [50_000, 50_000, 20_000]],
  [
    "a character of two units at the cut",
    `${"a".repeat(49_999)}😀${"a".repeat(69_999)}`,
    [49_999, 50_000, 20_001],
  ],
])("splits %s", (_, text, lengths) => {
  const pieces = splitAgentProcessText(thinking(text));
  expect(pieces.map(({ delta }) => delta.length)).toEqual(lengths);
  expect(pieces.map(({ delta }) => delta).join("")).toBe(text);
  // Text of a child run sits one level deeper, but must be cut at the same places.
  expect(
    splitAgentProcessText(childText(text)).map(({ activity }) => activity.delta.length),
  ).toEqual(lengths);
});

test("the reply itself is never split", () => {
  const reply = { type: "text-delta", delta: "a".repeat(60_000) } as const;
  expect(splitAgentProcessText(reply)).toEqual([reply]);
});

test("joins thinking that one event can hold, from the time of the first piece", () => {
  const half = "a".repeat(25_000);
  // Two halves make exactly 50,000 and still fit; one more letter makes 50,001, and nothing is
  // joined.
  expect(mergeThinkingProcessText(thinking(half, "1"), thinking(half, "2"))).toEqual(
    thinking(half + half, "1"),
  );
  expect(mergeThinkingProcessText(thinking(half), thinking(`${half}a`))).toBeUndefined();
  expect(mergeThinkingProcessText(undefined, thinking(half))).toBeUndefined();
});

test("joins the text of one child run, and nothing else", () => {
  expect(mergeSubagentDelta(childText("雪"), childText("夜"))).toEqual(childText("雪夜"));
  expect(mergeSubagentDelta(childText("雪"), childText("夜", "other"))).toBeUndefined();
  expect(
    mergeSubagentDelta<ReturnType<typeof childText>>(
      childText("雪"),
      childText("夜", "c", "thinking-delta"),
    ),
  ).toBeUndefined();
});
