import { isInsideCharacter } from "./text-range";

export interface TextDifference {
  readonly start: number;
  readonly removed: string;
  readonly inserted: string;
}

/** The one span in which two texts differ; neither end lies inside a character. */
export function textDifference(oldText: string, newText: string): TextDifference {
  const shorter = Math.min(oldText.length, newText.length);
  const splitsCharacter = (atOld: number, atNew: number) =>
    isInsideCharacter(oldText, atOld) || isInsideCharacter(newText, atNew);

  let start = commonStart(oldText, newText, shorter);
  if (splitsCharacter(start, start)) start -= 1;
  let rest = commonEnd(oldText, newText, shorter - start);
  if (splitsCharacter(oldText.length - rest, newText.length - rest)) rest -= 1;
  return {
    start,
    removed: ownCopy(oldText.slice(start, oldText.length - rest)),
    inserted: ownCopy(newText.slice(start, newText.length - rest)),
  };
}

// Whole pieces are compared by the engine itself, which is what makes a long chapter cheap.
const PIECE = 1024;

function commonStart(one: string, other: string, most: number): number {
  let length = 0;
  while (
    length + PIECE <= most &&
    one.slice(length, length + PIECE) === other.slice(length, length + PIECE)
  ) {
    length += PIECE;
  }
  while (length < most && one.charCodeAt(length) === other.charCodeAt(length)) length += 1;
  return length;
}

function commonEnd(one: string, other: string, most: number): number {
  const pieceBefore = (text: string, end: number) => text.slice(end - PIECE, end);
  let length = 0;
  while (
    length + PIECE <= most &&
    pieceBefore(one, one.length - length) === pieceBefore(other, other.length - length)
  ) {
    length += PIECE;
  }
  while (
    length < most &&
    one.charCodeAt(one.length - length - 1) === other.charCodeAt(other.length - length - 1)
  ) {
    length += 1;
  }
  return length;
}

/** In some engines a slice keeps the whole text alive that it was cut from. */
function ownCopy(piece: string): string {
  return ` ${piece}`.slice(1);
}
