import * as v from "valibot";

/** Names one place in a record: field names and list positions from the record's root. */
export type IssuePath = readonly (string | number)[];

export interface ValidationIssue {
  readonly code: string;
  readonly path: IssuePath;
  readonly message: string;
}

/** The one failure of every parse: all broken rules, in the order in which they stand. */
export class SchemaValidationError extends Error {
  override readonly name = "SchemaValidationError";

  constructor(readonly issues: readonly ValidationIssue[]) {
    super(issues.map(issueText).join("\n"));
  }
}

export type Schema<T> = v.GenericSchema<unknown, T>;

/** A record that nobody changes in place, down to its lists. */
export type Immutable<T> = T extends object ? { readonly [K in keyof T]: Immutable<T[K]> } : T;

/** What a schema gives, as everybody but its parser sees it. */
export type RecordOf<S extends v.GenericSchema> = Immutable<v.InferOutput<S>>;

export type ParseResult<T> =
  | { readonly success: true; readonly output: T }
  | { readonly success: false; readonly error: SchemaValidationError };

/** Gives the record in its declared form, or throws a `SchemaValidationError`. */
export function parse<T>(schema: Schema<T>, value: unknown): T {
  const result = safeParse(schema, value);
  if (!result.success) throw result.error;
  return result.output;
}

export function safeParse<T>(schema: Schema<T>, value: unknown): ParseResult<T> {
  const result = v.safeParse(schema, value);
  if (result.success) return { success: true, output: result.output };
  return { success: false, error: new SchemaValidationError(result.issues.map(validationIssue)) };
}

/**
 * Reads a stored record by the first form that it fits, of those in which it was ever written. When
 * it fits none, the last of them, the oldest, says what is wrong.
 */
export function parseStored<T>(
  [newest, ...older]: readonly [Schema<T>, ...Schema<T>[]],
  stored: unknown,
): T {
  const result = safeParse(newest, stored);
  if (result.success) return result.output;
  const [next, ...rest] = older;
  if (next === undefined) throw result.error;
  return parseStored([next, ...rest], stored);
}

export type ReportIssue = (path: IssuePath, message: string) => void;

/**
 * Rules across the fields of a record, checked once each field has its right type. All of them
 * report into one list, so that a reader sees everything that is wrong at once. They are told
 * whether anything was reported before them.
 */
export function rules<T>(
  check: (record: T, report: ReportIssue, soundSoFar: boolean) => void,
): v.RawCheckAction<T> {
  return v.rawCheck<T>(({ dataset, addIssue }) => {
    if (!dataset.typed) return;
    const record = dataset.value;
    const soundSoFar = dataset.issues === undefined;
    check(
      record,
      (path, message) => {
        const [first, ...rest] = path.map((key) => pathItem(record, key));
        addIssue(first ? { message, path: [first, ...rest] } : { message });
      },
      soundSoFar,
    );
  });
}

function issueText({ path, message }: ValidationIssue): string {
  return path.length === 0 ? message : `${path.join(".")}: ${message}`;
}

/** Rules of our own, in the words of the library. */
const CUSTOM_RULES = new Set(["raw_check", "check", "guard", "raw_transform"]);

function validationIssue(issue: v.BaseIssue<unknown>): ValidationIssue {
  return {
    code: CUSTOM_RULES.has(issue.type) ? "custom" : issue.type,
    path: issue.path?.map(({ key }) => (typeof key === "number" ? key : String(key))) ?? [],
    message: issue.message,
  };
}

// The library wants the values along the way too; nobody reads them, the keys are what counts.
function pathItem(input: unknown, key: string | number): v.IssuePathItem {
  return { type: "unknown", origin: "value", input, key, value: undefined };
}
