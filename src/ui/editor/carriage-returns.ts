import { textDifference } from "./text-difference";
import type { TextRange } from "./text-range";

/**
 * A browser's field ends every line with "\n" alone. Texts from elsewhere may hold "\r\n", and keep
 * it: what is shown, typed and selected is carried over to the text as it stands.
 */
export function withoutReturns(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/** Breaks its lines where the field does, and keeps every position of the text. */
export function withReturnsBreaking(text: string): string {
  return text.includes("\r") ? text.replace(/\r(?!\n)/g, "\n") : text;
}

/** The text after the author's change to what the field shows of it. */
export function withShownChange(text: string, shown: string): string {
  if (!text.includes("\r")) return shown;
  const { start, removed, inserted } = textDifference(withoutReturns(text), shown);
  const before = text.slice(0, positionInText(text, start));
  const after = text.slice(positionInText(text, start + removed.length));
  return before + inserted.replaceAll("\n", "\r\n") + after;
}

export function rangeInText(text: string, { start, end }: TextRange): TextRange {
  return { start: positionInText(text, start), end: positionInText(text, end) };
}

export function positionShown(text: string, position: number): number {
  return text.includes("\r") ? withoutReturns(text.slice(0, position)).length : position;
}

function positionInText(text: string, shown: number): number {
  if (!text.includes("\r")) return shown;
  let position = shown;
  let lineEnd = text.indexOf("\r\n");
  while (lineEnd !== -1 && lineEnd < position) {
    position += 1;
    lineEnd = text.indexOf("\r\n", lineEnd + 2);
  }
  return position;
}
