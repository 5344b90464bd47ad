/** Parses JSON that may start with a byte-order mark, as other editions write it. */
export function markedJson(text: string): unknown {
  return JSON.parse(text.startsWith("\uFEFF") ? text.slice(1) : text);
}
