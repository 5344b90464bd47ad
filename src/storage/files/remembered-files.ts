import type { FileTreeBackend } from "./backend/file-tree-backend";

/** Keeps what was made of a file until the file changes, so that none is read or parsed twice. */
export class RememberedFiles<T> {
  private readonly backend: FileTreeBackend;
  private readonly readFile: (path: string) => Promise<T>;
  private readonly known = new Map<string, { readonly version: string; readonly content: T }>();

  constructor(backend: FileTreeBackend, readFile: (path: string) => Promise<T>) {
    this.backend = backend;
    this.readFile = readFile;
  }

  /** Null when there is no file. */
  async read(path: string): Promise<T | null> {
    // Asked before the text is read: a change in between is then noticed by the next reader.
    const version = await this.backend.fileVersion(path);
    const known = this.known.get(path);
    if (known?.version === version) return known.content;
    this.known.delete(path);
    if (version === null) return null;
    const content = await this.readFile(path);
    this.known.set(path, { version, content });
    return content;
  }

  /** Spares the next reader the file. Only for its one writer, before that writes again. */
  async remember(path: string, content: T): Promise<void> {
    // Without an answer the next reader opens the file: what was written stays written.
    const version = await this.backend.fileVersion(path).catch(() => null);
    if (version !== null) this.known.set(path, { version, content });
  }
}
