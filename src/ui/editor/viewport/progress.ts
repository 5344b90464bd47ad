import { isInsideCharacter, type TextRange } from "@/ui/editor/text-range";

/** How far a view is scrolled, from 0 at the top to 1 at the end of what can be scrolled. */
export type ViewportProgress = number;

function clampViewportProgress(value: number): ViewportProgress {
  return Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : 0;
}

export function viewportProgress(
  offset: number,
  contentHeight: number,
  viewportHeight: number,
): ViewportProgress {
  const range = scrollRange(contentHeight, viewportHeight);
  return range === 0 ? 0 : clampViewportProgress(offset / range);
}

export function offsetFromViewportProgress(
  progress: ViewportProgress,
  contentHeight: number,
  viewportHeight: number,
): number {
  return clampViewportProgress(progress) * scrollRange(contentHeight, viewportHeight);
}

function scrollRange(contentHeight: number, viewportHeight: number): number {
  const range = contentHeight - viewportHeight;
  return Number.isFinite(range) && range > 0 ? range : 0;
}

/** The caret at the same fraction of the text as the reading position. */
export function textRangeFromViewportProgress(progress: ViewportProgress, text: string): TextRange {
  const nearest = Math.round(clampViewportProgress(progress) * text.length);
  const caret = isInsideCharacter(text, nearest) ? nearest - 1 : nearest;
  return { start: caret, end: caret };
}
