import * as v from "valibot";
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
