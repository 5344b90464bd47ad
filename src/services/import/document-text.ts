import type { PdfExtractor } from "@/platform/platform";
import { extractDocxText } from "./docx/text";
import { extractPdfText } from "./pdf/text";

export const DOCUMENT_EXTENSION = /\.(txt|md|markdown|docx|pdf)$/i;

/** The file's name decides how it is read; `decode` reads plain text and Markdown. */
export async function documentText(
  name: string,
  bytes: Uint8Array,
  pdfExtractor: PdfExtractor,
  decode: (bytes: Uint8Array) => string,
): Promise<string> {
  if (/\.docx$/i.test(name)) return extractDocxText(bytes);
  if (/\.pdf$/i.test(name)) return extractPdfText(pdfExtractor, bytes);
  return decode(bytes);
}
