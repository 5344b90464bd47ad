import * as v from "valibot";

export function allDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

/** A list of `least` to `most` texts, none of them twice. */
export function distinctListSchema(item: v.GenericSchema<string>, least: number, most: number) {
  return v.pipe(
    v.array(item),
    v.minLength(least),
    v.maxLength(most),
    v.check((values) => allDistinct(values), "Expected no value twice."),
  );
}
