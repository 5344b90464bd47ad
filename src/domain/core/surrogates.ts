/** Whether a UTF-16 unit is the first half of a character that takes two. */
export function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

export function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}

/** The first `most` units of a text, without half a character at their end: no file can hold one. */
export function textStart(text: string, most: number): string {
  const start = text.slice(0, most);
  return isHighSurrogate(start.charCodeAt(start.length - 1)) ? start.slice(0, -1) : start;
}
