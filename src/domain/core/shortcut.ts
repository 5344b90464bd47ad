import type * as v from "valibot";

/**
 * The same schema with a short cut for the frequent sound value: what `recognise` gives is taken.
 * Where it gives nothing, the schema itself decides, so that every issue stays the schema's own.
 */
export function withShortcut<S extends v.GenericSchema>(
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
 * The same schema, which knows its own records again. They are never changed in place, so they are
 * checked once, and come out a second time as the very same objects.
 */
export function remembering<S extends v.GenericSchema<unknown, object>>(schema: S): S {
  const passed = new WeakSet<object>();
  const hasPassed = (value: unknown): value is v.InferOutput<S> =>
    typeof value === "object" && value !== null && passed.has(value);
  return withShortcut(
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
