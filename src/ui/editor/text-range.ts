/** Positions in a text, counted in UTF-16 code units as text fields count them. */
export interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** Whether a position stands between the two code units of a rare character or an emoji. */
export function isInsideCharacter(text: string, position: number): boolean {
  return (text.codePointAt(position - 1) ?? 0) > 0xffff;
}
