import type * as v from "valibot";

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
      return (optionOf.get(tagOf(dataset.value, key)) ?? schema)["~run"](dataset, config);
    },
  };
}

function tagOf(record: unknown, key: string): unknown {
  return typeof record === "object" && record !== null && Reflect.get(record, key);
}
