import { QuillmereError } from "@/domain/core/app-error";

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

/** A drag in a list of documents: the order that the author saw, and the one they want. */
export interface ReorderRequest {
  readonly expectedDocumentIds: readonly string[];
  readonly documentIds: readonly string[];
}

/** The list may have changed since the drag began. */
export function assertReorders(current: readonly string[], request: ReorderRequest): void {
  if (!sameEntries(current, request.expectedDocumentIds)) {
    throw new QuillmereError("busy", "目录顺序已更新，请重新拖动。");
  }
  if (!isReorderingOf(current, request.documentIds)) {
    throw new QuillmereError("configuration", "只能在同一目录内调整正文或章卡的顺序。");
  }
}

/** Whether both lists have the same entries in the same order. */
export function sameEntries<T>(a: readonly T[], b: readonly T[]): boolean {
  return a.length === b.length && a.every((entry, position) => entry === b[position]);
}

export function isReorderingOf(current: readonly string[], proposed: readonly string[]): boolean {
  const ids = new Set(proposed);
  return (
    ids.size === proposed.length &&
    ids.size === current.length &&
    current.every((id) => ids.has(id))
  );
}
