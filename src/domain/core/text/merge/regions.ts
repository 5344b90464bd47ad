import type { Hunk } from "./hunks";
import { isLineStart } from "./merged-text";

/** Paragraphs of the base that one side has changed, or both. */
export interface Region {
  readonly start: number;
  end: number;
  readonly own: Hunk[];
  readonly others: Hunk[];
}

/**
 * Changes that only meet at an edge don't collide: what is inserted there has its place between them.
 * Of two insertions at one place the change's own comes first; `mergeInOrder` turns that round.
 */
export function regionsOf(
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

/** The text of a region with the changes of one side. */
export function textOf(
  base: readonly string[],
  { start, end }: Region,
  changes: readonly Hunk[],
): string {
  const parts: string[] = [];
  let position = start;
  for (const change of changes) {
    parts.push(base.slice(position, change.start).join(""), change.lines.join(""));
    position = change.end;
  }
  return parts.join("") + base.slice(position, end).join("");
}
