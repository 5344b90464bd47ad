import { ExecutionError } from "@/agent/standalone/results/errors";
import { err, type Result } from "@/agent/standalone/results/result";
import type { FileSystem } from "./file-system";
import { MemoryFileSystem, type MemoryStore } from "./memory-file-system";

export interface MobileExecutionEnvOptions {
  /** Without it, a new one in memory is made from the other two. */
  readonly fs?: FileSystem;
  readonly cwd?: string | undefined;
  readonly store?: MemoryStore | undefined;
}

export function createMobileExecutionEnv({
  fs,
  cwd = "/sandbox",
  store,
}: MobileExecutionEnvOptions = {}): MobileExecutionEnv {
  return new MobileExecutionEnv(fs ?? new MemoryFileSystem({ cwd, store }));
}

/** What an agent's tools may touch: a file system, and no shell. */
export class MobileExecutionEnv implements FileSystem {
  constructor(readonly fs: FileSystem) {}

  get cwd(): string {
    return this.fs.cwd;
  }

  set cwd(cwd: string) {
    this.fs.cwd = cwd;
  }

  readonly absolutePath: FileSystem["absolutePath"] = (...args) => this.fs.absolutePath(...args);
  readonly joinPath: FileSystem["joinPath"] = (...args) => this.fs.joinPath(...args);
  readonly canonicalPath: FileSystem["canonicalPath"] = (...args) => this.fs.canonicalPath(...args);
  readonly exists: FileSystem["exists"] = (...args) => this.fs.exists(...args);
  readonly readBinaryFile: FileSystem["readBinaryFile"] = (...args) =>
    this.fs.readBinaryFile(...args);
  readonly readTextFile: FileSystem["readTextFile"] = (...args) => this.fs.readTextFile(...args);
  readonly readTextLines: FileSystem["readTextLines"] = (...args) => this.fs.readTextLines(...args);
  readonly writeFile: FileSystem["writeFile"] = (...args) => this.fs.writeFile(...args);
  readonly appendFile: FileSystem["appendFile"] = (...args) => this.fs.appendFile(...args);
  readonly renameFile: FileSystem["renameFile"] = (...args) => this.fs.renameFile(...args);
  readonly fileInfo: FileSystem["fileInfo"] = (...args) => this.fs.fileInfo(...args);
  readonly listDir: FileSystem["listDir"] = (...args) => this.fs.listDir(...args);
  readonly createDir: FileSystem["createDir"] = (...args) => this.fs.createDir(...args);
  readonly remove: FileSystem["remove"] = (...args) => this.fs.remove(...args);
  readonly createTempDir: FileSystem["createTempDir"] = (...args) => this.fs.createTempDir(...args);
  readonly createTempFile: FileSystem["createTempFile"] = (...args) =>
    this.fs.createTempFile(...args);
  readonly cleanup: FileSystem["cleanup"] = (...args) => this.fs.cleanup(...args);

  async exec(
    _command: string,
    options: { readonly abortSignal?: AbortSignal } = {},
  ): Promise<Result<never, ExecutionError>> {
    if (options.abortSignal?.aborted) return err(new ExecutionError("aborted", "aborted"));
    return err(
      new ExecutionError("shell_unavailable", "Shell execution is not available on mobile."),
    );
  }
}
