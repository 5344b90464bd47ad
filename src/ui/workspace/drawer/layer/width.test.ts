/*
 * Checks the drawer's width for ordinary windows, at its cap and for unusable sizes.
 */
import { expect, test } from "vitest";
import { workspaceDrawerWidth } from "./width";

// 393 gives 294.75, rounded to 295; 480 lands exactly on the cap.
test.each([
  [320, 240],
  [393, 295],
  [480, 360],
  [1080, 360],
  [0, 270],
  [-5, 270],
  [Number.NaN, 270],
  [Number.POSITIVE_INFINITY, 270],
])("in a window %d wide the drawer is %d wide", (windowWidth, width) => {
  expect(workspaceDrawerWidth(windowWidth)).toBe(width);
});
