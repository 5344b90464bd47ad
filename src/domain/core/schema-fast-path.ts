import type * as v from "valibot";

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
  return withFastPath(
    {
      ...schema,
      "~run"(dataset, config) {
        const result = schema["~run"](dataset, config);
        if (result.typed && !result.issues) passed.add(result.value);
        return result;
      },
    },
    (value) => (hasPassed(value) ? value : undefined),
  );
}
