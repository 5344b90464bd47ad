/** The scroll offset that centres a point of the content, clamped to the scroll range. */
export function centredOffset(
  point: number,
  { viewport, content }: { readonly viewport: number; readonly content: number },
): number {
  return Math.max(0, Math.min(point - viewport / 2, content - viewport));
}
