import type { Random } from "@/platform/platform";

const MAX_TIME = 2 ** 48 - 1;
const MAX_COUNTER = 2 ** 41 - 1;

/** Time-ordered ids (RFC 9562). Without a given time, each is greater than the one before. */
export const uuidv7 = createUuidv7Generator();

export function createUuidv7Generator(): (random: Random, time?: number) => string {
  let lastTime = 0;
  let counter: number | undefined;
  return (random, givenTime) => {
    const time = givenTime ?? Math.max(Date.now(), lastTime);
    if (!Number.isInteger(time) || time < 0 || time > MAX_TIME) {
      throw new RangeError(`UUIDv7 timestamp must be an integer between 0 and ${MAX_TIME}`);
    }
    if (givenTime === undefined) lastTime = time;
    if (counter === MAX_COUNTER) throw new RangeError("UUIDv7 generator sequence exhausted");
    const bytes = random.bytes(16);
    counter =
      counter === undefined
        ? bytes.subarray(1, 6).reduce((number, byte) => number * 256 + byte, 0)
        : counter + 1;
    bytes.set([
      ...[40, 32, 24, 16, 8, 0].map((lowest) => bits(time, lowest, 8)),
      0x70 | bits(counter, 37, 4),
      bits(counter, 29, 8),
      0x80 | bits(counter, 23, 6),
      bits(counter, 15, 8),
      bits(counter, 7, 8),
      (bits(counter, 0, 7) << 1) | ((bytes[11] ?? 0) & 1),
    ]);
    return Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0"))
      .join("")
      .replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
  };
}

/** By division, since shifts only reach 32 bits. */
function bits(value: number, lowest: number, count: number): number {
  return Math.floor(value / 2 ** lowest) % 2 ** count;
}
