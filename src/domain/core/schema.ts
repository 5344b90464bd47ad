import * as v from "valibot";

/** Names one place in a record: field names and list positions from the record's root. */
export type IssuePath = readonly (string | number)[];

export interface ValidationIssue {
  readonly code: string;
  readonly path: IssuePath;
  readonly message: string;
}

/** Thrown by every failed parse, with all issues in the order of the schema. */
export class SchemaValidationError extends Error {
  override readonly name = "SchemaValidationError";

  constructor(readonly issues: readonly ValidationIssue[]) {
    super(issues.map(issueText).join("\n"));
  }
}

export type Schema<T> = v.GenericSchema<unknown, T>;

/** Deeply readonly. */
export type Immutable<T> = T extends object ? { readonly [K in keyof T]: Immutable<T[K]> } : T;

/** The readonly output type of a schema. */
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
  if (!result.success) {
    return { success: false, error: new SchemaValidationError(result.issues.map(validationIssue)) };
  }
  // In tests and development only: release builds and benchmarks skip the cost.
  if (typeof __DEV__ !== "undefined" && __DEV__) deepFreeze(result.output);
  return { success: true, output: result.output };
}

/**
 * Parses a stored record with the first schema that fits, newest version first. When none fits, the
 * oldest one's error is thrown.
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
 * Cross-field rules, checked once each field has its type. All report into one list of issues;
 * `soundSoFar` is false when an earlier check has reported one.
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

/** valibot's issue types for custom rules. */
const CUSTOM_RULES = new Set(["raw_check", "check", "guard", "raw_transform"]);

function validationIssue(issue: v.BaseIssue<unknown>): ValidationIssue {
  return {
    code: CUSTOM_RULES.has(issue.type) ? "custom" : issue.type,
    path: issue.path?.map(({ key }) => (typeof key === "number" ? key : String(key))) ?? [],
    message: issue.message,
  };
}

// valibot's path items need a value too; only the keys are read.
function pathItem(input: unknown, key: string | number): v.IssuePathItem {
  return { type: "unknown", origin: "value", input, key, value: undefined };
}

/**
 * Deeply freezes a record. Caches keyed by identity rely on records never being mutated, and this
 * makes a mutation throw. It stops at frozen objects, so an edited record costs only its new parts.
 */
function deepFreeze(value: unknown): void {
  if (typeof value !== "object" || value === null) return;
  if (Object.isFrozen(value) || ArrayBuffer.isView(value)) return; // typed arrays cannot be frozen
  Object.freeze(value);
  for (const child of Object.values(value)) deepFreeze(child);
}
