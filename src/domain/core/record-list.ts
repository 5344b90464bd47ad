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
  // An edited list still begins or ends like the one before, which is found by these two records. To
  // note every record would cost a long novel more than it saves.
  const lists = new WeakMap<object, readonly object[]>();
  let known: ReadonlySet<unknown> = new Set();
  const isKnown = (value: unknown): value is v.InferOutput<S> => known.has(value);

  const listSchema = v.pipe(
    v.array(withShortcut(recordSchema, (value) => (isKnown(value) ? value : undefined))),
    v.maxLength(most),
  );
  const schema: typeof listSchema = {
    ...listSchema,
    "~run"(dataset, config) {
      known = new Set(
        endsOf(dataset.value)
          .map((end) => lists.get(end))
          .find(Boolean),
      );
      const result = listSchema["~run"](dataset, config);
      if (result.typed && !result.issues) {
        for (const end of endsOf(result.value)) lists.set(end, result.value);
      }
      known = new Set();
      return result;
    },
  };
  return remembering(schema);
}

function endsOf(list: unknown): object[] {
  const ends: unknown[] = Array.isArray(list) ? [list[0], list.at(-1)] : [];
  return ends.filter((end) => typeof end === "object" && end !== null);
}
