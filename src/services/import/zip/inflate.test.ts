import { constants, deflateRawSync, inflateRawSync, crc32 as zlibCrc32 } from "node:zlib";
import { expect, test } from "vitest";
import { Dice } from "../../../../tests/support/walk/dice";
import { crc32 } from "./crc32";
import { inflateRaw } from "./inflate";

const DAMAGED = "备份压缩包已损坏。";
const TOO_LARGE = "备份压缩包解压内容超过限制。";
const BLOCK_KINDS = [
  ["stored", { level: 0 }],
  ["fixed", { strategy: constants.Z_FIXED }],
  ["dynamic", {}],
  ["literal-only", { strategy: constants.Z_HUFFMAN_ONLY }],
] as const;

/** Noise, skewed bytes (which get long codes), runs, and repeats from near and far. */
function randomData(dice: Dice, size: number): Buffer {
  const data = Buffer.alloc(size);
  for (let at = 0; at < size; ) {
    const kind = dice.below(4);
    const distance = 1 + dice.below(Math.min(at, 2 ** (1 + dice.below(15))));
    for (const end = Math.min(size, at + 1 + dice.below(400)); at < end; at++) {
      if (kind === 0 && size % 2 === 0) data[at] = dice.below(256);
      else if (kind <= 1) data[at] = Math.clz32(dice.below(2 ** 32));
      else data[at] = data[at - distance] ?? 0;
    }
  }
  return data;
}

/** Bits in the order in which they are read. */
function bits(text: string): Uint8Array {
  const bytes = text.replaceAll(" ", "").match(/.{1,8}/g) ?? [];
  return Uint8Array.from(bytes, (byte) => Number.parseInt([...byte].reverse().join(""), 2));
}

test("agrees with zlib on random data at every level and strategy", () => {
  const dice = new Dice(1);
  for (let round = 0; round < 600; round++) {
    const data = randomData(dice, dice.below(2 ** (round % 19)));
    const options = { level: dice.below(10), strategy: dice.below(5), memLevel: 1 + dice.below(9) };
    const followed = Buffer.concat([deflateRawSync(data, options), randomData(dice, round % 3)]);
    expect(data.equals(inflateRaw(followed, data.length)), `round ${round}`).toBe(true);
    expect(crc32(data)).toBe(zlibCrc32(data));
  }
});

test("a damaged stream gives what zlib makes of it, or one of the two errors", () => {
  const dice = new Dice(2);
  for (let round = 0; round < 4000; round++) {
    const stream = deflateRawSync(randomData(dice, 2000), { strategy: dice.below(5) });
    stream[dice.below(stream.length)] = dice.below(256);
    const ours = outcomeOf(() => inflateRaw(stream, 50_000));
    const theirs = outcomeOf(() => inflateRawSync(stream, { maxOutputLength: 50_000 }));
    if (typeof theirs !== "string") expect(ours.toString("hex")).toBe(theirs.toString("hex"));
    else if (typeof ours === "string") expect([DAMAGED, TOO_LARGE]).toContain(ours);
  }
});

function outcomeOf(inflate: () => Uint8Array): Buffer | string {
  try {
    return Buffer.from(inflate());
  } catch (error) {
    return (error as Error).message;
  }
}

test.each(BLOCK_KINDS)(
  "a %s block fails one byte over the limit, and cut anywhere",
  (_, options) => {
    const data = randomData(new Dice(3), 1501);
    const stream = deflateRawSync(data, options);
    expect(() => inflateRaw(stream, data.length - 1)).toThrow(TOO_LARGE);
    for (let length = 0; length < stream.length; length++) {
      expect(() => inflateRaw(stream.subarray(0, length), data.length)).toThrow(DAMAGED);
    }
  },
);

test.each([
  ["block type 3", bits("1 11")],
  ["a stored length without its complement", Uint8Array.of(1, 1, 0, 0, 0, 65)],
  ["a reference to before the first byte", bits("1 10 0000001 00000 0000000")],
  ["length symbol 286", bits("1 10 01110001 11000110 00000 0000000")],
  ["distance symbol 30", bits("1 10 01110001 0000001 11110 0000000 00000000 00000000")],
  ["a table without codes", bits("1 01 00000 00000 0000 000 000 000 000 00000000")],
  [
    "a repeat past the last length",
    bits("1 01 00000 00000 0000 000 000 100 000 01111111 01111111"),
  ],
])("refuses %s", (_, stream) => {
  expect(() => inflateRaw(stream)).toThrow(DAMAGED);
});
