/*
 * Checks that one awkward value gives the exact same text in whatever order its members were
 * added.
 */
import { expect, test } from "vitest";
import { stableSyncJson } from "./canonical-json";

test("a value has one text, however its members were put together", () => {
  // Objects list "9" before "10" by themselves, so the expected text also proves that names are
  // sorted as strings.
  const value = {
    b: [1.5, -0, undefined, null],
    a: undefined,
    "10": '雨"\n',
    "9": {},
    "😀": true,
    "～": 1,
  };
  // By code units: the emoji's first one is the smaller.
  const text = '{"10":"雨\\"\\n","9":{},"b":[1.5,0,null,null],"😀":true,"～":1}';
  expect(stableSyncJson(value)).toBe(text);
  expect(stableSyncJson(Object.fromEntries(Object.entries(value).reverse()))).toBe(text);
});
