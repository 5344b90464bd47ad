import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { sha256Hex, utf8Decode, utf8Encode } from "./sha256";

test("digests are those of the standard, wherever the input ends in its block", () => {
  const memory = new Uint8Array(1000).map((_, at) => at * 31 + (at >> 3));
  for (let length = 0; length <= 200; length++) {
    const bytes = memory.subarray(5, 5 + length);
    expect(sha256Hex(bytes)).toBe(createHash("sha256").update(bytes).digest("hex"));
  }
  expect(sha256Hex(utf8Encode("第一章 🐉"))).toBe(
    createHash("sha256").update("第一章 🐉", "utf8").digest("hex"),
  );
});

test("texts come back from their bytes as they were", () => {
  const text = "\uFEFF第一章\r\n🐉 é";
  expect(utf8Decode(utf8Encode(text))).toBe(text);
  expect([...utf8Encode("\uD83D!")]).toEqual([0xef, 0xbf, 0xbd, 0x21]);
});
