/** Entries as the author has arranged them. */
export function inOrder<T extends { readonly order: number }>(entries: readonly T[]): readonly T[] {
  return entries.toSorted((a, b) => a.order - b.order);
}

export type MoveDirection = "up" | "down";

/** Swaps an entry with its neighbour; at either end of the list there is none. */
export function moved<T>(
  entries: readonly T[],
  entry: T,
  direction: MoveDirection,
): readonly T[] | undefined {
  const place = entries.indexOf(entry);
  const target = direction === "up" ? place - 1 : place + 1;
  const neighbour = entries[target];
  return neighbour && entries.with(target, entry).with(place, neighbour);
}
