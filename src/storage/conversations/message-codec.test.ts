/*
 * Sends plain values through `encodeValue` and `decodeValue` without a store. The maps of
 * references and texts stay empty, because none of the texts here lies in a blob of its own.
 */
import { expect, test } from "vitest";
import { decodeValue, encodeValue } from "./message-codec";

test("every name is a member of its own, whatever it means to the language", () => {
  const text = '{"__proto__":{"status":"x"},"constructor":null,"":[1,true,"文"]}';
  const decoded = decodeValue(encodeValue(JSON.parse(text), new Map()), new Map());
  expect(JSON.stringify(decoded)).toBe(text);
  expect(Object.getPrototypeOf(decoded)).toBe(Object.prototype);
});

test("a number that JSON cannot hold is refused instead of lost", () => {
  expect(() => encodeValue([Number.POSITIVE_INFINITY], new Map())).toThrow(
    "会话包含无法保存的数据。",
  );
});
