import { QuillmereError } from "@/domain/core/app-error";
import type { ConversationBlobReference, EncodedValue } from "./files";

/** Longer texts lie in files of their own. */
const LONGEST_INLINE_TEXT = 1024;

/** What a record can be made of. */
export type PlainValue =
  | string
  | number
  | boolean
  | null
  | readonly PlainValue[]
  | { readonly [name: string]: PlainValue };

/** The texts that are too long to stand in the record itself. */
export function longTextsIn(value: PlainValue, found = new Set<string>()): ReadonlySet<string> {
  if (typeof value === "string") {
    if (value.length > LONGEST_INLINE_TEXT) found.add(value);
  } else if (typeof value === "object" && value !== null) {
    for (const member of Object.values(value)) longTextsIn(member, found);
  }
  return found;
}

export function encodeValue(
  value: PlainValue,
  referenceOf: ReadonlyMap<string, ConversationBlobReference>,
): EncodedValue {
  if (typeof value === "string") {
    const reference = referenceOf.get(value);
    return reference ? { kind: "text", reference } : { kind: "scalar", value };
  }
  if (typeof value === "number" && !Number.isFinite(value)) {
    throw new QuillmereError("storage", "会话包含无法保存的数据。"); // JSON would make it null
  }
  if (typeof value !== "object" || value === null) return { kind: "scalar", value };
  if (isList(value)) {
    return { kind: "array", items: value.map((item) => encodeValue(item, referenceOf)) };
  }
  return {
    kind: "object",
    entries: Object.entries(value).map(([name, member]) => [
      name,
      encodeValue(member, referenceOf),
    ]),
  };
}

export function textReferencesIn(
  value: EncodedValue,
  found: ConversationBlobReference[] = [],
): readonly ConversationBlobReference[] {
  if (value.kind === "text") found.push(value.reference);
  if (value.kind === "array") for (const item of value.items) textReferencesIn(item, found);
  if (value.kind === "object") for (const [, item] of value.entries) textReferencesIn(item, found);
  return found;
}

export function decodeValue(value: EncodedValue, textOf: ReadonlyMap<string, string>): PlainValue {
  switch (value.kind) {
    case "scalar":
      return value.value;
    case "text":
      return textOf.get(value.reference.hash) ?? null;
    case "array":
      return value.items.map((item) => decodeValue(item, textOf));
    case "object":
      // Defines the members, because assigning "__proto__" would change the prototype.
      return Object.fromEntries(
        value.entries.map(([name, member]) => [name, decodeValue(member, textOf)]),
      );
  }
}

function isList(value: object): value is readonly PlainValue[] {
  return Array.isArray(value);
}
