import { expect, test } from "vitest";
import { stableToken } from "./stable-token";

test("the token is FNV-1a, and takes in both bytes of a unit", () => {
  expect(["", "abc"].map(stableToken)).toEqual(["rt_811c9dc5", "rt_1a47e90b"]);
  expect(stableToken("\u4e61")).not.toBe(stableToken("a"));
});
