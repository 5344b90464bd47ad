import { type Hunk, hunksBetween } from "./hunks";

/** Line feeds stand alone, so that a text is the same sentences however its paragraphs are cut. */
export function sentencesOf(text: string): readonly string[] {
  return text.match(/\n|[^\n。！？…]*[。！？…]+[”’」』）]*|[^\n。！？…]+/g) ?? [];
}

/**
 * What leads from one text to another, sentence by sentence. One that was corrected is a hunk of its
 * own, whatever has changed beside it.
 */
export function sentenceChanges(base: readonly string[], other: readonly string[]): Hunk[] {
  const changes: Hunk[] = [];
  for (const stretch of stretchesOf(changesBetween(base, other), base)) {
    const removed = base.slice(stretch.start, stretch.end);
    for (const { start, end, lines } of correctedApart(removed, stretch.lines)) {
      changes.push({ start: start + stretch.start, end: end + stretch.start, lines });
    }
  }
  return changes;
}

/** Long sentences count for more: a line feed that is kept must not make a moved one of that beside it. */
const changesBetween = (base: readonly string[], other: readonly string[]) =>
  hunksBetween(base, other, ({ length }) => length);

/** Changes with nothing but line feeds between them, as one. */
function stretchesOf(changes: readonly Hunk[], base: readonly string[]): readonly Hunk[] {
  const stretches: Hunk[] = [];
  for (const { start, end, lines } of changes) {
    const last = stretches.at(-1);
    const between = last && base.slice(last.end, start);
    if (last && between?.every((line) => line === "\n")) {
      for (const line of [...between, ...lines]) last.lines.push(line);
      last.end = end;
    } else {
      stretches.push({ start, end, lines: [...lines] });
    }
  }
  return stretches;
}

/** Above this many pairs, a stretch was written anew, and nothing in it is a correction. */
export const MAX_PAIRS = 10_000;

function correctedApart(from: readonly string[], to: readonly string[]): readonly Hunk[] {
  if (from.length * to.length > MAX_PAIRS) return changesBetween(from, to);
  const changes: Hunk[] = [];
  let [start, otherStart] = [0, 0];
  const compareUntil = (end: number, otherEnd: number) => {
    const rest = changesBetween(from.slice(start, end), to.slice(otherStart, otherEnd));
    for (const { start: at, end: until, lines } of rest) {
      changes.push({ start: at + start, end: until + start, lines });
    }
    [start, otherStart] = [end + 1, otherEnd + 1];
  };
  from.forEach((sentence, at) => {
    const kept = to.map((line, n) => (n < otherStart ? 0 : keptLetters(sentence, line)));
    const most = Math.max(0, ...kept);
    if (most === 0) return;
    const { first, last } = piecesOf(sentence, to, kept.indexOf(most), otherStart);
    compareUntil(at, first);
    otherStart = last + 1;
    const lines = to.slice(first, otherStart);
    if (lines.join("") !== sentence) changes.push({ start: at, end: at + 1, lines });
  });
  compareUntil(from.length, to.length);
  return changes;
}

/** A shorter piece could be any word. */
const SHORTEST_PIECE = 3;

/**
 * The place of a sentence in the other lines. One that was cut in two, perhaps with new lines between, has
 * its longer piece at `at`, and stays together with the other one.
 */
function piecesOf(sentence: string, lines: readonly string[], at: number, from: number) {
  const { start, end, text } = changeWithin(sentence, lines[at] ?? "");
  const cutOff = withoutMarks(sentence.slice(start, end));
  if (withoutMarks(text) !== "" || cutOff.length < SHORTEST_PIECE) return { first: at, last: at };
  if (start === 0) {
    const first = lines.findLastIndex((line, n) => n >= from && n < at && line.includes(cutOff));
    return { first: first < 0 ? at : first, last: at };
  }
  const last = lines.findIndex((line, n) => n > at && line.includes(cutOff));
  return { first: at, last: last < 0 ? at : last };
}

/** Whether a line holds a sentence, or a piece of one, whatever stands at its end. */
export function holdsPiece(line: string, piece: string): boolean {
  const letters = withoutMarks(piece);
  return line.includes(letters.length < SHORTEST_PIECE ? piece : letters);
}

/** Whether a removed part stands in one of the other changes, whose sentence was joined to it. */
export function isJoined(
  base: readonly string[],
  { start, end, lines }: Hunk,
  changes: readonly Hunk[],
): boolean {
  const removed = base.slice(start, end).filter((sentence) => sentence !== "\n");
  if (lines.length > 0 || removed.length === 0) return false;
  return changes.some((change) =>
    removed.every((sentence) => change.lines.some((line) => holdsPiece(line, sentence))),
  );
}

const withoutMarks = (text: string) =>
  text.replace(/^[，、；：。！？…“”]+|[，、；：。！？…“”]+$/g, "");

/** Whether the line is the same sentence, with a word changed here or there. */
export function isCorrection(sentence: string, line: string): boolean {
  return keptLetters(sentence, line) > 0;
}

/** How many letters a corrected sentence has kept at its two ends; 0 if those are not most of them. */
function keptLetters(sentence: string, line: string): number {
  if (sentence === "\n" || line === "\n") return 0;
  const { start, end } = changeWithin(sentence, line);
  const kept = start + sentence.length - end;
  return kept * 2 > Math.max(sentence.length, line.length) ? kept : 0;
}

/** Two corrections of one sentence, in one. Undefined when they have changed the same letters. */
export function bothCorrections(sentence: string, one: string, other: string): string | undefined {
  const changes = [changeWithin(sentence, one), changeWithin(sentence, other)];
  const [first, second] = changes.sort((a, b) => a.start - b.start || a.end - b.end);
  if (!first || !second || first.end > second.start) return undefined;
  const between = sentence.slice(first.end, second.start);
  const begin = sentence.slice(0, first.start) + first.text;
  return begin + between + second.text + sentence.slice(second.end);
}

/** The part of a sentence between the letters that a corrected one has kept. */
export function changeWithin(sentence: string, line: string) {
  const shorter = Math.min(sentence.length, line.length);
  let start = 0;
  while (start < shorter && sentence[start] === line[start]) start++;
  let rest = 0;
  while (start + rest < shorter && sentence.at(-1 - rest) === line.at(-1 - rest)) rest++;
  const end = sentence.length - rest;
  return { start, end, text: line.slice(start, line.length - rest) };
}
