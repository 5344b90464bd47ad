import { deflateRawSync } from "node:zlib";
import { inflateSync } from "fflate";
import { inflateRaw } from "@/services/import/zip/inflate";
import { Dice } from "../tests/support/walk/dice";
import type { Bench } from "./run";

const SIZE = 4 * 2 ** 20;
const dice = new Dice(1);

/** Few characters are common and many are rare, as in prose. */
const prose = (length: number) =>
  String.fromCharCode(...Array.from({ length }, () => 0x4e00 + dice.below(1 + dice.below(2500))));
const wordParagraph = () =>
  `<w:p w:rsidR="${dice.below(2 ** 24)}"><w:pPr><w:ind w:firstLine="420"/></w:pPr><w:r><w:rPr><w:rFonts w:hint="eastAsia"/></w:rPr><w:t>${prose(30)}</w:t></w:r></w:p>`;

const INPUTS = {
  "a Word file's XML": Array.from({ length: 20_000 }, wordParagraph),
  "Chinese text": Array.from({ length: 1500 }, () => prose(1000)),
};

/** The largest entry that a Word file may have is inflated while the screen waits. */
const inflate: Bench = async (compare) => {
  for (const [what, pieces] of Object.entries(INPUTS)) {
    const compressed = new Uint8Array(deflateRawSync(Buffer.alloc(SIZE, pieces.join(""))));
    await compare({
      what: `inflate 4 MiB of ${what}`,
      ours: ["ours", () => inflateRaw(compressed, SIZE)],
      beside: ["fflate", () => inflateSync(compressed)],
    });
  }
};

export default inflate;
