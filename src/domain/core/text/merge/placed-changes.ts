import type { Hunk } from "./hunks";
import { type Region, textOf } from "./regions";
import { changeWithin, sentencesOf } from "./sentence-changes";

/** Each is looked for in the whole region, and more would take a phone longer than an author waits. */
const MOST_CHANGES = 100;

/**
 * Makes the own changes in the others' text, letter by letter: however the others have cut and joined the
 * sentences, a change has its place beside the letters that they have left. Undefined when one has none.
 */
export function placedAmongOthers(
  base: readonly string[],
  region: Region,
): readonly Hunk[] | undefined {
  const { start, end, own } = region;
  if (own.length > MOST_CHANGES) return undefined;
  const before = base.slice(start, end).join("");
  let text = textOf(base, region, region.others);
  for (const change of own) {
    const removed = base.slice(change.start, change.end);
    const old = removed.join("");
    const letters = changeWithin(old, change.lines.join(""));
    // Of a sentence that goes, only what the others have written into it would be left.
    const isCorrection = (letters.end - letters.start) * 2 <= old.length;
    if (!isCorrection && !holdsAll(sentencesOf(text), removed)) return undefined;

    // With the letters on both sides: where the others have changed one of them, they have changed the same.
    const from = Math.max(0, letters.start - 1);
    const to = Math.min(old.length, letters.end + 1);
    const offset = base.slice(start, change.start).join("").length;
    const placed = withChange(text, before, {
      start: offset + from,
      end: offset + to,
      text: old.slice(from, letters.start) + letters.text + old.slice(letters.end, to),
    });
    if (placed === undefined) return undefined;
    text = placed;
  }
  return [{ start, end, lines: [...sentencesOf(text)] }];
}

const holdsAll = (sentences: readonly string[], part: readonly string[]) =>
  sentences.some((_, at) => part.every((sentence, n) => sentences[at + n] === sentence));

interface LetterChange {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** Fewer letters can stand beside each other by chance, and empty lines stand anywhere. */
const SHORTEST_ANCHOR = 3;
const MOST_NEIGHBOURS = 20;

/** Makes a change of `before` in another text, if that has the letters around it in one place only. */
function withChange(text: string, before: string, change: LetterChange): string | undefined {
  const { start, end, text: added } = change;
  for (let neighbours = 0; neighbours <= MOST_NEIGHBOURS; neighbours++) {
    const from = Math.max(0, start - neighbours);
    const to = end + neighbours;
    const anchors = [
      [before.slice(from, end), before.slice(from, start) + added],
      [before.slice(start, to), added + before.slice(end, to)],
    ] as const;
    for (const [anchor, changed] of anchors) {
      if (anchor.replaceAll("\n", "").length < SHORTEST_ANCHOR) continue;
      if (isOnceIn(before, anchor) && isOnceIn(text, anchor)) {
        return text.replace(anchor, () => changed);
      }
    }
  }
  return undefined;
}

function isOnceIn(text: string, part: string): boolean {
  const at = text.indexOf(part);
  return at >= 0 && text.indexOf(part, at + 1) < 0;
}
