/*
 * Finds, steps through and replaces literal matches in plain strings. The ranges from the search
 * feed the other two functions, which rely on them being in ascending order and not overlapping.
 */
import type { TextRange } from "@/ui/editor/text-range";

export type SearchDirection = 1 | -1;

/** All non-overlapping, literal, case-sensitive matches. */
export function findTextMatches(text: string, query: string): readonly TextRange[] {
  const matches: TextRange[] = [];
  // `indexOf("")` succeeds without advancing, so the loop would never end.
  if (query === "") return matches;
  let start = text.indexOf(query);
  while (start !== -1) {
    const end = start + query.length;
    matches.push({ start, end });
    start = text.indexOf(query, end);
  }
  return matches;
}

/** The next or previous match, wrapping around. With no current match, starts from `anchor`. */
export function nextTextMatch(
  matches: readonly TextRange[],
  current: number,
  anchor: number,
  direction: SearchDirection,
): number {
  const count = matches.length;
  if (count === 0) return -1;
  // Adding `count` keeps the remainder from going negative: from 0 back among 3, (0 - 1 + 3) % 3 =
  // 2.
  if (current >= 0 && current < count) return (current + direction + count) % count;
  if (direction === 1) {
    // With no match at or after the anchor, `findIndex` gives -1, which becomes 0, the first
    // match.
    return Math.max(
      0,
      matches.findIndex(({ start }) => start >= anchor),
    );
  }
  const before = matches.findLastIndex(({ end }) => end <= anchor);
  return before === -1 ? count - 1 : before;
}

/**
 * The ranges must come from this same `text`, as the pieces between them are copied by offset.
 */
export function replaceTextMatches(
  text: string,
  matches: readonly TextRange[],
  replacement: string,
): string {
  const pieces: string[] = [];
  let rest = 0;
  for (const { start, end } of matches) {
    pieces.push(text.slice(rest, start), replacement);
    rest = end;
  }
  pieces.push(text.slice(rest));
  return pieces.join("");
}
