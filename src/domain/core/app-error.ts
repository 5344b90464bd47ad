import * as v from "valibot";

const APP_ERROR_CODES = [
  "configuration",
  "authentication",
  "rate-limit",
  "server",
  "network",
  "protocol",
  "storage",
  "busy",
  "unknown",
] as const;

export type AppErrorCode = (typeof APP_ERROR_CODES)[number];

/** A failure as the author reads it. */
export interface AppError {
  readonly code: AppErrorCode;
  readonly message: string;
  readonly status?: number;
}

export const appErrorSchema = v.strictObject({
  code: v.picklist(APP_ERROR_CODES),
  message: v.string(),
  status: v.exactOptional(v.pipe(v.number(), v.integer())),
});

export interface QuillmereErrorOptions {
  readonly status?: number;
  readonly cause?: unknown;
}

/** A known refusal or failure, with the text that the author will read. */
export class QuillmereError extends Error {
  override readonly name: string = "QuillmereError";
  readonly detail: AppError;

  /** The third argument is an HTTP status, or options with a status and a cause. */
  constructor(code: AppErrorCode, message: string, options: number | QuillmereErrorOptions = {}) {
    const { status, ...errorOptions }: QuillmereErrorOptions =
      typeof options === "number" ? { status: options } : options;
    super(message, errorOptions);
    this.detail = Object.freeze(
      status === undefined ? { code, message } : { code, message, status },
    );
  }
}

/** Converts any failure to the error shown to the author. */
export function toAppError(failure: unknown): AppError {
  if (failure instanceof QuillmereError) return failure.detail;
  // The author reads a general text. The cause is only shown to a developer: it may hold prose.
  if (typeof __DEV__ !== "undefined" && __DEV__) console.error(failure);
  return storageError(failure) ?? { code: "unknown", message: "发生未知错误，请重试。" };
}

/** Wraps a storage failure. `fallback` is the message if the failure has none fit to show. */
export function wrapStorageError(failure: unknown, fallback: string): QuillmereError {
  if (failure instanceof QuillmereError) return failure;
  return new QuillmereError("storage", storageError(failure)?.message ?? fallback, {
    cause: failure,
  });
}

// Matched by name, because domain/core cannot import the storage layer's classes.
const MESSAGE_BY_KIND = new Map([
  ["UnsafeWorkspacePathError", "本地工作区文件路径无效。"],
  ["SchemaValidationError", "本地工作区数据无法读取，请重试。"],
  ["InvalidWorkspaceJsonError", "本地工作区数据无法读取，请重试。"],
  ["WriteVerificationError", "本机文件写入后读回不一致，已停止写入以保护数据。"],
]);

/** A raw message is shown only when one of these words marks it as written for the author. */
const STORAGE_WORDS = /备份|同步|工作区|清单|压缩包|文件夹|路径|密钥|预览|配额|注册表/;

/** Addresses, keys and signed requests: a message that holds one is withheld as a whole. */
const CONFIDENTIAL =
  /https?:\/\/|authorization|accesskey|\bOSS\s+[a-z0-9+/]|sk-[a-z0-9]|:\/\/[^/\s]+:[^/\s]+@/i;

function storageError(failure: unknown): AppError | undefined {
  if (!(failure instanceof Error)) return undefined;
  const message = MESSAGE_BY_KIND.get(failure.name) ?? displayableMessage(failure.message);
  return message === undefined ? undefined : { code: "storage", message };
}

/** Not every error has a message. */
function displayableMessage(message: unknown): string | undefined {
  if (typeof message !== "string") return undefined;
  return STORAGE_WORDS.test(message) && !CONFIDENTIAL.test(message) ? message.trim() : undefined;
}
