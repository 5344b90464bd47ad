/*
 * Checks the scaling of usage bars and the format of call times.
 */
import { expect, test } from "vitest";
import { formatCallTime, withBarWidths } from "./format";

// 1 of 200 is 0.5 percent, raised to 3. A lone 0 is divided by 1, not by itself.
test.each([
  { totals: [50, 200, 1], percents: [25, 100, 3] },
  { totals: [0], percents: [3] },
])("bars for $totals are scaled to the largest and stay visible", ({ totals, percents }) => {
  const bars = withBarWidths(totals.map((total) => ({ totals: { total } })));
  expect(bars.map(({ percent }) => percent)).toEqual(percents);
});

test("a call's time is shown in local time", () => {
  // Month 2 is March, as JavaScript counts from 0.
  expect(formatCallTime(new Date(2026, 2, 5, 9, 7).toISOString())).toBe("3月5日 09:07");
});
