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

    test("takes the text that a page names for its glyphs, and passes over a glyph without any", async () => {
      const named = "/Span<</ActualText<feff6237d83ddc4dd83d>>>BDC <4e8c4e8c> Tj EMC"; // and half of one more
      const shown = `BT /F 4 Tf 9 9 Td <${"4e00".repeat(40)}> Tj ${named} <4e8c4e00> Tj ET`;
      const characters = pdfStream("", "2 beginbfchar <4e00> <4e00> <4e8c> <0001> endbfchar");
      const [catalog = "", tree = "", font = "", page = ""] = pdfObjects([""]);
      const mapped = font.replace("/Type0", "$&/ToUnicode 6 0 R");
      const file = pdfOfObjects([catalog, tree, mapped, page, pdfStream("", shown), characters]);
      expect(await read(file)).toBe(`${"一".repeat(40)}户👍一`);
    });

    test.each([
      [
        "keeps a short list whose bullets have no character",
        "<4e8c4e00>",
        "<4e8c4e094e00>",
        "一\n三一",
      ],
      [
        "keeps a table of contents whose dots have no character",
        "<4e004e8c4e8c4e8c4e8c4e094e8c>",
        "<4e8c4e034e8c00204e8c00204e8c4e09>",
        "一 三\n七 三",
      ],
      ["gives no text for lines of unknown glyphs", "<4e8c4e8c4e00>", "<4e8c4e8c4e09>", ""],
    ])("%s", async (_, first, second, text) => {
      const shown = `BT /F 4 Tf 9 99 Td ${first} Tj 0 -8 Td ${second} Tj ET`;
      const characters = pdfStream("", "1 beginbfchar <4e8c> <0001> endbfchar");
      const [catalog = "", tree = "", font = "", page = ""] = pdfObjects([""]);
      const mapped = font.replace("/Type0", "$&/ToUnicode 6 0 R");
      const file = pdfOfObjects([catalog, tree, mapped, page, pdfStream("", shown), characters]);
      expect(await read(file).catch(() => "")).toBe(text);
    });

    test("gives a text once that is drawn twice to look bold, and a chorus each time", async () => {
      const shown =
        "BT /F 4 Tf 9 99 Td <4e004e8c> Tj .3 0 Td <4e004e8c> Tj 0 -8 Td <4e004e00> Tj 0 -4 Td <4e004e8c> Tj 8 0 Td <4e004e8c> Tj ET";
      const file = pdfOfObjects(pdfObjects([""]).with(4, pdfStream("", shown)));
      expect(await read(file)).toBe("一二\n一一\n一二一二");
    });

    test("joins the characters of a vertical line, which stand one below the other", async () => {
      const shown = "BT /F 4 Tf 9 99 Td <4e00> Tj 0 -4 Td <4e8c> Tj 0 -9 Td <4e00> Tj ET";
      const file = pdfOfObjects(pdfObjects([""]).with(4, pdfStream("", shown)));
      expect(await read(file)).toBe("一二\n一");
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
