/*
 * Checks where both kinds of menu open, by exact coordinates: below the control, above it near the
 * foot of the window, and pushed inside the margins.
 */
import { expect, test } from "vitest";
import { getWorkspaceCreateMenuPosition, getWorkspaceProjectMenuPosition } from "./menu-position";

const PHONE = { width: 360, height: 640 };
/**
 * Too small for the menu both ways: the width shrinks to 200 - 2 * 8 = 184.
 */
const NARROW = { width: 200, height: 150 };

// Four rows make 4 * 44 + 12 = 188. At the foot, 604 + 188 passes the limit of 632, so the top is
// 560 - 188 = 372.
test.each([
  [
    "below its button",
    { x: 300, y: 100, width: 44 },
    PHONE,
    4,
    { left: 124, top: 144, width: 220 },
  ],
  [
    "above it at the foot",
    { x: 300, y: 560, width: 44 },
    PHONE,
    4,
    { left: 124, top: 372, width: 220 },
  ],
  [
    "inside at the left edge",
    { x: 20, y: 100, width: 44 },
    PHONE,
    4,
    { left: 8, top: 144, width: 220 },
  ],
  [
    "at the top of a low window",
    { x: 20, y: 40, width: 44 },
    NARROW,
    4,
    { left: 8, top: 8, width: 184 },
  ],
])("a work's menu opens %s", (_, anchor, window, rows, position) => {
  expect(getWorkspaceProjectMenuPosition({ ...anchor, height: 44 }, window, rows)).toEqual(
    position,
  );
});

test.each([
  ["below its row", { x: 16, y: 120, width: 270, height: 48 }, { left: 46, top: 168, width: 240 }],
  [
    "above it at the foot",
    { x: 16, y: 500, width: 270, height: 48 },
    { left: 46, top: 276, width: 240 },
  ],
  ["below its icon", { x: 230, y: 120, width: 44, height: 44 }, { left: 34, top: 164, width: 240 }],
])("the menu for new works opens %s", (_, anchor, position) => {
  // Leaves out the row count, so the default of 3 applies and the height is 224; at the foot that
  // gives 500 - 224 = 276.
  expect(getWorkspaceCreateMenuPosition(anchor, PHONE)).toEqual(position);
});
