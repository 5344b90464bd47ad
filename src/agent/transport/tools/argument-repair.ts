// Models send arguments of almost the right shape: numbers as text, null for "left out". These
// repairs go by the tool's JSON Schema, and leave to the validation whatever is not clear.
import { Check } from "typebox/value";
import { list, parsedJson, record } from "@/agent/transport/http/json-values";
import { isRecord } from "@/domain/core/is-record";

type Schema = Readonly<Record<string, unknown>>;

/** Drops each null that stands for an optional property which may not be null. */
export function normalizeOptionalNulls(value: unknown, rawSchema: unknown): unknown {
  const schema = record(rawSchema);
  if (Array.isArray(value)) {
    return value.map((item, at) => normalizeOptionalNulls(item, itemSchema(schema, at)));
  }
  if (!isRecord(value) || !isRecord(schema.properties)) return value;
  const kept = Object.entries(value).filter(
    ([name, property]) => property !== null || !nullMeansAbsent(schema, name),
  );
  return Object.fromEntries(
    kept.map(([name, property]) => [
      name,
      normalizeOptionalNulls(property, propertySchema(schema, name)),
    ]),
  );
}

function nullMeansAbsent(schema: Schema, name: string): boolean {
  const property = propertySchema(schema, name);
  if (!isRecord(property) || typeof property.$ref === "string") return false;
  return !list(schema.required).includes(name) && accepts(property, null) === false;
}

/**
 * Some models fill in every property. An optional one whose blank value is refused counts as left
 * out, and then all blank ones beside it do: `content: ""` is no wish to empty a text there.
 */
export function dropRefusedBlanks(value: unknown, rawSchema: unknown): unknown {
  const schema = record(rawSchema);
  if (Array.isArray(value)) {
    return value.map((item, at) => dropRefusedBlanks(item, itemSchema(schema, at)));
  }
  if (!isRecord(value) || !isRecord(schema.properties)) return value;
  const required = new Set(list(schema.required));
  const entries = Object.entries(value).map(([name, given]) => {
    const property = propertySchema(schema, name);
    const repaired = dropRefusedBlanks(given, property);
    const isOptionalBlank = isBlank(repaired) && !required.has(name);
    // A record is blank as well when nothing but refused blanks was in it.
    const isRefused = isOptionalBlank && (!isBlank(given) || accepts(property, given) === false);
    return { name, repaired, isOptionalBlank, isRefused };
  });
  const fillsInAll = entries.some(({ isRefused }) => isRefused);
  const kept = entries.filter(({ isOptionalBlank }) => !(fillsInAll && isOptionalBlank));
  return Object.fromEntries(kept.map(({ name, repaired }) => [name, repaired]));
}

function isBlank(value: unknown): boolean {
  if (value === "") return true;
  return typeof value === "object" && value !== null && Object.keys(value).length === 0;
}

export function coerceWithJsonSchema(given: unknown, rawSchema: unknown): unknown {
  const schema = record(rawSchema);
  let value = list(schema.allOf).reduce<unknown>(coerceWithJsonSchema, given);
  value = coerceWithUnionSchema(value, list(schema.anyOf));
  value = coerceWithUnionSchema(value, list(schema.oneOf));

  const types = [schema.type].flat();
  value = structureInText(value, types);
  if (isRecord(value)) {
    return types.includes("object") ? applySchemaObjectCoercion(value, schema) : value;
  }
  if (Array.isArray(value)) {
    return types.includes("array") ? applySchemaArrayCoercion(value, schema) : value;
  }
  if (types.some((type) => hasPrimitiveType(value, type))) return value;
  for (const type of types) {
    const coerced = coercePrimitiveByType(value, type);
    if (coerced !== value) return coerced;
  }
  return value;
}

/** Some models write a list or an object as JSON text. */
function structureInText(value: unknown, types: readonly unknown[]): unknown {
  if (typeof value !== "string" || types.includes("string")) return value;
  const parsed = parsedJson(value);
  if (Array.isArray(parsed)) return types.includes("array") ? parsed : value;
  return isRecord(parsed) && types.includes("object") ? parsed : value;
}

function coerceWithUnionSchema(value: unknown, variants: readonly unknown[]): unknown {
  if (variants.some((variant) => accepts(variant, value))) return value;
  // Where a text may stand, a blank one was left blank: null would clear the field.
  if (value === "" && variants.some((variant) => record(variant).type === "string")) return value;
  for (const variant of variants) {
    const coerced = coerceWithJsonSchema(value, variant);
    if (accepts(variant, coerced)) return coerced;
  }
  return value;
}

function applySchemaObjectCoercion(value: object, schema: Schema): unknown {
  return Object.fromEntries(
    Object.entries(value).map(([name, property]) => [
      name,
      coerceWithJsonSchema(property, propertySchema(schema, name) ?? schema.additionalProperties),
    ]),
  );
}

function applySchemaArrayCoercion(value: readonly unknown[], schema: Schema): unknown {
  return value.map((item, at) => coerceWithJsonSchema(item, itemSchema(schema, at)));
}

function hasPrimitiveType(value: unknown, type: unknown): boolean {
  if (type === "integer") return Number.isInteger(value);
  return type === (value === null ? "null" : typeof value);
}

function coercePrimitiveByType(value: unknown, type: unknown): unknown {
  switch (type) {
    case "number":
      return toNumber(value, Number.isFinite);
    case "integer":
      return toNumber(value, Number.isInteger);
    case "boolean":
      if (value === "true" || value === 1) return true;
      return value === "false" || value === 0 || value === null ? false : value;
    case "string":
      if (value === null) return "";
      return typeof value === "number" || typeof value === "boolean" ? String(value) : value;
    case "null":
      return value === "" || value === 0 || value === false ? null : value;
    default:
      return value;
  }
}

function toNumber(value: unknown, fits: (parsed: number) => boolean): unknown {
  if (typeof value === "string" && value.trim() === "") return value;
  const parsed = Number(value);
  return fits(parsed) ? parsed : value;
}

function propertySchema(schema: Schema, name: string): unknown {
  const properties = record(schema.properties);
  return Object.hasOwn(properties, name) ? properties[name] : undefined;
}

function itemSchema({ items }: Schema, position: number): unknown {
  return Array.isArray(items) ? items[position] : items;
}

/** Undefined when the schema itself is broken, as by a pattern that doesn't parse. */
function accepts(schema: unknown, value: unknown): boolean | undefined {
  try {
    return Check(record(schema), value);
  } catch {
    return undefined; // no repair then; checking the whole arguments reports it
  }
}
