/** How much of a view the keyboard covers, from the view's bottom and the keyboard's top edge. */
export function keyboardOverlap(viewBottom: number, keyboardTop: number | null): number {
  return keyboardTop === null ? 0 : Math.max(0, viewBottom - keyboardTop);
}
