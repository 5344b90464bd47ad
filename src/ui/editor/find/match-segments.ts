import type { TextRange } from "@/ui/editor/text-range";

/** A match with its index, or the text between matches with the index -1. */
export interface MatchSegment {
  readonly text: string;
  readonly index: number;
}

/**
 * Splits the text at the matches and appends the trailing line that a field shows. Only matches
 * that start in `within` get a segment: a common word has thousands, and each costs a text span.
 */
export function matchSegments(
  text: string,
  matches: readonly TextRange[],
  within: TextRange = { start: 0, end: text.length },
): readonly MatchSegment[] {
  const segments: MatchSegment[] = [];
  let rest = 0;
  matches.forEach(({ start, end }, index) => {
    if (start < within.start || start >= within.end) return;
    if (start > rest) segments.push({ text: text.slice(rest, start), index: -1 });
    segments.push({ text: text.slice(start, end), index });
    rest = end;
  });
  if (matches.length > 0) segments.push({ text: `${text.slice(rest)}\n`, index: -1 });
  return segments;
}
