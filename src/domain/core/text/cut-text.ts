import { isHighSurrogate, isLowSurrogate } from "./code-points";

/**
 * At most the first `most` UTF-16 units of a text. It never ends in a lone surrogate, which UTF-8
 * can't store.
 */
export function textStart(text: string, most: number): string {
  const start = text.slice(0, most);
  return isHighSurrogate(start.charCodeAt(start.length - 1)) ? start.slice(0, -1) : start;
}

/** Like `textStart`, for display: a text that was cut ends in "…". */
export function cutText(text: string, most: number): string {
  return text.length <= most ? text : `${textStart(text, most - 1)}…`;
}

/** The last `most` units of a text, without half a character at their start. */
export function textEnd(text: string, most: number): string {
  const end = text.slice(Math.max(0, text.length - most));
  return isLowSurrogate(end.charCodeAt(0)) ? end.slice(1) : end;
}

/** A text from an offset on, or from one unit earlier when the offset is inside a character. */
export function textFrom(text: string, offset: number): string {
  if (offset <= 0) return text;
  return text.slice(isHighSurrogate(text.charCodeAt(offset - 1)) ? offset - 1 : offset);
}

/** The newest texts, whole as far as they fit together; the next one is cut. The newest is the last. */
export function newestTexts(texts: readonly string[], most: number): readonly string[] {
  const kept: string[] = [];
  let room = most;
  for (const text of texts.toReversed()) {
    if (room <= 0) break;
    kept.push(cutText(text, room));
    room -= text.length;
  }
  return kept.reverse();
}

/** The texts, of which the longest are cut to one length so that all fit together. */
export function evenlyCutTexts(texts: readonly string[], most: number): readonly string[] {
  let room = most;
  const lengths = texts.map(({ length }) => length).sort((one, other) => one - other);
  for (const [at, length] of lengths.entries()) {
    const share = Math.floor(room / (lengths.length - at));
    if (length > share) return texts.map((text) => cutText(text, share));
    room -= length;
  }
  return texts;
}
