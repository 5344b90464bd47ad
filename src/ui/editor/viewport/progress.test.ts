/*
 * Checks the conversions between scroll offset, progress and caret, including values out of range.
 */
import { expect, test } from "vitest";
import {
  offsetFromViewportProgress,
  textRangeFromViewportProgress,
  viewportProgress,
} from "./progress";

// The scrollable range is content minus view: 50 / (1100 - 100) is 0.05.
test.each([
  [50, 1100, 100, 0.05],
  [-20, 1100, 100, 0],
  [2000, 1100, 100, 1],
  [50, 100, 100, 0],
  [Number.NaN, 1100, 100, 0],
])(
  "an offset of %d in a text of %d seen through %d is %d of the way",
  (offset, content, view, progress) => {
    expect(viewportProgress(offset, content, view)).toBe(progress);
  },
);

// The view is 100 high, so a text of 80 cannot scroll and stays at 0.
test.each([
  [0.25, 1100, 250],
  [1.5, 1100, 1000],
  [0.5, 80, 0],
])("%d of the way through %d is an offset of %d", (progress, content, offset) => {
  expect(offsetFromViewportProgress(progress, content, 100)).toBe(offset);
});

// Half of 5 units is 2.5, which rounds up to 3.
test.each([
  [0.5, "他推开门。", 3],
  [1, "推开门", 3],
  [0.5, "", 0],
  [Number.NaN, "门", 0],
  [0.5, "门😀窗", 1], // half of 4 units would split the emoji
])("the caret for %d of %s is %d", (progress, text, caret) => {
  expect(textRangeFromViewportProgress(progress, text)).toEqual({ start: caret, end: caret });
});
