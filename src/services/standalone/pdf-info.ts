import type { PdfDocument, PdfErrorCode, PdfExtractor } from "@/platform/platform";
import { isPasswordError, pdfErrorCode, withPdf } from "@/services/import/pdf/open";
import { replaceRadicals } from "@/services/import/pdf/radicals";

export type PdfTextInfo = {
  readonly text: string;
  readonly pageCount: number;
  readonly isEncrypted: boolean;
} & (
  | { readonly success: true }
  | {
      readonly success: false;
      readonly passwordRequired?: true;
      readonly error: string;
      readonly errorCode: PdfErrorCode;
    }
);

/** A whole PDF, without the limits and refusals of `extractPdfText`. Never fails. */
export async function extractTextWithInfo(
  extractor: PdfExtractor,
  bytes: Uint8Array,
  password?: string,
): Promise<PdfTextInfo> {
  const isEncrypted = await isPasswordProtected(extractor, bytes);
  try {
    return await withPdf(extractor.open(bytes, password), async (pdf) => ({
      text: await extractText(pdf),
      pageCount: pdf.getPageCount(),
      success: true,
      isEncrypted,
    }));
  } catch (error) {
    return {
      text: "",
      pageCount: 0,
      success: false,
      isEncrypted,
      ...(isPasswordError(error) && { passwordRequired: true }),
      error: error instanceof Error ? error.message : "Unknown error",
      errorCode: pdfErrorCode(error),
    };
  }
}

function isPasswordProtected(extractor: PdfExtractor, bytes: Uint8Array): Promise<boolean> {
  return withPdf(extractor.open(bytes), async () => false).catch(isPasswordError);
}

async function extractText(pdf: PdfDocument): Promise<string> {
  const pages: string[] = [];
  for (let page = 1; page <= pdf.getPageCount(); page++) {
    pages.push(await pdf.extractTextFromPage(page));
  }
  return replaceRadicals(pages.join("\n\n"));
}
