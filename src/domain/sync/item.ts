import * as v from "valibot";
import { digestSchema, textSchema } from "@/domain/core/field-schemas";
import { isRecord } from "@/domain/core/is-record";
import type { RecordOf } from "@/domain/core/schema";
import { memoizedSchema, withFastPath } from "@/domain/core/schema-fast-path";

/** Names that every object inherits. Ids and paths become object keys, so these are refused. */
const RESERVED_KEYS = ["__proto__", "constructor", "prototype"];

/** The id of a space, a device or a history entry. */
export const syncIdSchema = v.pipe(
  v.string(),
  v.regex(/^[A-Za-z0-9_-]{1,128}$/),
  v.notValues(RESERVED_KEYS),
);

/** The SHA-256 digest of a text's UTF-8 bytes. */
export const syncHashSchema = digestSchema;

/** Like `v.record`, which alone would take a list for a map and drop reserved keys silently. */
export function syncMapSchema<Value extends v.GenericSchema>(
  key: v.GenericSchema<string, string>,
  value: Value,
) {
  return v.pipe(
    v.custom<Record<string, v.InferInput<Value>>>(
      (map) => isRecord(map) && !RESERVED_KEYS.some((name) => Object.hasOwn(map, name)),
      "Expected a map.",
    ),
    v.record(key, value),
  );
}

const UTC_MINUTE = /^(\d{4}-\d\d-\d\d)T(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d+)?)?Z$/;

/** A time in UTC on a day that exists. Seconds may be missing. */
export const syncTimeSchema = v.pipe(
  v.string(),
  v.check(isUtcTime, "Expected a UTC date and time."),
);

function isUtcTime(text: string): boolean {
  const day = UTC_MINUTE.exec(text)?.[1];
  if (day === undefined) return false;
  const midnight = new Date(`${day}T00:00:00Z`);
  return !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(day);
}

const FORBIDDEN_SEGMENTS = new Set(["", ".", "..", ...RESERVED_KEYS]);

/** A file's path in its item. */
export const syncPathSchema = v.pipe(
  v.string(),
  v.check(isSyncPath, "Expected a path inside a synced item."),
);

function isSyncPath(path: string): boolean {
  return (
    path.length <= 2048 &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no device should have to store them
    !/[\\:\u0000-\u001f]/.test(path) &&
    path.split("/").every((segment) => !FORBIDDEN_SEGMENTS.has(segment))
  );
}

/**
 * A map by file paths. A long novel's has 38,000 entries and stands in many records, so a valid one
 * is not copied, and is remembered by identity. `isValue` accepts nothing that `value` refuses.
 */
export function syncFilesSchema<Value extends v.GenericSchema>(
  value: Value,
  isValue: (entry: unknown) => boolean,
) {
  const schema = syncMapSchema(syncPathSchema, value);
  const passed = new WeakSet<object>();
  const isValid = (map: unknown): map is v.InferOutput<typeof schema> & object =>
    isRecord(map) &&
    (passed.has(map) || Object.keys(map).every((path) => isSyncPath(path) && isValue(map[path])));
  return withFastPath(schema, (map) => {
    if (!isValid(map)) return undefined;
    passed.add(map);
    return map;
  });
}

export const syncKindSchema = v.picklist([
  "book", // a short story or script
  "long-book",
  "material-library",
  "skill-library",
  "material-group",
  "skill-group",
  "model-config",
]);
export type SyncKind = RecordOf<typeof syncKindSchema>;

/** All of one work, library or model, as it travels between devices. */
export const syncItemSchema = memoizedSchema(
  v.strictObject({
    kind: syncKindSchema,
    /** The same on every device. */
    id: textSchema(1, 512),
    title: textSchema(1, 512),
    files: syncFilesSchema(v.string(), (text) => typeof text === "string"),
  }),
);
export type SyncItem = RecordOf<typeof syncItemSchema>;

/** Names an item, or a revision of it, in commits, baselines, history and issues. */
export function syncKey({ kind, id }: Pick<SyncItem, "kind" | "id">): string {
  return `${kind}:${id}`;
}

/** Whether the key is that of a short story, a script or a novel. */
export function isWorkKey(key: string): boolean {
  return key.startsWith("book:") || key.startsWith("long-book:");
}

export function isModelKey(key: string): boolean {
  return key.startsWith("model-config:");
}
