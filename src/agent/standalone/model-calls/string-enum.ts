import { Type } from "typebox";

/** A plain `enum`, which more providers take than a union of constants. */
export function StringEnum<const Value extends string>(
  values: readonly Value[],
  options: { readonly description?: string; readonly default?: NoInfer<Value> } = {},
) {
  return Type.Unsafe<Value>({
    type: "string",
    enum: values,
    ...(options.description && { description: options.description }),
    ...(options.default && { default: options.default }),
  });
}
