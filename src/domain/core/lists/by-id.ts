import { memoizeWeakly } from "@/domain/core/memoize-weakly";

interface Identified {
  readonly id: string;
}

const tableOf = memoizeWeakly((records: readonly Identified[]) => {
  const table = new Map<string, Identified>();
  for (const record of records) table.set(record.id, record);
  return table;
});

/** A lookup table of a list; of duplicate ids the later wins. Memoized by the list's identity. */
export function byId<T extends Identified>(records: readonly T[]): ReadonlyMap<string, T> {
  return tableOf(records) as Map<string, T>; // the table holds only this list's records
}
