/*
 * Pins down where a popover goes for anchors at various places in one 400 by 800 container. The
 * expected numbers follow from a margin of 8 to the safe area and a gap of 4 to the anchor, so
 * they change with those spacing tokens.
 */
import { expect, test } from "vitest";
import { getFormPopoverPosition } from "./popover-position";

const CONTAINER = { width: 400, height: 800 };
const INSETS = { top: 24, right: 0, bottom: 16, left: 0 };

// In the third case the panel starts at 400 + 48 + 4 = 452 and has 776 - 452 = 324 below it. That
// is enough, although there are 364 above. Its left is 392 - 280 = 112, as it would otherwise
// cross the right edge.
test.each([
  [
    "a low field opens upwards",
    [16, 600, 200, 48],
    280,
    { left: 16, width: 280, bottom: 204, maxHeight: 440 },
  ],
  [
    "a high one downwards",
    [16, 100, 200, 48],
    280,
    { left: 16, width: 280, top: 152, maxHeight: 440 },
  ],
  [
    "enough space below wins over more above",
    [300, 400, 80, 48],
    280,
    { left: 112, width: 280, top: 452, maxHeight: 324 },
  ],
  [
    "a small menu is as wide as its anchor",
    [300, 400, 80, 48],
    0,
    { left: 300, width: 80, top: 452, maxHeight: 324 },
  ],
  [
    "nothing is wider than the screen",
    [0, 100, 390, 48],
    600,
    { left: 8, width: 384, top: 152, maxHeight: 440 },
  ],
  [
    "an anchor scrolled out of sight",
    [16, 900, 200, 48],
    280,
    { left: 16, width: 280, bottom: 24, maxHeight: 440 },
  ],
] as const)("%s", (_, [x, y, width, height], minimumWidth, position) => {
  const anchor = { x, y, width, height };
  expect(getFormPopoverPosition(anchor, CONTAINER, INSETS, minimumWidth)).toEqual(position);
});
