import { countsUpWithin, sameEntries } from "@/domain/core/lists/in-order";

/**
 * Helpers for structural sharing in a novel's index. An unchanged part keeps its identity, so that
 * caches and rules can see what an edit touched.
 */

/** The record with these values, or the record itself when it holds them already. */
export function withValues<T extends object>(record: T, values: Partial<T>): T {
  for (const key in values) {
    if (record[key] !== values[key]) return { ...record, ...values };
  }
  return record;
}

export function changeEach<T>(
  list: readonly T[],
  change: (entry: T, position: number) => T,
): readonly T[] {
  const changed = list.map(change);
  return sameEntries(list, changed) ? list : changed;
}

export function keepOnly<T>(list: readonly T[], passes: (entry: T) => boolean): readonly T[] {
  const kept = list.filter(passes);
  return kept.length === list.length ? list : kept;
}

/** Renumbers the entries from 1, in list order. */
export function numberEach<K extends string, T extends Record<K, number>>(
  list: readonly T[],
  by: K,
): readonly T[] {
  return changeEach(list, (entry, position) => numbered(entry, by, position + 1));
}

/** Sorts a list by one of its numbers and closes the gaps. */
export function sortAndNumber<K extends string, T extends Record<K, number>>(
  list: readonly T[],
  by: K,
): readonly T[] {
  const sorted = numberEach(
    list.toSorted((a, b) => a[by] - b[by]),
    by,
  );
  return sameEntries(list, sorted) ? list : sorted;
}

/** Closes the gaps within every group, while the entries stay where they are in the list. */
export function numberWithin<K extends string, T extends Record<K, number>>(
  list: readonly T[],
  by: K,
  groupOf: (entry: T) => string,
): readonly T[] {
  if (countsUpWithin(list, by, groupOf)) return list;
  const numbers = new Map<T, number>();
  const groupSizes = new Map<string, number>();
  for (const entry of list.toSorted((a, b) => a[by] - b[by])) {
    const number = (groupSizes.get(groupOf(entry)) ?? 0) + 1;
    groupSizes.set(groupOf(entry), number);
    numbers.set(entry, number);
  }
  return changeEach(list, (entry) => numbered(entry, by, numbers.get(entry) ?? entry[by]));
}

function numbered<K extends string, T extends Record<K, number>>(
  entry: T,
  by: K,
  number: number,
): T {
  return entry[by] === number ? entry : { ...entry, [by]: number };
}
