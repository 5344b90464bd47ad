/** The list puts recycled rows anywhere in the document, so a screen reader is told their order. */
export function readingOrder(rowIds: readonly string[]) {
  return { "aria-owns": rowIds.join(" ") || undefined };
}
