import * as v from "valibot";
import { remembering } from "./shortcut";

/**
 * A long list of immutable records. Parsing an edited list validates only its new records; the
 * others, and a list that was already validated as a whole, keep their identity.
 */
export function recordListSchema<const S extends v.GenericSchema<unknown, object>>(
  recordSchema: S,
  maxLength: number,
) {
  return remembering(v.pipe(v.array(remembering(recordSchema)), v.maxLength(maxLength)));
}
