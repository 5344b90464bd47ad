import type { TextRange } from "@/ui/editor/text-range";

/** A piece of a text: the match with that index, or what lies between matches as -1. */
export interface MatchSegment {
  readonly text: string;
  readonly index: number;
}

/**
 * The whole text in pieces, with a line more, as a field shows it. Only matches that begin within the
 * given span are pieces of their own: a common word has thousands, and each costs a run of text.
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
