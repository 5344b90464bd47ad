/*
 * Stores downloaded pack texts as one JSON file per hash in a single folder. Reading, writing and
 * pruning all build their paths with `pathOf`, which rejects a malformed hash before it can become
 * part of a path.
 */
import { parse } from "@/domain/core/schema";
import { syncHashSchema } from "@/domain/sync/item";
import type { SyncPackCache } from "@/domain/sync/ports";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";

const FOLDER = "config/device-sync-packs";

/** The packs of an unfinished download. Its reader verifies them, so a half-written one does no harm. */
export class FileSyncPackCache implements SyncPackCache {
  constructor(private readonly backend: FileTreeBackend) {}

  async read(hash: string): Promise<string | null> {
    const path = pathOf(hash);
    return (await this.backend.exists(path)) ? this.backend.read(path) : null;
  }

  async write(hash: string, text: string): Promise<void> {
    await this.backend.write(pathOf(hash), text);
  }

  async retain(hashes: ReadonlySet<string>): Promise<void> {
    // Compared as full paths, as the listing gives them. An empty set deletes every listed pack.
    const kept = new Set(Array.from(hashes, pathOf));
    for (const { path } of await this.backend.list(FOLDER)) {
      if (!kept.has(path)) await this.backend.delete(path);
    }
  }
}

function pathOf(hash: string): string {
  return `${FOLDER}/${parse(syncHashSchema, hash)}.json`;
}
