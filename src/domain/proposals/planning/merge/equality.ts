import { isRecord } from "@/domain/core/is-record";
import { sameEntries } from "@/domain/core/lists/in-order";

/** Whether both have the same JSON text, key order included, without writing that text. */
export function equal(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) return sameItems(a, b, equal);
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = Object.keys(a);
  return sameEntries(keys, Object.keys(b)) && keys.every((key) => equal(a[key], b[key]));
}

/**
 * A chapter's `bodyStatus` follows its text, which is compared by its revision. A sync numbers the
 * `sequence` of a ledger's commits anew.
 */
export const DERIVED_FIELDS: ReadonlySet<string> = new Set([
  "updatedAt",
  "revision",
  "bodyStatus",
  "sequence",
]);

/** Whether both say the same, apart from key order and from what the app itself updates. */
export function equalBusinessValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) return sameItems(a, b, equalBusinessValue);
  if (!isRecord(a) || !isRecord(b)) return false;
  return Object.keys({ ...a, ...b }).every(
    (key) => DERIVED_FIELDS.has(key) || equalBusinessValue(a[key], b[key]),
  );
}

function sameItems(a: readonly unknown[], b: readonly unknown[], same: typeof equal): boolean {
  return a.length === b.length && a.every((item, position) => same(item, b[position]));
}
