import { isHighSurrogate } from "./surrogates";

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
