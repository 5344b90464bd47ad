/*
 * Checks that a title in use gets the first free number, with the suffix counted in the 256
 * characters, and that one long-lived FreeTitles agrees with a naive search from 2.
 */
import { expect, test } from "vitest";
import { FreeTitles, nextMarketplaceTitle } from "./titles";

test.each([
  ["a free title stays, however long", "甲".repeat(300), [], "甲".repeat(300)],
  ["the first free number is taken", "A", ["A", "A (2)", "a (3)"], "A (3)"],
  ["a full title makes room", "甲".repeat(256), ["甲".repeat(256)], `${"甲".repeat(252)} (2)`],
  [
    "the cut splits no character",
    `a${"😀".repeat(127)}`,
    [`a${"😀".repeat(127)}`],
    `a${"😀".repeat(125)} (2)`,
  ],
])("%s", (_, wanted, inUse, expected) => {
  expect(nextMarketplaceTitle(wanted, inUse)).toBe(expected);
});

test("many titles in a row get what the plain rule gives", () => {
  const long = "甲".repeat(250);
  const pool = ["A", "A (2)", "A (11)", "B", `${long}一二三`, `${long}一二四`, `${long}一五六`];
  const titles = new FreeTitles();
  const inUse = new Set<string>();
  for (let turn = 0; turn < 900; turn++) {
    const wanted = pool[(turn * turn + (turn >> 2)) % pool.length] ?? "";
    let plain = wanted;
    // The suffix is three characters plus the digits, so 253 less the digits stay. With (2), the
    // titles ending in 一二三 and 一二四 both keep 252 characters and compete for one candidate; with
    // (10), 一五六 joins them.
    for (let n = 2; inUse.has(plain); n++) plain = `${wanted.slice(0, 253 - `${n}`.length)} (${n})`;
    inUse.add(plain);
    expect(titles.take(wanted)).toBe(plain);
  }
});

test("the numbers end", () => {
  // Takes "A" and the numbers 2 to 99,999, so every candidate below the limit is in use.
  const inUse = ["A", ...Array.from({ length: 99_998 }, (_, at) => `A (${at + 2})`)];
  expect(() => nextMarketplaceTitle("A", inUse)).toThrow("无法为技能分配唯一名称。");
});
