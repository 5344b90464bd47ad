import { isRecord } from "@/domain/core/is-record";
import type { PdfDocument, PdfErrorCode } from "@/platform/platform";

const ERROR_CODES = ["PASSWORD_REQUIRED", "INCORRECT_PASSWORD", "CORRUPT_PDF"] as const;

/** Closes the document however the task ends. */
export async function withPdf<T>(
  opening: Promise<PdfDocument>,
  task: (pdf: PdfDocument) => Promise<T>,
): Promise<T> {
  const pdf = await opening;
  try {
    return await task(pdf);
  } finally {
    await pdf.close();
  }
}

export function pdfErrorCode(error: unknown): PdfErrorCode {
  return ERROR_CODES.find((code) => isRecord(error) && error.code === code) ?? "UNKNOWN";
}

export function isPasswordError(error: unknown): boolean {
  const code = pdfErrorCode(error);
  return code === "PASSWORD_REQUIRED" || code === "INCORRECT_PASSWORD";
}
