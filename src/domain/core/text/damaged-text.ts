/**
 * Whether a text holds what a power cut or failing storage leaves and nobody types: zero bytes, or
 * half a character at its end.
 */
export function hasDamagedBytes(text: string): boolean {
  return text.includes("\0") || text.endsWith("\ufffd");
}

/** Whether a text is what an earlier one begins with, or nothing at all. */
export function isCutOff(text: string, before: string): boolean {
  return text.length < before.length && before.startsWith(text);
}
