/*
 * Pins the accepted ranges, the number format and the order of the checks for the two limits.
 */
import { expect, test } from "vitest";
import { validateModelLimits } from "./limits";

const WINDOW = { warning: "请输入 1024–10000000 之间的上下文长度。" };
const OUTPUT = { warning: "请输入 1–2000000 之间的最大输出长度。" };

// Both ends of each range are accepted. In the row with "1023" and "0" both values are wrong, and
// the window's warning wins.
test.each([
  [" 01024 ", "1024", { limits: { contextWindow: 1024, maxTokens: 1024 } }],
  ["10000000", "2000000", { limits: { contextWindow: 10_000_000, maxTokens: 2_000_000 } }],
  ["1023", "0", WINDOW],
  ["10000001", "1", WINDOW],
  ["", "1", WINDOW],
  ["+8192", "1", WINDOW],
  ["8e3", "1", WINDOW],
  ["８１９２", "1", WINDOW],
  ["8192", "0", OUTPUT],
  ["8192", "1.0", OUTPUT],
  ["10000000", "2000001", OUTPUT],
  ["8192", "8193", { warning: "最大输出长度不能超过上下文长度。" }],
])("a context window of %j with an output limit of %j", (window, output, expected) => {
  expect(validateModelLimits(window, output)).toEqual(expected);
});
