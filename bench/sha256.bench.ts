import { sha256 as nobleSha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { Bench } from "./run";

const IMAGE = new Uint8Array(5 * 2 ** 20).map((_, at) => at * 31 + (at >> 8));
const IDS = Array.from({ length: 20_000 }, (_, at) => `chapter_20261217t160031_${at}`);
const PAGE = "他推开门，屋里没有人。".repeat(200);

/** Hashing must not freeze the screen: an image when it is attached, ids whenever files are named. */
const sha256: Bench = async (compare) => {
  await compare({
    what: "hash an image of 5 MiB",
    ours: ["ours", () => sha256Hex(IMAGE)],
    beside: ["@noble/hashes", () => bytesToHex(nobleSha256(IMAGE))],
  });
  await compare({
    what: "hash 20,000 ids",
    ours: ["ours", () => IDS.map((id) => sha256Hex(utf8Encode(id)))],
    beside: [
      "@noble/hashes",
      () => IDS.map((id) => bytesToHex(nobleSha256(new TextEncoder().encode(id)))),
    ],
  });
  await compare({
    what: "hash 200 pages",
    ours: ["ours", () => repeat(200, () => sha256Hex(utf8Encode(PAGE)))],
    beside: [
      "@noble/hashes",
      () => repeat(200, () => bytesToHex(nobleSha256(new TextEncoder().encode(PAGE)))),
    ],
  });
};

function repeat(times: number, task: () => unknown): void {
  for (let round = 0; round < times; round++) task();
}

export default sha256;
