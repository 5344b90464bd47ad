/*
 * Gives session failures a code that callers can branch on. File operations report failure as a
 * result value; fileResult turns that into a thrown SessionError, while the builders fix the code
 * and wording of refusals raised from several places. JsonlDecodeError stands apart: it describes
 * one bad line, and invalidFile wraps it once path and line number are known.
 */
import { CodedError, type FileError } from "@/agent/standalone/results/errors";
import type { Result } from "@/agent/standalone/results/result";

export type SessionErrorCode =
  | "not_found"
  | "already_exists"
  | "invalid_entry"
  | "invalid_payload"
  | "invalid_lane"
  | "invalid_query"
  | "invalid_fork_target"
  | "storage";

export class SessionError extends CodedError<SessionErrorCode> {
  override readonly name = "SessionError";
}

export class JsonlDecodeError extends Error {
  override readonly name = "JsonlDecodeError";

  constructor(
    /** "syntax": the line is no JSON at all, as when its write stopped part-way. */
    readonly kind: "syntax" | "schema",
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The value of a file operation; its failure is thrown with the context in front. */
export function fileResult<Value>(result: Result<Value, FileError>, context: string): Value {
  if (result.ok) return result.value;
  const { error } = result;
  // Only a missing file keeps its own code. A "not_supported" failure with the message "disk full"
  // becomes "storage", its text following the context after a colon.
  const code = error.code === "not_found" ? "not_found" : "storage";
  throw new SessionError(code, `${context}: ${error.message}`, error);
}

export function invalidFile(path: string, lineNumber: number, error: Error): SessionError {
  const message = `Invalid JSONL v4 session ${path}: line ${lineNumber} ${error.message}`;
  return new SessionError("invalid_entry", message, error);
}

export function invalidMutation(detail: string): SessionError {
  return new SessionError("invalid_entry", `Invalid session mutation: ${detail}`);
}

export function sessionNotFound(id: string): SessionError {
  return new SessionError("not_found", `Session not found: ${id}`);
}

export function sessionExists(id: string): SessionError {
  return new SessionError("already_exists", `Session already exists: ${id}`);
}

export function laneNotFound(lane: string): SessionError {
  return new SessionError("invalid_lane", `Lane not found: ${lane}`);
}
