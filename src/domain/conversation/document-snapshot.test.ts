/*
 * Checks both sides of the length limit, and that the cuts respect surrogate pairs.
 */
import { expect, test } from "vitest";
import { createDocumentSnapshot } from "./document-snapshot";

test("a long document loses its middle, and no character is cut in half", () => {
  // Exactly 20,000 is still whole; only a longer text is cut.
  const whole = "雨".repeat(20_000);
  expect(createDocumentSnapshot(whole)).toMatchObject({ content: whole, truncated: false });

  // The first character takes one code unit and each emoji two, so a cut at 10,000 would split an
  // emoji. The start therefore ends at 1 + 2 × 4999 = 9999.
  const { content, ...facts } = createDocumentSnapshot(`首${"😀".repeat(10_000)}尾`);
  expect(facts).toEqual({ originalLength: 20_002, truncated: true });
  const [start, , end] = content.split("\n\n");
  expect([start, end]).toEqual([`首${"😀".repeat(4999)}`, `${"😀".repeat(4999)}尾`]);
});
