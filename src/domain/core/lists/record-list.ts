import * as v from "valibot";
import { isRecord } from "@/domain/core/is-record";
import { memoizedSchema } from "@/domain/core/schema-fast-path";

/**
 * A long list of immutable records. Parsing an edited list validates only its new records; the
 * others, and a list that was already validated as a whole, keep their identity.
 */
export function recordListSchema<const S extends v.GenericSchema<unknown, object>>(
  recordSchema: S,
  maxLength: number,
) {
  return memoizedSchema(v.pipe(v.array(memoizedSchema(recordSchema)), v.maxLength(maxLength)));
}

/** What the walk below needs to know of a schema: a record's members, or a list's element. */
type Outline = v.GenericSchema & {
  readonly entries?: Readonly<Record<string, Outline>>;
  readonly item?: Outline;
  /** The schema of an optional member. */
  readonly wrapped?: Outline;
};

/**
 * Validates the records in a value's long lists one by one, so that the schema itself, which accepts
 * them by identity, then takes a fraction of its time. Invalid ones stay, for the schema to report.
 */
export function* checkedRecordSteps(schema: Outline, value: unknown): Generator<void, unknown> {
  const { entries, item } = schema.wrapped ?? schema;
  if (item && Array.isArray(value)) {
    const records: unknown[] = [];
    for (const record of value) {
      const result = v.safeParse(item, record);
      records.push(result.success ? result.output : record);
      yield;
    }
    return records;
  }
  if (!entries || !isRecord(value)) return value;
  const members = { ...value };
  for (const [name, member] of Object.entries(entries)) {
    if (Object.hasOwn(value, name)) members[name] = yield* checkedRecordSteps(member, value[name]);
  }
  return members;
}
