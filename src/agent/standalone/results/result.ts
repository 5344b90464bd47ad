/** The outcome of an operation whose failure is expected. */
export type Result<Value, Failure = Error> = Success<Value> | Failed<Failure>;

export interface Success<Value> {
  readonly ok: true;
  readonly value: Value;
}

export interface Failed<Failure> {
  readonly ok: false;
  readonly error: Failure;
}

export function ok<Value>(value: Value): Success<Value> {
  return { ok: true, value };
}

export function err<Failure>(error: Failure): Failed<Failure> {
  return { ok: false, error };
}

export const Result = {
  ok,
  err,
  isOk: <Value>(result: Result<Value, unknown>): result is Success<Value> => result.ok,
  isErr: <Failure>(result: Result<unknown, Failure>): result is Failed<Failure> => !result.ok,
};

export function getOrThrow<Value>(result: Result<Value, unknown>): Value {
  if (!result.ok) throw result.error;
  return result.value;
}

export function getOrUndefined<Value>(result: Result<Value, unknown>): Value | undefined {
  return result.ok ? result.value : undefined;
}

export function toError(thrown: unknown): Error {
  if (thrown instanceof Error) return thrown;
  if (typeof thrown === "string") return new Error(thrown);
  try {
    return new Error(JSON.stringify(thrown));
  } catch {
    return new Error(String(thrown)); // cyclic, or a big integer
  }
}
