import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";

/** An in-memory backend for a dry run. */
export class DryRunBackend implements FileTreeBackend {
  readonly texts = new Map<string, string>();

  async ensureDirectory(): Promise<void> {}

  async list(): Promise<never> {
    throw new Error("Migration planning does not scan directories.");
  }

  listStrict(): Promise<never> {
    return this.list();
  }

  async exists(path: string): Promise<boolean> {
    return this.texts.has(path);
  }

  async read(file: string): Promise<string> {
    const text = this.texts.get(file);
    if (text === undefined) throw new Error("Missing migration planning payload.");
    return text;
  }

  async write(file: string, text: string): Promise<void> {
    this.texts.set(file, text);
  }

  async flush(): Promise<void> {}

  async move(from: string, to: string, overwrite = false): Promise<void> {
    const text = await this.read(from);
    if (!overwrite && this.texts.has(to)) {
      throw new Error("Migration planning destination exists.");
    }
    this.texts.set(to, text);
    this.texts.delete(from);
  }

  async delete(path: string): Promise<void> {
    this.texts.delete(path);
  }

  async fileVersion(): Promise<null> {
    return null;
  }
}
