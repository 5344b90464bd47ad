/** Positions in a text, counted in UTF-16 code units as text fields count them. */
export interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** Whether an offset falls between the two halves of a surrogate pair. */
export function isInsideCharacter(text: string, position: number): boolean {
  return (text.codePointAt(position - 1) ?? 0) > 0xffff;
}
