import * as v from "valibot";
import { textSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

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

const FORBIDDEN_SEGMENTS = new Set(["", ".", "..", "__proto__", "constructor", "prototype"]);

/** A file's path in its item. Paths become object keys, so the last three names are refused. */
export const syncPathSchema = v.pipe(
  textSchema(1, 2048),
  v.check(
    (path) =>
      // biome-ignore lint/suspicious/noControlCharactersInRegex: no device should have to store them
      !/[\\:\u0000-\u001f]/.test(path) &&
      path.split("/").every((segment) => !FORBIDDEN_SEGMENTS.has(segment)),
    "Expected a path inside a synced item.",
  ),
);

export const syncKindSchema = v.picklist([
  "book", // a short story or script
  "long-book",
  "material-library",
  "skill-library",
  "material-group",
  "skill-group",
  "model-config",
]);

/** All of one work, library or model, as it travels between devices. */
export const syncItemSchema = v.strictObject({
  kind: syncKindSchema,
  /** The same on every device. */
  id: textSchema(1, 512),
  title: textSchema(1, 512),
  files: v.record(syncPathSchema, v.string()),
});
export type SyncItem = RecordOf<typeof syncItemSchema>;
