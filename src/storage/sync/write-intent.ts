import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { parse, type RecordOf, safeParse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { syncMapSchema, syncPathSchema } from "@/domain/sync/item";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import { pauseAfterMany } from "@/storage/files/slices";
import { jsonIn } from "@/storage/files/validated-json";
import { pendingWriteError, unreadableIntentError } from "./pending-write-errors";
import type { SyncWriteBlock } from "./write-block";

export const SYNC_WRITE_INTENT = "config/device-sync-intent.json";

const intentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    root: v.pipe(syncPathSchema, v.startsWith("catalog-projects/")),
    /** Whole texts, by their paths below the root. */
    writes: syncMapSchema(syncPathSchema, v.string()),
    deletes: v.array(syncPathSchema),
    /** Where the folder is moved to, instead of being written. */
    removal: v.nullable(v.pipe(syncPathSchema, v.startsWith("device-sync-recovery/"))),
  }),
  v.check(
    ({ writes, deletes }) => deletes.every((path) => !Object.hasOwn(writes, path)),
    "A file cannot be both written and deleted.",
  ),
);

export type SyncChange = Omit<RecordOf<typeof intentSchema>, "schemaVersion">;

export interface SyncWriteIntentOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly block: SyncWriteBlock;
  /** Runs when a folder has been moved away, before its intent is deleted. It may be repeated. */
  afterRemoval(root: string): Promise<void>;
}

/**
 * Changes one project's folder so that a crash cannot split the change: it is recorded whole, then
 * carried out by steps that can be repeated. Callers let only one call run at a time.
 */
export class SyncWriteIntent {
  constructor(private readonly options: SyncWriteIntentOptions) {}

  async commitMobileSync(change: SyncChange): Promise<void> {
    const { writer, block } = this.options;
    await this.recoverMobileSync();
    const intent = parse(intentSchema, { schemaVersion: 1, ...change });
    await pauseAfterMany(intent.writes);
    // A write that fails may have landed all the same: only a recovery can tell.
    block.set(intent.root);
    await writer.write(SYNC_WRITE_INTENT, serializeJson(intent)); // commit point
    await this.carryOut(intent);
  }

  /**
   * Finishes a recorded change, or fails with a `SyncPendingWriteError`. A damaged record can't
   * be replayed by anybody: it is set aside, and the next sync compares the project anew. Gives a
   * warning for the author then.
   */
  async recoverMobileSync(): Promise<readonly string[]> {
    const { backend, block } = this.options;
    if (!(await backend.exists(SYNC_WRITE_INTENT))) {
      block.set(null);
      return [];
    }
    const intent = await this.readIntent().catch((failure) => {
      block.setUnknown();
      throw unreadableIntentError(failure);
    });
    if (intent === null) {
      block.set(null);
      return ["上次同步的一次写入没有全部写完，写入记录已损坏并换名保留；下次同步会重新比对。"];
    }
    block.set(intent.root);
    await this.carryOut(intent);
    return [];
  }

  /** Null for a damaged one, which is then set aside. */
  private async readIntent(): Promise<RecordOf<typeof intentSchema> | null> {
    const { backend, corruptBackup } = this.options;
    const stored = safeParse(intentSchema, jsonIn(await backend.read(SYNC_WRITE_INTENT)));
    if (stored.success) return stored.output;
    await corruptBackup.move(SYNC_WRITE_INTENT);
    return null;
  }

  private async carryOut(change: SyncChange): Promise<void> {
    const { backend, block } = this.options;
    const { root, removal } = change;
    if (removal === null) await this.writeFiles(change);
    else await this.step(change, "移入恢复区", () => this.moveAway(root, removal));
    await this.step(change, "清理写入记录", () => backend.delete(SYNC_WRITE_INTENT));
    block.set(null);
  }

  private async writeFiles(change: SyncChange): Promise<void> {
    const { backend, writer } = this.options;
    const { root, writes, deletes } = change;
    await this.step(change, "准备作品目录", () => backend.ensureDirectory(root));
    const fileWrites = Object.entries(writes).map(
      ([path, text], at, all) =>
        () =>
          this.step(change, `第 ${at + 1}/${all.length} 个文件`, () =>
            writer.writeUnflushed(joinWorkspacePath(root, path), text),
          ),
    );
    // The last file is the manifest, which must not appear before the texts that it names.
    await mapWithPauses(fileWrites.slice(0, -1), (write) => write());
    await fileWrites.at(-1)?.();
    // A first download has tens of thousands of files: one flush for all takes far less time.
    const written = Object.keys(writes).map((path) => joinWorkspacePath(root, path));
    await this.step(change, "保存到存储", () => backend.flush(written));
    await this.step(change, "删除旧文件", () =>
      mapWithPauses(deletes, (path) => backend.delete(joinWorkspacePath(root, path))),
    );
  }

  private async moveAway(root: string, removal: string): Promise<void> {
    const { backend, afterRemoval } = this.options;
    if (await backend.exists(root)) await backend.move(root, removal);
    if (!(await backend.exists(removal))) {
      throw new QuillmereError("storage", "同步删除恢复区丢失，已停止写入。");
    }
    await afterRemoval(root);
  }

  private async step(change: SyncChange, name: string, run: () => Promise<unknown>): Promise<void> {
    try {
      await run();
    } catch (failure) {
      throw await pendingWriteError(this.options.backend, change, name, failure);
    }
  }
}
