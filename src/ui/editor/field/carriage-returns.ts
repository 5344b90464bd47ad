import { textDifference } from "@/ui/editor/text-difference";
import type { TextRange } from "@/ui/editor/text-range";

/**
 * A textarea normalizes line endings to "\n". Imported texts may contain "\r\n" and must keep it,
 * so edits and selections are mapped between the displayed text and the stored one.
 */
export function withoutReturns(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/** Turns a lone "\r" into "\n": the same line breaks as in the field, with offsets unchanged. */
export function withReturnsBreaking(text: string): string {
  return text.includes("\r") ? text.replace(/\r(?!\n)/g, "\n") : text;
}

/** Applies an edit of the displayed text to the stored text. */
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
