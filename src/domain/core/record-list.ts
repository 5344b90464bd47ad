import * as v from "valibot";
import { remembering, withShortcut } from "./shortcut";

/**
 * A long list of records that are never changed in place.
 *
 * An edit makes a new list, most of it the records of the one before. Only the others are checked
 * then; the rest, and a list that has passed as a whole, come out as the very same objects.
 */
export function recordListSchema<const S extends v.GenericSchema<unknown, object>>(
  recordSchema: S,
  most: number,
) {
  const passed = new PassedLists();
  // The library asks once for each record, from the first to the last.
  let known: readonly boolean[] = [];
  let asked = 0;
  const isKnown = (_: unknown): _ is v.InferOutput<S> => known[asked++] === true;

  const listSchema = v.pipe(
    v.array(withShortcut(recordSchema, (value) => (isKnown(value) ? value : undefined))),
    v.maxLength(most),
  );
  const schema: typeof listSchema = {
    ...listSchema,
    "~run"(dataset, config) {
      known = Array.isArray(dataset.value) ? passed.whichOf(dataset.value) : [];
      asked = 0;
      const result = listSchema["~run"](dataset, config);
      if (result.typed && !result.issues) passed.add(result.value);
      return result;
    },
  };
  return remembering(schema);
}

/**
 * To note every record would cost a long novel more than it saves. But an edited list still begins
 * or ends like the one before, so that one is found by these two records and laid beside it.
 */
class PassedLists {
  private readonly byEnd = new WeakMap<object, readonly object[]>();
  /** Those that an edit has moved or taken out: an older list may come again. */
  private readonly displaced = new WeakSet<object>();

  add(list: readonly object[]): void {
    // The last record before an append lives on, and would keep its list and all tables made of it.
    for (const end of endsOf(this.before(list) ?? [])) {
      if (list.includes(end)) this.byEnd.delete(end);
    }
    for (const end of endsOf(list)) this.byEnd.set(end, list);
  }

  /** Tells place for place whether the record has passed; nothing of a list that is all new. */
  whichOf(list: readonly unknown[]): readonly boolean[] {
    const before = this.before(list);
    if (!before) return [];
    const shorter = Math.min(list.length, before.length);
    let [head, tail] = [0, 0];
    while (head < shorter && list[head] === before[head]) head += 1;
    while (head + tail < shorter && list.at(-1 - tail) === before.at(-1 - tail)) tail += 1;
    for (const record of before.slice(head, before.length - tail)) this.displaced.add(record);
    return list.map(
      (record, place) =>
        place < head ||
        place >= list.length - tail ||
        (isObject(record) && this.displaced.has(record)),
    );
  }

  private before(list: readonly unknown[]): readonly object[] | undefined {
    return endsOf(list)
      .map((end) => this.byEnd.get(end))
      .find(Boolean);
  }
}

function endsOf(list: readonly unknown[]): object[] {
  return [list[0], list.at(-1)].filter(isObject);
}

function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}
