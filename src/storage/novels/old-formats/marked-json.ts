/** Other editions write a byte-order mark before the text, which is no JSON. */
export function markedJson(text: string): unknown {
  return JSON.parse(text.startsWith("\uFEFF") ? text.slice(1) : text);
}
