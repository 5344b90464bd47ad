import { brotliCompressSync, deflateSync } from "node:zlib";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import {
  pdfBomb,
  pdfObjects,
  pdfOf,
  pdfOfObjects,
  pdfStream,
} from "../../../tests/support/documents/builders";
import { pdfJsExtractor } from "./extractor";

beforeAll(() => readLastPage(pdfOf(["一"]))); // loads pdf.js, so that no test counts that
afterEach(() => vi.restoreAllMocks());

async function readLastPage(bytes: Uint8Array): Promise<string> {
  const pdf = await pdfJsExtractor.open(bytes);
  return pdf.extractTextFromPage(pdf.getPageCount()).finally(pdf.close);
}

/** One page with text, where a piece of its objects is replaced and more follow from number 6. */
const changedPdf = (piece: string, replacement: string, ...more: string[]) =>
  pdfOfObjects([...pdfObjects(["一"]).map((one) => one.replace(piece, replacement)), ...more]);

test.each([
  [
    "a stream that is compressed twice",
    () => pdfBomb("[/FlateDecode/FlateDecode]", (data) => deflateSync(deflateSync(data))),
  ],
  ["a Brotli stream", () => pdfBomb("/BrotliDecode", (data) => brotliCompressSync(data))],
  [
    "many streams that each fit",
    () =>
      changedPdf(
        "/Contents 5 0 R",
        `/Contents[5 0 R ${"6 0 R ".repeat(50)}]`,
        pdfStream("/Filter/FlateDecode", deflateSync(Buffer.alloc(10 * 2 ** 20, " "))),
      ),
  ],
  ["a line of a million characters", () => pdfOf(["字".repeat(1_000_000)])],
  ["a string of millions of bytes", () => changedPdf("/Type0", `$&/X(${"a".repeat(5e6)})`)],
  ["a font with a billion widths", () => changedPdf("/CIDFontType0", "$&/W[0 1000000000 5]")],
  [
    "a font with millions of characters",
    () =>
      changedPdf(
        "/Type0",
        "$&/ToUnicode 6 0 R",
        pdfStream("", "1 beginbfrange <000000> <ffffff> <0041> endbfrange"),
      ),
  ],
])("refuses %s, and reads the next file", async (_, bomb) => {
  await expect(readLastPage(bomb())).rejects.toThrow("too much memory");
  expect(await readLastPage(pdfOf(["好"]))).toBe("好");
});

test("gives up on forms that draw each other a billion times, and lets timers run meanwhile", async () => {
  const forms = Array.from({ length: 9 }, (_, level) =>
    pdfStream(`/Subtype/Form/Resources<</XObject<</X ${8 + level} 0 R>>>>`, "/X Do ".repeat(10)),
  );
  const bytes = changedPdf(
    "/Contents 5 0 R",
    "/Contents 6 0 R/Resources<</XObject<</X 7 0 R>>>>",
    pdfStream("", "/X Do"),
    ...forms,
    pdfStream("/Subtype/Form/Resources<</Font<</F 3 0 R>>>>", "BT /F 4 Tf 9 9 Td <4e00> Tj ET"),
  );
  expect(await ticksUntilRefused(bytes, "too long")).toBeGreaterThan(10);
});

test("lets timers run while it checks a password of the newest kind", async () => {
  const hex = (bytes: number) => `<${"11".repeat(bytes)}>`;
  const keys = `/O${hex(48)}/U${hex(48)}/OE${hex(32)}/UE${hex(32)}/Perms${hex(16)}`;
  const bytes = pdfOf(["密"], `/Encrypt<</Filter/Standard/V 5/R 6/Length 256/P -4${keys}>>`);
  expect(await ticksUntilRefused(bytes, "password")).toBeGreaterThan(10);
});

test("finds pages that are not where the file says, without a stray rejection", async () => {
  const text = Buffer.from(pdfOf(["上", "下"])).toString("latin1");
  const wrong = text.replace(
    /(\d{10} 00000 n \n){4}trailer/,
    `${"0000000017 00000 n \n".repeat(4)}trailer`,
  );
  // An unhandled rejection fails the whole run.
  expect(await readLastPage(Buffer.from(wrong, "latin1"))).toBe("下");
});

/** On a slow clock, where every piece of work takes 100 ms. */
async function ticksUntilRefused(bytes: Uint8Array, reason: string): Promise<number> {
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => (now += 100));
  let ticks = 0;
  const timer = setInterval(() => ticks++);
  await expect(readLastPage(bytes).finally(() => clearInterval(timer))).rejects.toThrow(reason);
  return ticks;
}
