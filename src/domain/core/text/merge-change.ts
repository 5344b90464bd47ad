import { type Hunk, hunksBetween } from "./hunks";

export interface MergedChange {
  readonly text: string;
  /** Whether the text has changed in the very lines of the change. There, the change wins. */
  readonly collides: boolean;
}

/** Carries the change from `before` to `after` over to a text that may have changed since. */
export function mergeChange(before: string, after: string, current: string): MergedChange {
  if (current === before || current === after) return { text: after, collides: false };
  // An editor may have rewritten all line ends, which is no change of the author's. With an empty line
  // behind it, the last paragraph equals itself when others follow it, or come and go before it.
  const normal = (text: string) => `${text.replaceAll("\r\n", "\n")}\n\n`;
  const merged = mergeParts(normal(before), normal(after), normal(current), linesOf);
  const text = merged.text.replace(/\n{1,2}$/, ""); // each side may have removed one of the two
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
    merged.push(...base.slice(position, region.start));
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
  return { text: [...merged, ...base.slice(position)].join(""), collides };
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
    ? joinedOverEmptyLines(hunks, base)
    : [{ start: 0, end: base.length, lines: [...other] }];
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
      last.lines.push(...base.slice(last.end, hunk.start), ...hunk.lines);
      last.end = hunk.end;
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
    parts.push(...base.slice(position, hunk.start), ...hunk.lines);
    position = hunk.end;
  }
  return [...parts, ...base.slice(position, end)].join("");
}
