// Pieces of the JSON Schemas by which tools declare their parameters.
import { type TObjectOptions, type TProperties, Type } from "typebox";
import type { ToolDeclaration } from "@/agent/transport/messages/message";

/** A plain `enum`: a union of literals would be written with `const`, which some providers refuse. */
export function kilnStringEnum<const Value extends string>(
  values: readonly Value[],
  { description }: { readonly description?: string } = {},
) {
  return Type.Unsafe<Value>({
    type: "string",
    enum: [...values],
    ...(description && { description }),
  });
}

export function strictObject<Properties extends TProperties>(
  properties: Properties,
  options: TObjectOptions = {},
) {
  return Type.Object(properties, { ...options, additionalProperties: false });
}

export function textParameter(minLength: number, maxLength: number, description?: string) {
  return Type.String({
    ...(minLength > 0 && { minLength }),
    maxLength,
    ...(description && { description }),
  });
}

/**
 * What a tool declares to have the provider enforce its schema: nothing. Strict modes want every
 * property required, and our tools tell an absent property from an empty one.
 */
export function kilnStrictToolSampling(
  _parameters: object,
): Pick<ToolDeclaration, "constrainedSampling"> {
  return {};
}
