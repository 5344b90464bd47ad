export abstract class CodedError<Code extends string> extends Error {
  constructor(
    readonly code: Code,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

export type FileErrorCode =
  | "not_found"
  | "not_supported"
  | "not_directory"
  | "is_directory"
  | "already_exists"
  | "not_empty"
  | "aborted";

export class FileError extends CodedError<FileErrorCode> {
  override readonly name = "FileError";

  constructor(
    code: FileErrorCode,
    message: string,
    /** As it was passed to the operation. */
    readonly path: string,
    cause?: unknown,
  ) {
    super(code, message, cause);
  }
}

export class ExecutionError extends CodedError<"aborted" | "shell_unavailable"> {
  override readonly name = "ExecutionError";
}

export class CompactionError extends CodedError<"aborted" | "summarization_failed"> {
  override readonly name = "CompactionError";
}

export class BranchSummaryError extends CodedError<"aborted" | "summarization_failed"> {
  override readonly name = "BranchSummaryError";
}
