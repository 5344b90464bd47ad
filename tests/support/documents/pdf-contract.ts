import { deflateSync } from "node:zlib";
import { describe, expect, test } from "vitest";
import { describeWithSamples } from "../samples";
import { lockedPdf, pdfBomb, pdfObjects, pdfOf, pdfOfObjects, pdfStream } from "./builders";
import { expectSampleOutcome, sampleDocuments } from "./samples";

/** What `extractPdfText` must do with pdf.js, in every engine. */
export function testPdfReading(where: string, read: (bytes: Uint8Array) => Promise<string>): void {
  describe(`reading a PDF ${where}`, () => {
    test("finds Chinese text whose font is not embedded, and marks empty pages", async () => {
      expect(await read(pdfOf(["", "第一回\n话说天下大势，分久必合。"]))).toBe(
        "[第 1 页未提取到文字，可能为空白页或扫描页；图片内容未识别]\n\n第一回\n话说天下大势，分久必合。",
      );
    });

    test("keeps every line of a page that arrives in several chunks", async () => {
      const page = Array.from({ length: 140 }, (_, line) => `第${line}行`).join("\n");
      expect(await read(pdfOf([page]))).toBe(page);
    });

    test("reads a page that is compressed twice", async () => {
      const content = deflateSync(deflateSync("BT /F 4 Tf 9 9 Td <4e8c> Tj ET"));
      const stream = pdfStream("/Filter[/FlateDecode/FlateDecode]", content);
      expect(await read(pdfOfObjects(pdfObjects([""]).with(4, stream)))).toBe("二");
    });

    test.each([
      ["needs a password", lockedPdf(), "PDF 受密码保护"],
      ["is cut off", pdfOf(["一"]).slice(0, 200), "无法提取 PDF 文字"],
      ["has no bytes", new Uint8Array(), "无法提取 PDF 文字"],
      ["holds a compression bomb", pdfBomb(), "无法提取 PDF 文字"],
      ["has no text", pdfOf(["", ""]), "PDF 没有可提取文字"],
    ])("refuses a file that %s", async (_, bytes, refusal) => {
      await expect(read(bytes)).rejects.toThrow(refusal);
    });
  });

  describeWithSamples(`sample PDFs ${where}`, () => {
    test.each(sampleDocuments(/\.pdf$/))("$name", (sample) =>
      expectSampleOutcome(sample, () => read(sample.bytes)),
    );
  });
}
