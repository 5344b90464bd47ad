import type { Hunk } from "./hunks";
import { holdsPiece, isCorrection, isJoined, MAX_PAIRS } from "./sentence-changes";

interface Sides {
  readonly own: readonly Hunk[];
  readonly others: readonly Hunk[];
}

/** The sentences that one side has moved, each with the lines of the change that holds it now. */
type Moves = Map<string, string[]>;

/**
 * What one side has changed in a sentence that the other has moved is changed where it is now. One that
 * both have moved stays where the own change has put it.
 */
export function changedWhereMoved(base: readonly string[], sides: Sides): Sides {
  const [own, others] = [sides.own.map(copied), sides.others.map(copied)];
  const [ownMoves, othersMoves] = [movesIn(base, own), movesIn(base, others)];
  // A change that moves sentences itself stays where it is: two could go into each other, and be lost.
  const movingIn = (changes: readonly Hunk[], moves: Moves) =>
    new Set(
      changes.filter(({ start, end, lines }) =>
        [...base.slice(start, end), ...lines].some((line) => moves.has(line)),
      ),
    );
  const [ownStaying, othersStaying] = [movingIn(own, ownMoves), movingIn(others, othersMoves)];
  for (const [sentence, lines] of othersMoves) {
    if (!ownMoves.delete(sentence)) continue;
    othersMoves.delete(sentence);
    takeOut(lines, sentence);
  }
  return {
    own: own.filter((change) => ownStaying.has(change) || !isMadeIn(othersMoves, base, change)),
    // What the author has removed comes back where the change has moved it.
    others: others.filter(
      (change) =>
        othersStaying.has(change) ||
        (change.lines.length === 0 && !isJoined(base, change, others)) ||
        !isMadeIn(ownMoves, base, change),
    ),
  };
}

/**
 * Whether what one side has removed stays all the same, because the other has moved it, corrected it where
 * it is now, or joined it to another sentence. `changes` are those that the sides don't have in common.
 */
export function bringsBackRemoved(
  base: readonly string[],
  { own, others }: Sides,
  changes: readonly Hunk[],
): boolean {
  const ownPlaces = new Set(own.flatMap(placesOf));
  const removed = new Set(
    others.flatMap(placesOf).flatMap((at) => (ownPlaces.has(at) ? (base[at] ?? []) : [])),
  );
  removed.delete("\n");
  const added = changes.flatMap(({ lines }) => lines);
  if (added.some((line) => removed.has(line))) return true;
  if (removed.size * added.length > MAX_PAIRS) return false;
  return [...removed].some((sentence) =>
    added.some((line) => isCorrection(sentence, line) || holdsPiece(line, sentence)),
  );
}

const placesOf = ({ start, end }: Hunk) =>
  Array.from({ length: end - start }, (_, at) => start + at);

const copied = ({ start, end, lines }: Hunk): Hunk => ({ start, end, lines: [...lines] });

/** Those that a text has more than once are not followed. */
function movesIn(base: readonly string[], changes: readonly Hunk[]): Moves {
  const added = changes.flatMap(({ lines }) => lines);
  const [inBase, inAdded] = [countsOf(base), countsOf(added)];
  const removed = new Set(changes.flatMap(({ start, end }) => base.slice(start, end)));
  const moves: Moves = new Map();
  for (const { lines } of changes) {
    for (const line of lines) {
      const isMoved = removed.has(line) && inBase.get(line) === 1 && inAdded.get(line) === 1;
      if (isMoved && line !== "\n") moves.set(line, lines);
    }
  }
  return moves;
}

function countsOf(lines: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const line of lines) counts.set(line, (counts.get(line) ?? 0) + 1);
  return counts;
}

/** A paragraph goes with the empty line behind it. */
function takeOut(lines: string[], sentence: string): void {
  const at = lines.indexOf(sentence);
  const isLineStart = at === 0 || lines[at - 1] === "\n";
  let end = at + 1;
  while (isLineStart && lines[end] === "\n") end++;
  lines.splice(at, end - at);
}

/** Makes a change in the lines that hold its sentences now, if they do. */
function isMadeIn(moves: Moves, base: readonly string[], { start, end, lines }: Hunk): boolean {
  // An addition stays behind the sentence that it follows, or before the one that it begins with.
  const anchor = start === end && base[start - 1] !== "\n" ? start - 1 : start;
  const sentence = base[anchor] ?? "\n";
  const moved = moves.get(sentence);
  if (!moved) return false;
  const at = moved.indexOf(sentence) + start - anchor;
  if (base.slice(start, end).some((line, n) => moved[at + n] !== line)) return false;
  moved.splice(at, end - start, ...lines);
  return true;
}
