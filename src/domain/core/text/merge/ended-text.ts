export interface EndedText {
  /** Its lines end with line feeds alone. */
  readonly body: string;
  /** The line feeds behind the last paragraph. */
  readonly end: string;
}

/**
 * A text as it is merged. Its end stands apart, or the place of what follows the last paragraph would
 * depend on it. An editor may have rewritten all line ends, which is no change of the author's.
 */
export function endedText(text: string): EndedText {
  const lines = text.replaceAll("\r\n", "\n");
  let length = lines.length;
  while (lines[length - 1] === "\n") length--;
  return { body: lines.slice(0, length), end: lines.slice(length) };
}
