import type * as v from "valibot";

interface TaggedSchema extends v.GenericSchema {
  readonly key: string;
  readonly options: readonly {
    readonly entries: Readonly<Record<string, v.GenericSchema & { readonly literal?: unknown }>>;
    readonly "~run": v.GenericSchema["~run"];
  }[];
}

/**
 * The same `v.variant`, but it goes straight to the option that a record's tag names. The library
 * tries them in turn, which for the events of a chat took as long as the check itself.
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
