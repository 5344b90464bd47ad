// Cuts a tool's output down to what a model may be given.

import { utf8Encode } from "@/domain/core/sha256";
import { textEnd, textStart } from "@/domain/core/text/cut-text";

/**
 * This and the byte limit apply together, and a text must keep within both to stay whole.
 */
export const DEFAULT_MAX_LINES = 2000;
export const DEFAULT_MAX_BYTES = 50 * 1024;
export const GREP_MAX_LINE_LENGTH = 500;

export interface TruncationOptions {
  readonly maxLines?: number;
  readonly maxBytes?: number;
}

/**
 * The totals describe the text that came in, the output counts what `content` holds. For an uncut
 * text they agree, and `truncatedBy` is null.
 */
export interface TruncationResult {
  readonly content: string;
  readonly truncated: boolean;
  readonly truncatedBy: "lines" | "bytes" | null;
  readonly totalLines: number;
  readonly totalBytes: number;
  readonly outputLines: number;
  readonly outputBytes: number;
  /** Only at the tail: the content begins inside a line. */
  readonly lastLinePartial: boolean;
  /** Only at the head: not even one line fits. */
  readonly firstLineExceedsLimit: boolean;
  readonly maxLines: number;
  readonly maxBytes: number;
}

/** Keeps whole lines from the start. */
export function truncateHead(text: string, options: TruncationOptions = {}): TruncationResult {
  const { lines, whole, fits } = measure(text, options);
  if (fits) return whole;
  if (utf8ByteLength(lines[0] ?? "") > whole.maxBytes) {
    // The cause is set again because `cutTo` would name "lines" if `maxLines` were 0.
    return { ...cutTo(whole, [], "bytes"), truncatedBy: "bytes", firstLineExceedsLimit: true };
  }
  const { kept, reason } = keepLines(lines, whole);
  return cutTo(whole, kept, reason);
}

/** Keeps whole lines from the end, or the end of the last line if that alone is too long. */
export function truncateTail(text: string, options: TruncationOptions = {}): TruncationResult {
  const { lines, whole, fits } = measure(text, options);
  if (fits) return whole;
  // Reversing the lines lets the same loop count from the end; the kept ones are turned back
  // before they are joined.
  const { kept, reason } = keepLines(lines.toReversed(), whole);
  // Nothing kept for the reason "bytes" means that the last line alone is too long. With
  // `maxLines` at 0 nothing is kept either, but the reason is "lines" and no partial line is
  // wanted.
  if (kept.length > 0 || reason !== "bytes") return cutTo(whole, kept.reverse(), reason);
  const partial = endWithinBytes(lines.at(-1) ?? "", whole.maxBytes);
  return { ...cutTo(whole, [partial], reason), lastLinePartial: true };
}

function measure(
  text: string,
  { maxLines = DEFAULT_MAX_LINES, maxBytes = DEFAULT_MAX_BYTES }: TruncationOptions,
) {
  const lines = text.split("\n");
  // A final line break ends a line and does not begin another: "a\n" is one line, and an empty
  // text has none.
  if (lines.at(-1) === "") lines.pop();
  const totalBytes = utf8ByteLength(text);
  const whole: TruncationResult = {
    content: text,
    truncated: false,
    truncatedBy: null,
    totalLines: lines.length,
    totalBytes,
    outputLines: lines.length,
    outputBytes: totalBytes,
    lastLinePartial: false,
    firstLineExceedsLimit: false,
    maxLines,
    maxBytes,
  };
  return { lines, whole, fits: lines.length <= maxLines && totalBytes <= maxBytes };
}

function keepLines(lines: readonly string[], { maxLines, maxBytes }: TruncationResult) {
  const kept: string[] = [];
  let bytes = 0;
  for (const line of lines) {
    if (kept.length >= maxLines) break;
    // The extra byte is the line break that joins this line to the one before. With "abc\ndef" and
    // 5 bytes, the first line makes 3 and the second 3 + 1 + 3 = 7, so only "abc" stays.
    bytes += utf8ByteLength(line) + (kept.length > 0 ? 1 : 0);
    if (bytes > maxBytes) return { kept, reason: "bytes" } as const;
    kept.push(line);
  }
  // Also reached when every line was kept: "abc\n" within 3 bytes loses only its final break, and
  // that counts as "lines".
  return { kept, reason: "lines" } as const;
}

/**
 * A full count of lines takes precedence over the given reason, so a partial last line with
 * `maxLines` at 1 is reported as cut by "lines".
 */
function cutTo(
  whole: TruncationResult,
  kept: readonly string[],
  reason: "lines" | "bytes",
): TruncationResult {
  const content = kept.join("\n");
  return {
    ...whole,
    content,
    truncated: true,
    truncatedBy: kept.length >= whole.maxLines ? "lines" : reason,
    outputLines: kept.length,
    outputBytes: utf8ByteLength(content),
  };
}

function endWithinBytes(line: string, maxBytes: number): string {
  // No unit takes less than a byte, so the result lies within the last `maxBytes` units.
  const characters = [...textEnd(line.toWellFormed(), maxBytes)];
  let bytes = 0;
  // Walks back from the end and stops at the first character that goes over the limit. If all fit
  // the index is -1, and the slice below starts at 0.
  const firstDropped = characters.findLastIndex((character) => {
    bytes += utf8ByteLength(character);
    return bytes > maxBytes;
  });
  return characters.slice(firstDropped + 1).join("");
}

/**
 * The length is in UTF-16 units, and the marker comes on top of it.
 */
export function truncateLine(text: string, maxLength = GREP_MAX_LINE_LENGTH) {
  if (text.length <= maxLength) return { text, wasTruncated: false };
  return { text: `${textStart(text, maxLength)}... [truncated]`, wasTruncated: true };
}

export function utf8ByteLength(text: string): number {
  // Below U+0080 each unit is one byte, so plain ASCII needs no encoding to be counted.
  return /[\u0080-\uFFFF]/.test(text) ? utf8Encode(text).length : text.length;
}

/**
 * One decimal from 1024 up: 1023 gives "1023B" and 1536 gives "1.5KB".
 */
export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)}KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)}MB`;
}
