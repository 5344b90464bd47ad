/** Only a browser needs it: Android reads views by where they stand. */
export function readingOrder(_rowIds: readonly string[]) {
  return {};
}
