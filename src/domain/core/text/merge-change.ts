import { type EndedText, endedText } from "./ended-text";
import { type Hunk, hunksBetween } from "./hunks";

export interface MergedChange {
  readonly text: string;
  /** Whether the text has changed in the very lines of the change. There, the change wins. */
  readonly collides: boolean;
}

/** Carries the change from `before` to `after` over to a text that may have changed since. */
export function mergeChange(before: string, after: string, current: string): MergedChange {
  if (current === before || current === after) return { text: after, collides: false };
  if (after === before) return { text: current, collides: false };
  const [old, own, others] = [endedText(before), endedText(after), endedText(current)];
  // With an empty line behind it, the last paragraph equals itself when others follow it, or come and
  // go before it.
  const spaced = ({ body }: EndedText) => `${body}\n\n`;
  const merged = mergeParts(spaced(old), spaced(own), spaced(others), linesOf);
  const end = own.end === old.end ? others.end : own.end;
  const { body } = endedText(merged.text);
  const text = body && body + end;
  return { ...merged, text: current.includes("\r\n") ? text.replaceAll("\n", "\r\n") : text };
}

type Split = (text: string) => readonly string[];

const linesOf: Split = (text) => text.match(/[^\n]*\n/g) ?? [];
const sentencesOf: Split = (text) =>
  text.match(/\n|[^\n。！？…]*[。！？…]+[”’」』）]*|[^\n。！？…]+/g) ?? [];

function mergeParts(before: string, after: string, current: string, split: Split): MergedChange {
  const base = split(before);
  const merged: string[] = [];
  let position = 0;
  let collides = false;
  for (const region of regionsOf(hunksTo(base, split(after)), hunksTo(base, split(current)))) {
    const { own, others } = region;
    merged.push(base.slice(position, region.start).join(""));
    position = region.end;
    const ours = textOf(base, region, own);
    const theirs = textOf(base, region, others);
    if (own.length === 0 || others.length === 0) {
      merged.push(own.length === 0 ? theirs : ours);
      continue;
    }
    collides ||= ours !== theirs;
    merged.push(split === linesOf ? mergeLines(textOf(base, region, []), ours, theirs) : ours);
  }
  merged.push(base.slice(position).join(""));
  return { text: merged.join(""), collides };
}

/** What a change leaves of lines that were also changed by others: their other sentences stay. */
function mergeLines(before: string, ours: string, theirs: string): string {
  const bothBegan = !/\S/.test(before) && ours !== theirs;
  if (bothBegan) return `${ours}\n${theirs}`; // as paragraphs of their own
  const { text } = mergeParts(before, ours, theirs, sentencesOf);
  // Each side may have removed another one of two line ends.
  return text === "" || text.endsWith("\n") ? text : `${text}\n`;
}

/**
 * Long lines count for more: an empty line that is kept must not make a moved paragraph of the one
 * beside it. Texts that differ in too much to be compared are replaced as a whole.
 */
function hunksTo(base: readonly string[], other: readonly string[]): readonly Hunk[] {
  const hunks = hunksBetween(base, other, ({ length }) => length);
  return hunks
    ? joinedOverEmptyLines(slidDown(hunks, base), base)
    : [{ start: 0, end: base.length, lines: [...other] }];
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

/** A stretch of the base that one side has changed, or both. */
interface Region {
  readonly start: number;
  end: number;
  readonly own: Hunk[];
  readonly others: Hunk[];
}

/**
 * Hunks that only meet at an edge don't collide: what is inserted there has its place between them.
 * Of two insertions at one place the change's own comes first, so that the changes of one run get
 * their order back in whichever order they are accepted.
 */
function regionsOf(own: readonly Hunk[], others: readonly Hunk[]): readonly Region[] {
  const regions: Region[] = [];
  const sides = [
    ...own.map((hunk) => ({ hunk, side: "own" }) as const),
    ...others.map((hunk) => ({ hunk, side: "others" }) as const),
  ].sort((a, b) => a.hunk.start - b.hunk.start || a.hunk.end - b.hunk.end);
  for (const { hunk, side } of sides) {
    let region = regions.at(-1);
    if (!region || (hunk.start >= region.end && !isSameInsertion(region, hunk))) {
      region = { start: hunk.start, end: hunk.end, own: [], others: [] };
      regions.push(region);
    }
    region.end = Math.max(region.end, hunk.end);
    region[side].push(hunk);
  }
  return regions;
}

function isSameInsertion({ start, end, own: [other] }: Region, hunk: Hunk): boolean {
  const isOnePlace = start === end && hunk.start === start && hunk.end === end;
  return isOnePlace && other?.lines.join("") === hunk.lines.join("");
}

/** The text of a region after some hunks within it. */
function textOf(base: readonly string[], { start, end }: Region, hunks: readonly Hunk[]): string {
  const parts: string[] = [];
  let position = start;
  for (const hunk of hunks) {
    parts.push(base.slice(position, hunk.start).join(""), hunk.lines.join(""));
    position = hunk.end;
  }
  return parts.join("") + base.slice(position, end).join("");
}
