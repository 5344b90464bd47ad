/*
 * Keeps the manifest of a work behind a cache of parsed files, keyed by path. A load asks the
 * cache first, which calls back into the same schema check that a direct read uses. Content that
 * fails the schema or names the other book type is moved to a backup before the load throws. A
 * write goes to storage first and to the cache after it.
 */
import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { serializeJson } from "@/domain/core/text/json-text";
import type { BookType } from "@/domain/core/workspace-records";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { projectManifestPath } from "@/storage/files/layout/project-paths";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { InvalidWorkspaceJsonError, readValidatedJson } from "@/storage/files/validated-json";

export interface BookManifestsOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
}

/** The manifests of short stories and scripts, cached until the file's version changes. */
export class BookManifests {
  private readonly options: BookManifestsOptions;
  /** By path. */
  readonly files: ParsedFileCache<BookProjectManifest>;

  constructor(options: BookManifestsOptions) {
    this.options = options;
    this.files = new ParsedFileCache(options.backend, (path) => this.open(path));
  }

  async load(type: BookType, projectId: string): Promise<BookProjectManifest> {
    const path = projectManifestPath(type, projectId);
    try {
      const manifest = (await this.files.read(path)) ?? (await this.open(path)); // throws the backend's error for the missing file
      // A valid manifest of the wrong type falls through to the backup below, just as invalid JSON
      // does.
      if (manifest.bookType === type) return manifest;
    } catch (failure) {
      // Other failures leave the file in place, since a failed read says nothing about its
      // content.
      if (!(failure instanceof InvalidWorkspaceJsonError)) throw failure;
    }
    const backup = await this.options.corruptBackup.move(path);
    throw new Error(`Book manifest was invalid and moved to ${backup}.`);
  }

  /** The manifest must already be validated. */
  async write(manifest: BookProjectManifest): Promise<void> {
    const path = projectManifestPath(manifest.bookType, manifest.id);
    await this.options.writer.write(path, serializeJson(manifest));
    // Reached only after the write has succeeded, so a failed write never puts the new manifest
    // into the cache.
    await this.files.store(path, manifest);
  }

  private open(path: string): Promise<BookProjectManifest> {
    return readValidatedJson(this.options.backend, path, bookProjectManifestSchema);
  }
}
