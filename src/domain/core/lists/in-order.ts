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

/** The fast path: whether the entries of every group are numbered 1, 2, 3… in list order. */
export function countsUpWithin<K extends string, T extends Readonly<Record<K, number>>>(
  entries: readonly T[],
  by: K,
  groupOf: (entry: T) => string,
): boolean {
  const sizes = new Map<string, number>();
  return entries.every((entry) => {
    const size = (sizes.get(groupOf(entry)) ?? 0) + 1;
    sizes.set(groupOf(entry), size);
    return entry[by] === size;
  });
}
