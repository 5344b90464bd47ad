import type { FileError } from "@/agent/standalone/results/errors";
import type { Result } from "@/agent/standalone/results/result";

export type FileResult<Value> = Promise<Result<Value, FileError>>;

export interface FileInfo {
  readonly kind: "file" | "directory" | "symlink";
  /** Absolute. */
  readonly path: string;
  readonly name: string;
  readonly mtimeMs: number;
}

/** The files that an agent's file tools work on; never the author's works. No operation rejects. */
export interface FileSystem {
  /** Relative paths start here. */
  cwd: string;
  absolutePath(path: string, signal?: AbortSignal): FileResult<string>;
  joinPath(segments: readonly string[]): FileResult<string>;
  /** Fails for a path that does not exist. */
  canonicalPath(path: string): FileResult<string>;
  exists(path: string, signal?: AbortSignal): FileResult<boolean>;
  readBinaryFile(path: string, signal?: AbortSignal): FileResult<Uint8Array>;
  /** Keeps a byte-order mark. */
  readTextFile(path: string, signal?: AbortSignal): FileResult<string>;
  /** Without their line feeds; none for an empty file. */
  readTextLines(path: string, options?: { readonly maxLines?: number }): FileResult<string[]>;
  /** Creates the missing parent directories. */
  writeFile(path: string, content: string | Uint8Array, signal?: AbortSignal): FileResult<void>;
  appendFile(path: string, text: string): FileResult<void>;
  /** Moves a file in one step, over an existing one. */
  renameFile(from: string, to: string): FileResult<void>;
  fileInfo(path: string, signal?: AbortSignal): FileResult<FileInfo>;
  listDir(path: string): FileResult<FileInfo[]>;
  createDir(path: string, options?: { readonly recursive?: boolean }): FileResult<void>;
  /** With `force` a missing path is no failure; a directory with entries needs `recursive`. */
  remove(
    path: string,
    options?: { readonly force?: boolean; readonly recursive?: boolean },
  ): FileResult<void>;
  createTempDir(prefix?: string, signal?: AbortSignal): FileResult<string>;
  createTempFile(options?: { readonly prefix?: string }): FileResult<string>;
  /** Removes the temporary files and directories. */
  cleanup(): Promise<void>;
}
