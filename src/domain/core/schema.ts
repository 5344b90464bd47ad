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

export type ReportIssue = (path: IssuePath, message: string) => void;

/**
 * Rules across the fields of a record, checked once each field has its right type. All of them
 * report into one list, so that a reader sees everything that is wrong at once.
 */
export function rules<T>(check: (record: T, report: ReportIssue) => void): v.RawCheckAction<T> {
  return v.rawCheck<T>(({ dataset, addIssue }) => {
    if (!dataset.typed) return;
    const record = dataset.value;
    check(record, (path, message) => {
      const [first, ...rest] = path.map((key) => pathItem(record, key));
      addIssue(first ? { message, path: [first, ...rest] } : { message });
    });
  });
}

function issueText({ path, message }: ValidationIssue): string {
  return path.length === 0 ? message : `${path.join(".")}: ${message}`;
}

function validationIssue(issue: v.BaseIssue<unknown>): ValidationIssue {
  return {
    code: issue.type === "raw_check" || issue.type === "check" ? "custom" : issue.type,
    path: issue.path?.map(({ key }) => (typeof key === "number" ? key : String(key))) ?? [],
    message: issue.message,
  };
}

// The library wants the values along the way too; nobody reads them, the keys are what counts.
function pathItem(input: unknown, key: string | number): v.IssuePathItem {
  return { type: "unknown", origin: "value", input, key, value: undefined };
}
