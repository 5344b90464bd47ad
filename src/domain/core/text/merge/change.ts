import { type Collision, NO_COLLISION } from "./collision";
import { type EndedText, endedText } from "./ended-text";
import type { Hunk } from "./hunks";
import { MergedText } from "./merged-text";
import { bringsBackRemoved, changedWhereMoved } from "./moved-text";
import { placedAmongOthers } from "./placed-changes";
import { regionsOf } from "./regions";
import { settledChanges, type Winner } from "./rival-changes";
import { sentenceChanges, sentencesOf } from "./sentence-changes";

// How a text is merged that two sides have changed:
//
// 1. `sentence-changes` finds what leads from the common text to that of each side, sentence by sentence.
// 2. `moved-text` follows a paragraph that one side has moved, and changes it there.
// 3. `regions` groups the changes of both sides by the paragraphs that they touch. Where only one side has
//    changed something, that stands.
// 4. Where both have, `placed-changes` looks for the place of the change among the letters that the others
//    have left. If it has none, `rival-changes` says what gives way.
// 5. `merged-text` puts the common text and the changes together again.

export interface MergedChange extends Collision {
  readonly text: string;
}

/** Carries the change from `before` to `after` over to a text that may have changed since. */
export function mergeChange(before: string, after: string, current: string): MergedChange {
  return mergeTexts(before, after, current, "the change");
}

/** The same for what is typed while the text is replaced. No card shows a collision, so both stay. */
export function mergeTyping(before: string, typed: string, current: string): string {
  return mergeTexts(before, typed, current, "both").text;
}

function mergeTexts(before: string, after: string, current: string, winner: Winner): MergedChange {
  if (current === before || current === after) return unopposed(after);
  if (after === before) return unopposed(current);
  const [old, own, others] = [endedText(before), endedText(after), endedText(current)];
  // With an empty line behind it, the last paragraph equals itself when others follow it, or come and
  // go before it.
  const spaced = ({ body }: EndedText) => sentencesOf(`${body}\n\n`);
  const merged = mergeSentences(spaced(old), spaced(own), spaced(others), winner);
  const end = own.end === old.end ? others.end : own.end;
  const { body } = endedText(merged.text);
  const text = body && body + end;
  return { ...merged, text: current.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text };
}

const unopposed = (text: string): MergedChange => ({ text, ...NO_COLLISION });

/** What either side has removed goes, and what either has added stays. */
function mergeSentences(
  base: readonly string[],
  after: readonly string[],
  current: readonly string[],
  winner: Winner,
): MergedChange {
  const sides = changedWhereMoved(base, {
    own: changesTo(base, after),
    others: changesTo(base, current),
  });
  const { others } = sides;
  const own = without(sides.own, others);
  const merged = new MergedText(base);
  let collides = bringsBackRemoved(base, sides, [...own, ...without(others, sides.own)]);
  let replaces = collides;
  for (const region of regionsOf(base, own, others)) {
    const isShared = region.own.length > 0 && region.others.length > 0;
    collides ||= isShared;
    const placed = isShared ? placedAmongOthers(base, region) : [...region.own, ...region.others];
    const settled = placed ?? settledChanges(base, region, winner);
    replaces ||= !placed && !isSame(settled, settledChanges(base, region, "both"));
    for (const change of settled) merged.apply(change);
  }
  return { text: merged.end(), collides, replaces };
}

const keyOf = ({ start, end, lines }: Hunk) => `${start} ${end} ${lines.join("")}`;

const isSame = (some: readonly Hunk[], others: readonly Hunk[]) =>
  some.map(keyOf).join("\n") === others.map(keyOf).join("\n");

function without(changes: readonly Hunk[], others: readonly Hunk[]): readonly Hunk[] {
  const known = new Set(others.map(keyOf));
  return changes.filter((change) => !known.has(keyOf(change)));
}

function changesTo(base: readonly string[], other: readonly string[]): readonly Hunk[] {
  return joinedOverEmptyLines(slidDown(sentenceChanges(base, other), base), base);
}

/**
 * A paragraph comes or goes with the empty line before it or with the one behind it. It is always taken
 * with the latter, so that what two sides add behind the same paragraph has the same place.
 */
function slidDown(hunks: readonly Hunk[], base: readonly string[]): readonly Hunk[] {
  return hunks.map((hunk, at) => {
    const { start, end, lines } = hunk;
    const isReplacement = start < end && lines.length > 0;
    if (isReplacement) return hunk;
    const moving = [...base.slice(start, end), ...lines];
    const limit = hunks[at + 1]?.start ?? base.length;
    let by = 0;
    while (end + by < limit && base[end + by] === moving[by % moving.length]) by++;
    const turn = by % moving.length;
    return {
      start: start + by,
      end: end + by,
      lines: [...lines.slice(turn), ...lines.slice(0, turn)],
    };
  });
}

/**
 * What begins in an empty place is one hunk, whichever of its empty lines was there before. Otherwise
 * two texts that were begun there would be mixed, paragraph by paragraph.
 */
function joinedOverEmptyLines(hunks: readonly Hunk[], base: readonly string[]): readonly Hunk[] {
  const joined: Hunk[] = [];
  for (const hunk of hunks) {
    const last = joined.at(-1);
    if (last && base.slice(last.start, hunk.end).every((line) => line === "\n")) {
      const lines = [...last.lines, ...base.slice(last.end, hunk.start), ...hunk.lines];
      joined.splice(-1, 1, { start: last.start, end: hunk.end, lines });
    } else {
      joined.push(hunk);
    }
  }
  return joined;
}
