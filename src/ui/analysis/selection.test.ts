/*
 * Pins down the rules for ticking stories and presets: what a toggle does at the limit, and how
 * presets for one story restrict the choice.
 */
import { expect, test } from "vitest";
import { blankProfile } from "./profiles/drafts";
import { profileBlockReason, sourceLimitFor, toggleId } from "./selection";

const joint = { ...blankProfile(), id: "joint" };
/**
 * Differs from `joint` only in id and mode, so different outcomes below come from the mode.
 */
const single = { ...joint, id: "single", selectionMode: "single" } as const;

// Unticking ignores the limit. At a limit of 1 a new id replaces the old one, while a full list
// under a larger limit stays as it is.
test.each([
  [["a", "b"], "a", 2, ["b"]],
  [["a"], "b", 1, ["b"]],
  [["a"], "b", 2, ["a", "b"]],
  [["a", "b"], "c", 2, ["a", "b"]],
])("%j toggled with %s under a limit of %i is %j", (ids, id, limit, expected) => {
  expect(toggleId(ids, id, limit)).toEqual(expected);
});

test("a preset for one story and a choice of several exclude each other", () => {
  // "gone" matches no preset and does not affect the limit.
  expect(sourceLimitFor([joint, single], ["joint", "gone"])).toBe(10);
  expect(sourceLimitFor([joint, single], ["joint", "single"])).toBe(1);
  expect(profileBlockReason(single, 5, 2)).toBe("单本预设，当前已选 2 本短篇");
  expect(profileBlockReason(joint, 5, 2)).toBeNull();
  // Both rules are broken here, and the limit on presets is the one reported.
  expect(profileBlockReason(single, 6, 2)).toBe("最多同时选择 6 个预设");
});
