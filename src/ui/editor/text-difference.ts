import { sentenceChanges, sentencesOf } from "@/domain/core/text/merge/sentence-changes";
import { isInsideCharacter, type TextRange } from "./text-range";

export interface TextDifference {
  readonly start: number;
  readonly removed: string;
  readonly inserted: string;
}

/** The single span in which two texts differ; it never splits a surrogate pair. */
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

/** The text that one edit most likely turned into `edited`: the one that differs least from it. */
export function nearestText(texts: readonly string[], edited: string): string | undefined {
  const sizeOfEdit = (text: string) => {
    const { removed, inserted } = textDifference(text, edited);
    return removed.length + inserted.length;
  };
  return texts
    .map((text) => ({ text, size: sizeOfEdit(text) }))
    .filter(({ size }) => size > 0) // an edit changes its text
    .sort((a, b) => a.size - b.size)[0]?.text;
}

/** Where an edit leaves the caret, judged by the two texts alone. */
export function caretBehindChange(before: string, after: string): TextRange {
  const { start, inserted } = textDifference(before, after);
  const caret = start + inserted.length;
  return { start: caret, end: caret };
}

/** Where a selection lies after another writer has changed the text around it, in any number of places. */
export function selectionAfterChange(
  { start, end }: TextRange,
  before: string,
  after: string,
): TextRange {
  const changes = differencesBetween(before, after);
  const moved = (position: number) => {
    let shift = 0;
    for (const { start: from, removed, inserted } of changes) {
      // Lines that come before the one where the caret stands, perhaps a new one, leave it there.
      const isLineBefore = before[position - 1] === "\n" && !removed && inserted.endsWith("\n");
      if (position < from || (position === from && !isLineBefore)) break;
      if (position < from + removed.length) return from + shift;
      shift += inserted.length - removed.length;
    }
    return position + shift;
  };
  return { start: moved(start), end: moved(end) };
}

function differencesBetween(before: string, after: string): readonly TextDifference[] {
  const sentences = sentencesOf(before);
  let [place, offset] = [0, 0];
  return sentenceChanges(sentences, sentencesOf(after)).map(({ start, end, lines }) => {
    offset += sentences.slice(place, start).join("").length;
    const replaced = sentences.slice(start, end).join("");
    const { start: at, removed, inserted } = textDifference(replaced, lines.join(""));
    const difference = { start: offset + at, removed, inserted };
    [place, offset] = [end, offset + replaced.length];
    return difference;
  });
}

// Comparing chunks uses the engine's native string comparison, which keeps long chapters fast.
const CHUNK_LENGTH = 1024;

function commonStart(one: string, other: string, maxLength: number): number {
  let length = 0;
  while (
    length + CHUNK_LENGTH <= maxLength &&
    one.slice(length, length + CHUNK_LENGTH) === other.slice(length, length + CHUNK_LENGTH)
  ) {
    length += CHUNK_LENGTH;
  }
  while (length < maxLength && one.charCodeAt(length) === other.charCodeAt(length)) length += 1;
  return length;
}

function commonEnd(one: string, other: string, maxLength: number): number {
  const chunkBefore = (text: string, end: number) => text.slice(end - CHUNK_LENGTH, end);
  let length = 0;
  while (
    length + CHUNK_LENGTH <= maxLength &&
    chunkBefore(one, one.length - length) === chunkBefore(other, other.length - length)
  ) {
    length += CHUNK_LENGTH;
  }
  while (
    length < maxLength &&
    one.charCodeAt(one.length - length - 1) === other.charCodeAt(other.length - length - 1)
  ) {
    length += 1;
  }
  return length;
}

/** Copies a slice, which in some engines would keep its whole source string alive. */
function ownCopy(piece: string): string {
  return ` ${piece}`.slice(1);
}
