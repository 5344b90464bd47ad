import { parse } from "@/domain/core/schema";
import { isModelKey } from "@/domain/sync/item";
import { type SyncMetadata, syncMetadataSchema } from "@/domain/sync/metadata";
import {
  collectSealedRefs,
  openSyncMetadata,
  sealSyncMetadata,
} from "@/domain/sync/models/secrets";
import type { SyncMetadataStore } from "@/domain/sync/ports";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { nullIfDamaged } from "@/storage/files/validated-json";
import type { SyncSecretVault } from "./secret-vault";
import { SplitJsonFile, type SplitJsonFileOptions } from "./split-json-file";

export const SYNC_METADATA_FILE = "config/device-sync.json";
const PARTS_FOLDER = "config/device-sync-parts";

/** Past the cache, and with API keys sealed. Null when there is no file. */
export async function readStoredMetadata(
  files: SplitJsonFileOptions,
): Promise<SyncMetadata | null> {
  if (!(await files.backend.exists(SYNC_METADATA_FILE))) return null;
  const file = new SplitJsonFile(SYNC_METADATA_FILE, PARTS_FOLDER, files);
  return parse(syncMetadataSchema, await file.read());
}

/**
 * This device's sync settings, baselines and history, with API keys sealed. Only the author can have a
 * damaged file set aside: a new one loses the history, and the device's identity with it.
 */
export class MobileSyncMetadataStore implements SyncMetadataStore {
  private readonly file: SplitJsonFile;
  private readonly cache: ParsedFileCache<SyncMetadata>;
  /** A status may read during a write, which deletes the parts of the record before it. */
  private readonly lock = new ProjectOperationQueue();

  constructor(
    files: SplitJsonFileOptions,
    private readonly vault: SyncSecretVault,
  ) {
    this.file = new SplitJsonFile(SYNC_METADATA_FILE, PARTS_FOLDER, files);
    this.cache = new ParsedFileCache(files.backend, async () => {
      const stored = parse(syncMetadataSchema, await this.file.read());
      return parse(syncMetadataSchema, await openSyncMetadata(stored, vault));
    });
  }

  read(): Promise<SyncMetadata | null> {
    return this.lock.enqueue(SYNC_METADATA_FILE, () => this.cache.read(SYNC_METADATA_FILE));
  }

  write(metadata: SyncMetadata): Promise<void> {
    return this.lock.enqueue(SYNC_METADATA_FILE, async () => {
      const valid = parse(syncMetadataSchema, metadata);
      const sealed = await sealSyncMetadata(valid, this.vault);
      await this.file.write(sealed);
      await this.cache.store(SYNC_METADATA_FILE, valid);
      // Only now: the old file may have needed the other secrets. The next write tries again.
      await this.vault.retain(collectSealedRefs(sealed)).catch(() => {});
    });
  }

  /** For an initialisation, which writes the file itself. */
  async seal(metadata: SyncMetadata): Promise<SyncMetadata> {
    return sealSyncMetadata(parse(syncMetadataSchema, metadata), this.vault);
  }
}

/**
 * For a device that has lost its models: sync would take them for deleted by the author, and publish
 * that. Without their baselines, the next sync brings them and their keys back from the storage.
 */
export async function forgetSyncedModels(files: SplitJsonFileOptions): Promise<void> {
  if (!(await files.backend.exists(SYNC_METADATA_FILE))) return;
  const file = new SplitJsonFile(SYNC_METADATA_FILE, PARTS_FOLDER, files);
  const read = async () => parse(syncMetadataSchema, await file.read());
  const stored = await read().catch(nullIfDamaged); // a damaged record already stops all sync
  if (stored === null) return;
  const others = Object.entries(stored.baselines).filter(([key]) => !isModelKey(key));
  await file.write({ ...stored, baselines: Object.fromEntries(others) });
}
