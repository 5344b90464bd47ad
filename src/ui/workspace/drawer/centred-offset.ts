/** Where to scroll to so that a point of the content lies in the middle, as far as it can. */
export function centredOffset(
  point: number,
  { viewport, content }: { readonly viewport: number; readonly content: number },
): number {
  return Math.max(0, Math.min(point - viewport / 2, content - viewport));
}
