/*
 * Checks the page offset and the page a drag settles on, above all around the threshold and for
 * unusable numbers.
 */
import { expect, test } from "vitest";
import { getWorkspaceModeAfterDrag, getWorkspacePageOffset } from "./modes";

test.each([0, -5, Number.NaN])("the page offset is 0 while the pager is %d wide", (width) => {
  expect(getWorkspacePageOffset("writing", width)).toBe(0);
});

// A third of 300 is 100. From writing, offset 200 has moved 100 and switches; 201 has moved 99 and
// stays.
test.each([
  ["chat", 100, 300, "writing"],
  ["chat", 99, 300, "chat"],
  ["chat", -40, 300, "chat"],
  ["writing", 200, 300, "chat"],
  ["writing", 201, 300, "writing"],
  ["writing", 320, 300, "writing"],
  ["writing", Number.NaN, 300, "writing"],
  ["chat", 100, 0, "chat"],
] as const)("a drag from %s to %d of %d ends on %s", (start, offset, width, mode) => {
  expect(getWorkspaceModeAfterDrag(start, offset, width)).toBe(mode);
});
