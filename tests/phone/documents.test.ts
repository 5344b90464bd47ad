import { expect, test } from "@jest/globals";
import { devicePlatform } from "@/platform/device-platform";
import { extractDocxText } from "@/services/import/docx/text";
import { extractPdfText } from "@/services/import/pdf/text";
import { docxOf, paragraph, pdfOf } from "../support/documents/builders";
import { testPdfReading } from "../support/documents/pdf-contract";

// Node has these and a phone does not; pdf.js would use them.
for (const name of ["DecompressionStream", "MessageChannel", "Float16Array"]) {
  Reflect.deleteProperty(globalThis, name);
}

test("pdf.js is not evaluated until a PDF is opened", async () => {
  const { pdfExtractor } = devicePlatform();
  expect("pdfjsLib" in globalThis).toBe(false); // it announces itself there
  await extractPdfText(pdfExtractor, pdfOf(["一"]));
  expect("pdfjsLib" in globalThis).toBe(true);
});

testPdfReading("on the phone", (bytes) => extractPdfText(devicePlatform().pdfExtractor, bytes));

test("a Word file is read with the phone's text decoder", () => {
  expect(extractDocxText(docxOf(paragraph("话说天下大势𠮷")))).toBe("话说天下大势𠮷");
});
