// Faster ways through a schema. They replace its `~run`, which is valibot's own affair.
import type * as v from "valibot";
import { isRecord } from "./is-record";

/**
 * Adds a fast path to a schema: a value that `recognise` returns is accepted as it is. Otherwise
 * the schema runs, so all issues still come from it.
 */
export function withFastPath<S extends v.GenericSchema>(
  schema: S,
  recognise: (value: unknown) => v.InferOutput<S> | undefined,
): S {
  return {
    ...schema,
    "~run"(dataset, config) {
      const value = recognise(dataset.value);
      return value === undefined ? schema["~run"](dataset, config) : { typed: true, value };
    },
  };
}

/**
 * Memoizes a schema by identity: a record that it has returned before passes unchecked, as the same
 * object. This relies on records being immutable.
 */
export function memoizedSchema<S extends v.GenericSchema<unknown, object>>(
  schema: S,
  /** May be shared, to add records that are made of checked ones. */
  passed = new WeakSet<object>(),
): S {
  const hasPassed = (value: unknown): value is v.InferOutput<S> =>
    typeof value === "object" && value !== null && passed.has(value);
  return {
    ...schema,
    "~run"(dataset, config) {
      const { value } = dataset;
      if (hasPassed(value)) return { typed: true, value };
      const result = schema["~run"](dataset, config);
      if (result.typed && !result.issues) passed.add(result.value);
      return result;
    },
  };
}

interface TaggedSchema extends v.GenericSchema {
  readonly key: string;
  readonly options: readonly {
    readonly entries: Readonly<Record<string, v.GenericSchema & { readonly literal?: unknown }>>;
    readonly "~run": v.GenericSchema["~run"];
  }[];
}

/**
 * Like `v.variant`, but looks up the option by its tag. valibot tries them in order, which doubled
 * the time for validating a chat's events.
 */
export function byTag<S extends TaggedSchema>(schema: S): S {
  const { key } = schema;
  const optionOf = new Map(schema.options.map((option) => [option.entries[key]?.literal, option]));
  return {
    ...schema,
    "~run"(dataset, config) {
      const { value } = dataset;
      const option = isRecord(value) ? optionOf.get(value[key]) : undefined;
      return (option ?? schema)["~run"](dataset, config);
    },
  };
}
