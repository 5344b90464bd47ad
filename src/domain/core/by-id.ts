import { oncePer } from "./once-per";

interface Identified {
  readonly id: string;
}

const tableOf = oncePer((records: readonly Identified[]) => {
  const table = new Map<string, Identified>();
  for (const record of records) table.set(record.id, record);
  return table;
});

/** The records of a list by their ids, the later one of two. Made once for each list. */
export function byId<T extends Identified>(records: readonly T[]): ReadonlyMap<string, T> {
  return tableOf(records) as Map<string, T>; // it holds nothing but this list's records
}
