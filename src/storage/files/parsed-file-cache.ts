import type { FileTreeBackend } from "./backend/file-tree-backend";

/** Caches the parsed content of files. An entry is valid while the file's version is unchanged. */
export class ParsedFileCache<T> {
  private readonly backend: FileTreeBackend;
  private readonly readFile: (path: string) => Promise<T>;
  private readonly known = new Map<string, { readonly version: string; readonly content: T }>();

  constructor(backend: FileTreeBackend, readFile: (path: string) => Promise<T>) {
    this.backend = backend;
    this.readFile = readFile;
  }

  /** Null when there is no file. */
  async read(path: string): Promise<T | null> {
    // The version is read before the text, so a change in between invalidates the entry.
    const version = await this.backend.fileVersion(path);
    const known = this.known.get(path);
    if (known?.version === version) return known.content;
    this.known.delete(path);
    if (version === null) return null;
    const content = await this.readFile(path);
    this.known.set(path, { version, content });
    return content;
  }

  /** Caches what was just written. The caller must hold the file's lock. */
  async store(path: string, content: T): Promise<void> {
    // Without a version the next reader reads the file; the write has succeeded all the same.
    const version = await this.backend.fileVersion(path).catch(() => null);
    if (version !== null) this.known.set(path, { version, content });
  }
}
