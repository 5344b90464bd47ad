import { FileError, type FileErrorCode } from "@/agent/standalone/results/errors";
import { err, ok } from "@/agent/standalone/results/result";
import type { FileInfo, FileResult, FileSystem } from "./file-system";

/** Entries by absolute path. File systems that are given the same store see the same files. */
export type MemoryStore = Map<string, MemoryEntry>;

type MemoryEntry =
  | { readonly kind: "directory"; readonly mtimeMs: number }
  | { readonly kind: "file"; readonly mtimeMs: number; readonly bytes: Uint8Array };

export interface MemoryFileSystemOptions {
  readonly cwd: string;
  readonly store?: MemoryStore | undefined;
}

const ROOT = "/";

const FAILURE_TEXTS: Record<FileErrorCode, string> = {
  not_found: "No such file or directory",
  not_supported: "Operation not supported",
  not_directory: "Not a directory",
  is_directory: "Is a directory",
  already_exists: "File exists",
  not_empty: "Directory not empty",
  aborted: "Operation aborted",
};

export class MemoryFileSystem implements FileSystem {
  cwd: string;
  private readonly store: MemoryStore;
  private readonly temporaryPaths: string[] = [];

  constructor({ cwd, store = new Map() }: MemoryFileSystemOptions) {
    this.cwd = normalized(`/${cwd}`);
    this.store = store;
    this.makeDirectories(this.cwd, cwd);
  }

  absolutePath(path: string, signal?: AbortSignal) {
    return attempt(path, () => this.resolve(path), signal);
  }

  async joinPath(segments: readonly string[]): FileResult<string> {
    return ok(normalized(segments.filter(Boolean).join("/")));
  }

  canonicalPath(path: string) {
    return attempt(path, () => this.info(path).path);
  }

  exists(path: string, signal?: AbortSignal) {
    return attempt(path, () => this.store.has(this.resolve(path)), signal);
  }

  readBinaryFile(path: string, signal?: AbortSignal): FileResult<Uint8Array> {
    return attempt(path, () => this.file(path).bytes.slice(), signal);
  }

  readTextFile(path: string, signal?: AbortSignal) {
    return attempt(path, () => this.text(path), signal);
  }

  readTextLines(path: string, { maxLines }: { readonly maxLines?: number } = {}) {
    return attempt(path, () => {
      const text = this.text(path);
      return text === "" ? [] : text.replace(/\n$/, "").split("\n", maxLines);
    });
  }

  writeFile(path: string, content: string | Uint8Array, signal?: AbortSignal) {
    const bytes = typeof content === "string" ? encoded(content) : new Uint8Array(content);
    return attempt(path, () => this.put(path, bytes), signal);
  }

  appendFile(path: string, text: string) {
    return attempt(path, () => {
      const start = this.store.has(this.resolve(path)) ? this.file(path).bytes : new Uint8Array();
      const end = encoded(text);
      const bytes = new Uint8Array(start.length + end.length);
      bytes.set(start);
      bytes.set(end, start.length);
      this.put(path, bytes);
    });
  }

  renameFile(from: string, to: string) {
    return attempt(from, () => {
      const { bytes, mtimeMs } = this.file(from);
      this.put(to, bytes, mtimeMs);
      if (this.resolve(from) !== this.resolve(to)) this.store.delete(this.resolve(from));
    });
  }

  fileInfo(path: string, signal?: AbortSignal) {
    return attempt(path, () => this.info(path), signal);
  }

  listDir(path: string) {
    return attempt(path, () => {
      const directory = this.info(path);
      if (directory.kind !== "directory") throw failure("not_directory", path);
      return this.descendants(directory.path)
        .filter((child) => parentOf(child) === directory.path)
        .sort()
        .map((child) => this.info(child));
    });
  }

  createDir(path: string, { recursive = false } = {}) {
    return attempt(path, () => {
      const absolute = this.resolve(path);
      if (!recursive && this.store.has(absolute)) throw failure("already_exists", path);
      if (!recursive && !this.store.has(parentOf(absolute))) throw failure("not_found", path);
      this.makeDirectories(absolute, path);
    });
  }

  remove(path: string, { force = false, recursive = false } = {}) {
    return attempt(path, () => {
      const absolute = this.resolve(path);
      if (!force && !this.store.has(absolute)) throw failure("not_found", path);
      const inside = this.descendants(absolute);
      if (!recursive && inside.length > 0) throw failure("not_empty", path);
      for (const removed of [absolute, ...inside]) this.store.delete(removed);
    });
  }

  createTempDir(prefix = "", signal?: AbortSignal) {
    const create = () => this.temporary(prefix, (path) => this.makeDirectories(path, path));
    return attempt(prefix, create, signal);
  }

  createTempFile({ prefix = "" } = {}) {
    return attempt(prefix, () => this.temporary(prefix, (path) => this.put(path, encoded(""))));
  }

  async cleanup(): Promise<void> {
    for (const path of this.temporaryPaths.splice(0)) {
      await this.remove(path, { force: true, recursive: true });
    }
  }

  private resolve(path: string): string {
    return normalized(path.startsWith("/") ? path : `/${this.cwd}/${path}`);
  }

  private entry(path: string): MemoryEntry {
    const entry = this.store.get(this.resolve(path));
    if (!entry) throw failure("not_found", path);
    return entry;
  }

  private file(path: string) {
    const entry = this.entry(path);
    if (entry.kind !== "file") throw failure("is_directory", path);
    return entry;
  }

  private text(path: string): string {
    return new TextDecoder("utf-8", { ignoreBOM: true }).decode(this.file(path).bytes);
  }

  private info(given: string): FileInfo {
    const { kind, mtimeMs } = this.entry(given);
    const path = this.resolve(given);
    return { kind, path, name: path.slice(path.lastIndexOf("/") + 1), mtimeMs };
  }

  private descendants(directory: string): string[] {
    const prefix = directory === ROOT ? ROOT : `${directory}/`;
    return [...this.store.keys()].filter((path) => path !== ROOT && path.startsWith(prefix));
  }

  private put(path: string, bytes: Uint8Array, mtimeMs = Date.now()): void {
    const absolute = this.resolve(path);
    if (this.store.get(absolute)?.kind === "directory") throw failure("is_directory", path);
    this.makeDirectories(parentOf(absolute), path);
    this.store.set(absolute, { kind: "file", bytes, mtimeMs });
  }

  private makeDirectories(absolute: string, given: string): void {
    const existing = this.store.get(absolute);
    if (existing?.kind === "file") throw failure("not_directory", given);
    if (existing) return;
    if (absolute !== ROOT) this.makeDirectories(parentOf(absolute), given);
    this.store.set(absolute, { kind: "directory", mtimeMs: Date.now() });
  }

  private temporary(prefix: string, create: (path: string) => void): string {
    const pathOf = (number: number) => this.resolve(`/tmp/${prefix}${number}`);
    let number = 1;
    while (this.store.has(pathOf(number))) number += 1;
    create(pathOf(number));
    this.temporaryPaths.push(pathOf(number));
    return pathOf(number);
  }
}

async function attempt<Value>(
  path: string,
  operation: () => Value,
  signal?: AbortSignal,
): FileResult<Value> {
  if (signal?.aborted) return err(failure("aborted", path));
  try {
    return ok(operation());
  } catch (thrown) {
    if (thrown instanceof FileError) return err(thrown);
    throw thrown;
  }
}

function failure(code: FileErrorCode, path: string): FileError {
  return new FileError(code, `${FAILURE_TEXTS[code]}: ${path}`, path);
}

function encoded(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

function parentOf(absolute: string): string {
  return absolute.slice(0, absolute.lastIndexOf("/")) || ROOT;
}

function normalized(path: string): string {
  const isAbsolute = path.startsWith("/");
  const names: string[] = [];
  for (const name of path.split("/")) {
    if (name === "" || name === ".") continue;
    if (name !== "..") names.push(name);
    else if (names.length > 0 && names.at(-1) !== "..") names.pop();
    else if (!isAbsolute) names.push(name);
  }
  return isAbsolute ? `/${names.join("/")}` : names.join("/") || ".";
}
