/*
 * Extracts a PDF's text in the page, from bytes passed as plain numbers.
 */
import { pdfJsExtractor } from "@/platform/pdf/extractor";
import { extractPdfText } from "@/services/import/pdf/text";

export const pdfReader = {
  read: (bytes: readonly number[]) => extractPdfText(pdfJsExtractor, Uint8Array.from(bytes)),
};
