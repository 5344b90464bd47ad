import { type Hunk, placesOfUnique } from "./hunks";
import { type Region, regionsOf, textOf } from "./regions";
import { holdsPiece, isCorrection, MAX_PAIRS, sentencesOf } from "./sentence-changes";

interface Sides {
  readonly own: readonly Hunk[];
  readonly others: readonly Hunk[];
}

/** A paragraph that one side has moved, and the other has changed, is changed where it is now. */
export function changedWhereMoved(base: readonly string[], { own, others }: Sides): Sides {
  const byOwn = madeWhereMoved(base, own, others);
  const byOthers = madeWhereMoved(base, byOwn.moves, byOwn.changes);
  return { own: byOthers.moves, others: byOthers.changes };
}

function madeWhereMoved(base: readonly string[], changes: readonly Hunk[], moves: readonly Hunk[]) {
  const addedBy = (side: readonly Hunk[]) => side.flatMap(({ lines }) => paragraphsIn(lines));
  const [before, moved] = [placesOfUnique(paragraphsIn(base)), placesOfUnique(addedBy(moves))];
  const movedByBoth = new Set(addedBy(changes));
  const made = new Map<string, string>();
  const left = regionsOf(base, changes, []).flatMap((region) => {
    const paragraph = textOf(base, region, []);
    const isMoved = before.has(paragraph) && moved.has(paragraph) && !movedByBoth.has(paragraph);
    if (!isMoved || !isRemoved(region, moves)) return region.own;
    made.set(paragraph, textOf(base, region, region.own));
    return [];
  });
  const withMade = moves.map((move) => {
    const text = move.lines.join("").replace(PARAGRAPH, (one) => made.get(one) ?? one);
    return { ...move, lines: [...sentencesOf(text)] };
  });
  return { changes: left, moves: withMade };
}

const PARAGRAPH = /[^\n]+/g;

const paragraphsIn = (lines: readonly string[]) => lines.join("").match(PARAGRAPH) ?? [];

const isRemoved = (region: Region, changes: readonly Hunk[]) =>
  changes.some(({ start, end }) => start <= region.start && region.end <= end);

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
