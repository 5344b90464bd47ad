import * as v from "valibot";

/** An ISO 8601 time in UTC. */
export const UTC_TIME =
  /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d+)?Z$/;

/** When something happened. */
export const workspaceTimestampSchema = v.pipe(
  v.string(),
  v.regex(UTC_TIME, "Expected a UTC date and time."),
);

/** A text of `least` to `most` UTF-16 units. */
export function textSchema(least: number, most: number) {
  return v.pipe(v.string(), v.minLength(least), v.maxLength(most));
}

/** The same for what remains of a text without the white space around it. */
export function trimmedTextSchema(least: number, most: number) {
  return v.pipe(v.string(), v.trim(), v.minLength(least), v.maxLength(most));
}

export const nonEmptyTextSchema = v.pipe(v.string(), v.minLength(1));

/** A SHA-256 digest as names and records hold it. */
export const DIGEST_PATTERN = /^[a-f0-9]{64}$/;
export const digestSchema = v.pipe(v.string(), v.regex(DIGEST_PATTERN));

export function wholeNumberSchema(least: number, most = Number.MAX_SAFE_INTEGER) {
  return v.pipe(v.number(), v.integer(), v.minValue(least), v.maxValue(most));
}

export const workspaceTitleSchema = trimmedTextSchema(1, 256);
