export type TextMismatch =
  "lone-surrogate" | "truncated" | "bom" | "carriage-return" | "nul" | "control" | "other";

/** A file that was read back differs from what was written. */
export class WriteVerificationError extends Error {
  override readonly name = "WriteVerificationError";

  constructor(
    readonly path: string,
    readonly stage: "temporary" | "commit",
    readonly mismatch: TextMismatch,
  ) {
    super(`${path} ${stage === "temporary" ? "写入" : "提交"}校验失败。`);
  }
}

/** Classifies the first difference, to tell what the device failed to store. */
export function textMismatchKind(expected: string, actual: string): TextMismatch {
  if (!expected.isWellFormed()) return "lone-surrogate";
  const length = Math.min(expected.length, actual.length);
  let at = 0;
  while (at < length && expected.charCodeAt(at) === actual.charCodeAt(at)) at += 1;
  if (at === length) return "truncated";
  return mismatchAt(expected.charCodeAt(at));
}

function mismatchAt(unit: number): TextMismatch {
  if (unit === 0xfeff) return "bom";
  if (unit === 0x0d) return "carriage-return";
  if (unit === 0) return "nul";
  return unit < 0x20 ? "control" : "other";
}
