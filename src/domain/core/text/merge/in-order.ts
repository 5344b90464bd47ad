import { type MergedChange, mergeChange } from "./change";

/** A text before and after a change. */
export interface TextChange {
  readonly before: string;
  readonly after: string;
}

/**
 * As `mergeChange`, but what the change adds comes behind what was added at the same place, and before
 * what `later` changes have added there: those that were proposed after it and written first. Of these,
 * the last that was written comes first.
 */
export function mergeInOrder(
  { before, after }: TextChange,
  current: string,
  later: readonly TextChange[],
): MergedChange {
  const merged = mergeChange(before, after, current);
  const isThere = merged.text === current; // a later change may have brought it along
  if (current === before || isThere || merged.replaces) return merged;
  const earlier = later.reduce(
    (text, one) => mergeChange(one.after, one.before, text).text,
    current,
  );
  // Of two additions, that of the change comes first.
  const behind = mergeChange(before, earlier, after);
  const ordered = mergeChange(earlier, behind.text, current);
  // Taking back a later change that the author has undone may double a text, or lose one.
  const isReordered = merged.collides || ordered.text.trim().length === merged.text.trim().length;
  return behind.replaces || ordered.replaces || !isReordered
    ? merged
    : { ...merged, text: ordered.text };
}
