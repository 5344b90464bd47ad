import type { PdfErrorCode } from "@/platform/platform";

/** The `code` of pdf.js's password exception when a password was given. */
const WRONG_PASSWORD = 2;

export function withErrorCode(cause: unknown): Error & { readonly code: PdfErrorCode } {
  const message = cause instanceof Error ? cause.message : "Unknown error";
  return Object.assign(new Error(message, { cause }), { code: codeOf(cause) });
}

function codeOf(error: unknown): PdfErrorCode {
  if (!(error instanceof Error)) return "UNKNOWN";
  if (error.name === "InvalidPDFException") return "CORRUPT_PDF";
  if (error.name !== "PasswordException") return "UNKNOWN";
  const wasWrong = "code" in error && error.code === WRONG_PASSWORD;
  return wasWrong ? "INCORRECT_PASSWORD" : "PASSWORD_REQUIRED";
}
