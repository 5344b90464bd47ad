import { isHighSurrogate } from "./surrogates";

/** The first `most` units of a text, without half a character at their end: no file can hold one. */
export function textStart(text: string, most: number): string {
  const start = text.slice(0, most);
  return isHighSurrogate(start.charCodeAt(start.length - 1)) ? start.slice(0, -1) : start;
}

/** The same for the author's eyes: a text that was cut ends in "…". */
export function cutText(text: string, most: number): string {
  return text.length <= most ? text : `${textStart(text, most - 1)}…`;
}
