import { type EndedText, endedText } from "./ended-text";
import type { Hunk } from "./hunks";
import { isLineStart, MergedText } from "./merged-text";
import type { Region } from "./placed-changes";
import { settledChanges, type Winner } from "./rival-changes";
import { sentenceChanges, sentencesOf } from "./sentence-changes";

export interface MergedChange {
  readonly text: string;
  /** Whether the text has changed in the very paragraphs of the change. There, the change wins. */
  readonly collides: boolean;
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
  if (current === before || current === after) return { text: after, collides: false };
  if (after === before) return { text: current, collides: false };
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

/** What either side has removed goes, and what either has added stays. */
function mergeSentences(
  base: readonly string[],
  after: readonly string[],
  current: readonly string[],
  winner: Winner,
): MergedChange {
  const [changes, others] = [changesTo(base, after), changesTo(base, current)];
  const own = without(changes, others);
  const merged = new MergedText(base);
  // What one side has removed and the other moved would come back, or stay.
  const taken = takenByBoth(base, changes, others);
  const added = [...own, ...without(others, changes)].flatMap(({ lines }) => lines);
  let collides = added.some((sentence) => taken.has(sentence));
  for (const region of regionsOf(base, own, others)) {
    const isShared = region.own.length > 0 && region.others.length > 0;
    collides ||= isShared;
    const settled = isShared
      ? settledChanges(base, region, winner)
      : [...region.own, ...region.others];
    for (const change of settled) merged.apply(change);
  }
  return { text: merged.end(), collides };
}

function without(changes: readonly Hunk[], others: readonly Hunk[]): readonly Hunk[] {
  const keyOf = ({ start, end, lines }: Hunk) => `${start} ${end} ${lines.join("")}`;
  const known = new Set(others.map(keyOf));
  return changes.filter((change) => !known.has(keyOf(change)));
}

/** Sentences that neither side has left where they were. */
function takenByBoth(
  base: readonly string[],
  changes: readonly Hunk[],
  others: readonly Hunk[],
): ReadonlySet<string> {
  const sentences = new Set<string>();
  const taken = new Set(changes.flatMap(placesOf));
  for (const at of others.flatMap(placesOf)) {
    if (taken.has(at)) sentences.add(base[at] ?? "");
  }
  sentences.delete("\n");
  return sentences;
}

const placesOf = ({ start, end }: Hunk) =>
  Array.from({ length: end - start }, (_, at) => start + at);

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

/**
 * Changes that only meet at an edge don't collide: what is inserted there has its place between them.
 * Of two insertions at one place the change's own comes first, so that the changes of one run get
 * their order back in whichever order they are accepted.
 */
function regionsOf(
  base: readonly string[],
  own: readonly Hunk[],
  others: readonly Hunk[],
): readonly Region[] {
  const regions: Region[] = [];
  const sides = [
    ...own.map((hunk) => ({ ...paragraphsOf(base, hunk), hunk, side: "own" }) as const),
    ...others.map((hunk) => ({ ...paragraphsOf(base, hunk), hunk, side: "others" }) as const),
  ].sort((a, b) => a.start - b.start || a.end - b.end);
  for (const { start, end, hunk, side } of sides) {
    let region = regions.at(-1);
    if (!region || start >= region.end) {
      region = { start, end, own: [], others: [] };
      regions.push(region);
    }
    region.end = Math.max(region.end, end);
    region[side].push(hunk);
  }
  return regions;
}

/** The paragraphs that a change touches; none for new ones between them. */
function paragraphsOf(base: readonly string[], { start, end, lines }: Hunk) {
  const isWhole =
    isLineStart(base, start) &&
    isLineStart(base, end) &&
    (lines.length === 0 || lines.at(-1) === "\n");
  if (isWhole) return { start, end };
  let [from, to] = [start, end];
  while (!isLineStart(base, from)) from--;
  while (to < base.length && base[to] !== "\n") to++;
  return { start: from, end: Math.max(to, from + 1) };
}
