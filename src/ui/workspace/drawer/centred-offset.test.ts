/*
 * Checks centring and the clamping at both ends of the scroll range.
 */
import { expect, test } from "vitest";
import { centredOffset } from "./centred-offset";

// Only the second case is unclamped: 1000 - 600 / 2 = 700. In the last one the content is shorter
// than the window.
test.each([
  [100, 600, 2000, 0],
  [1000, 600, 2000, 700],
  [1900, 600, 2000, 1400],
  [250, 600, 500, 0],
])("a row at %d in a window of %d over %d is centred at %d", (point, viewport, content, offset) => {
  expect(centredOffset(point, { viewport, content })).toBe(offset);
});
