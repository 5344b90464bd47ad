import { expect, test } from "vitest";
import { pdfJsExtractor } from "@/platform/pdf/extractor";
import { extractTextWithInfo } from "@/services/standalone/pdf-info";
import { lockedPdf, pdfOf } from "../../../../tests/support/documents/builders";
import { testPdfReading } from "../../../../tests/support/documents/pdf-contract";
import { Dice } from "../../../../tests/support/walk/dice";
import { extractPdfText, readPdfPages } from "./text";

testPdfReading("in Node", (bytes) => extractPdfText(pdfJsExtractor, bytes));

const readPages = (...pages: string[]) =>
  readPdfPages(pages.length, async (page) => pages[page - 1] ?? "");

test.each([0, 201, 2.5])("refuses a page count of %s", async (count) => {
  await expect(readPdfPages(count, async () => "文")).rejects.toThrow("PDF 页数无效或超过 200 页");
});

test("reads 200 pages, each trimmed and with line feeds for form feeds", async () => {
  const text = await readPdfPages(200, async () => "\u3000上\f下 \n");
  expect(text.split("\n\n")).toEqual(Array(200).fill("上\n下"));
});

test("the limit counts separators and placeholders", async () => {
  const room = 100_000 - (await readPages("", "字")).length + 1;
  expect(await readPages("", "字".repeat(room))).toHaveLength(100_000);
  await expect(readPages("", "字".repeat(room + 1))).rejects.toThrow("PDF 正文超过 10 万字符");
});

test("radicals become the characters they look like, and punctuation stays", async () => {
  const radicals = "\u2F3E\u2F00\u2F08，\u2ED3\u2EDB！\u2E87\u2EF3（\u2FD5\u2E80）";
  expect(await readPages(radicals)).toBe("户一人，长风！𠘨龟（龠\u2E80）");
});

const mutationDice = new Dice(1);
test.each([1, 2, 3, 4, 5])("mutated PDFs give a text or a refusal (%i)", async () => {
  for (let round = 0; round < 30; round++) {
    const bytes = pdfOf(["话说", "天下"]);
    for (let left = 3; left > 0; left--)
      bytes[mutationDice.below(bytes.length)] = mutationDice.below(256);
    const outcome = await extractPdfText(pdfJsExtractor, bytes).catch(
      (error) => error.detail.message,
    );
    expect(outcome).toMatch(/\S/);
  }
});

test.each([
  [
    pdfOf(["上", "下"]),
    undefined,
    { success: true, text: "上\n\n下", pageCount: 2, isEncrypted: false },
  ],
  [lockedPdf(), undefined, { errorCode: "PASSWORD_REQUIRED", passwordRequired: true }],
  [lockedPdf(), "wrong", { errorCode: "INCORRECT_PASSWORD", isEncrypted: true }],
  [new Uint8Array(9), undefined, { errorCode: "CORRUPT_PDF", success: false, isEncrypted: false }],
])("tells what it found in a PDF (%#)", async (bytes, password, info) => {
  expect(await extractTextWithInfo(pdfJsExtractor, bytes, password)).toMatchObject(info);
});
