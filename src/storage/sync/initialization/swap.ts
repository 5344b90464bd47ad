import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";
import { syncPathSchema } from "@/domain/sync/item";
import type { Digests } from "@/platform/platform";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { readValidatedJson } from "@/storage/files/validated-json";
import { InitializationInspector } from "./inspection";
import { initializationStagingBackend } from "./staging-backend";
import {
  DISPLACED_TREE,
  INITIALIZATION_INTENT,
  INITIALIZATION_ROOT,
  isTargetPath,
  REPLACED_TARGETS,
  REQUIRED_TARGETS,
  STAGING_TREE,
  targets,
} from "./targets";

const targetSchema = v.strictObject({
  path: v.pipe(syncPathSchema, v.check(isTargetPath, "Expected a path that is replaced.")),
  hadOriginal: v.boolean(),
  hasReplacement: v.boolean(),
});

const intentSchema = v.strictObject({
  schemaVersion: v.literal(1),
  phase: v.picklist(["applying", "committed"]),
  targets: v.pipe(
    v.array(targetSchema),
    v.check((listed) => {
      const paths = listed.map(({ path }) => path);
      return areDistinct(paths) && REQUIRED_TARGETS.every((path) => paths.includes(path));
    }, "Expected every target once."),
  ),
});

type InitializationIntent = RecordOf<typeof intentSchema>;
type Target = RecordOf<typeof targetSchema>;

const ROLLED_BACK =
  "上次的初始化没有完成，下载的数据已丢失；初始化前的内容已全部恢复。需要时可在“双端同步”中重新初始化。";

export interface InitializationSwapOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly corruptBackup: CorruptFileBackup;
  readonly digests: Digests;
  /** Clears what else refers to the old data. It runs before the intent is deleted, and may be repeated. */
  afterSwap(): Promise<void>;
}

/**
 * Replaces all works, libraries and conversations. The new data is built beside the old and swapped
 * in under an intent, so a crash leaves all the old data or all the new. Callers let only one
 * replacement or recovery run at a time.
 */
export class InitializationSwap {
  readonly inspector: InitializationInspector;

  constructor(private readonly options: InitializationSwapOptions) {
    this.inspector = new InitializationInspector(options.backend, options.digests);
  }

  async replaceInitializationData(
    fingerprint: string,
    populate: (staging: FileTreeBackend) => Promise<void>,
  ): Promise<void> {
    const { backend } = this.options;
    await this.recoverInitializationData();
    await this.assertUnchanged(fingerprint);
    await backend.delete(INITIALIZATION_ROOT);
    try {
      const staging = initializationStagingBackend(backend);
      await populate(staging);
      await backend.flush([STAGING_TREE]);
      await this.assertUnchanged(fingerprint);
      await this.recordIntent(staging); // commit point
    } catch (failure) {
      // An intent whose write failed may have landed all the same.
      if (!(await backend.exists(INITIALIZATION_INTENT))) {
        await backend.delete(INITIALIZATION_ROOT).catch(() => {}); // or the next initialisation does
        throw failure;
      }
    }
    const [failure] = await this.recoverInitializationData();
    if (failure) throw new QuillmereError("storage", failure);
  }

  /**
   * Every step is skipped when it is done already. Gives a warning for the author when the new data is
   * lost, so that the old had to be put back.
   */
  async recoverInitializationData(): Promise<readonly string[]> {
    const { backend, writer, afterSwap } = this.options;
    const intent = await this.pendingIntent();
    if (intent === null) return [];
    if (intent.phase === "applying") {
      const isLost = await mapConcurrently(intent.targets, (target) => this.isLost(target));
      if (isLost.includes(true)) return this.rollBack(intent);
      for (const target of intent.targets) await this.swap(target);
      // Before any deletion: without the displaced tree, a replay would move the new data aside.
      await writer.writeJson(
        INITIALIZATION_INTENT,
        { ...intent, phase: "committed" },
        intentSchema,
      );
    }
    await afterSwap();
    await backend.delete(INITIALIZATION_ROOT);
    await backend.delete(INITIALIZATION_INTENT);
    return [];
  }

  /**
   * Makes a damaged or lost intent anew: a target whose replacement isn't staged any more is done.
   * Null when nothing is staged or displaced.
   */
  private async pendingIntent(): Promise<InitializationIntent | null> {
    const { backend, writer, corruptBackup } = this.options;
    if (await backend.exists(INITIALIZATION_INTENT)) {
      const read = readValidatedJson(backend, INITIALIZATION_INTENT, intentSchema);
      const stored = await read.catch(() => null); // the folders tell the same
      if (stored) return stored;
      await corruptBackup.move(INITIALIZATION_INTENT);
      if (!(await backend.exists(INITIALIZATION_ROOT))) return null;
    } else if (!(await backend.exists(DISPLACED_TREE))) {
      return null;
    }
    const listed = await mapConcurrently(await targets(backend), async (path) => {
      const hasReplacement = await backend.exists(joinWorkspacePath(STAGING_TREE, path));
      const isReplaced = REPLACED_TARGETS.includes(path) && !hasReplacement;
      const isDisplaced = await backend.exists(joinWorkspacePath(DISPLACED_TREE, path));
      const hadOriginal = !isReplaced && (isDisplaced || (await backend.exists(path)));
      return { path, hadOriginal, hasReplacement };
    });
    const intent = { schemaVersion: 1, phase: "applying", targets: listed };
    return writer.writeJson(INITIALIZATION_INTENT, intent, intentSchema);
  }

  private async assertUnchanged(fingerprint: string): Promise<void> {
    if ((await this.inspector.inspectInitializationData()).fingerprint === fingerprint) return;
    throw new QuillmereError("busy", "本机数据已变化，请重新下载预览后确认。");
  }

  private async recordIntent(staging: FileTreeBackend): Promise<void> {
    const { backend, writer } = this.options;
    const listed = await mapConcurrently(await targets(backend), async (path) => ({
      path,
      hadOriginal: await backend.exists(path),
      hasReplacement: await staging.exists(path),
    }));
    const intent = { schemaVersion: 1, phase: "applying", targets: listed };
    await writer.writeJson(INITIALIZATION_INTENT, intent, intentSchema);
  }

  private async swap({ path, hadOriginal, hasReplacement }: Target): Promise<void> {
    const { backend } = this.options;
    const old = joinWorkspacePath(DISPLACED_TREE, path);
    const next = joinWorkspacePath(STAGING_TREE, path);
    const isInPlace = hadOriginal && !(await backend.exists(old));
    if (isInPlace && (await backend.exists(path))) await backend.move(path, old);
    // Overwrites: a status read that finds no sync metadata in mid-swap writes a default one.
    if (hasReplacement && (await backend.exists(next))) await backend.move(next, path, true);
  }

  /** Whether the new data is neither staged nor in its place. */
  private async isLost({ path, hadOriginal, hasReplacement }: Target): Promise<boolean> {
    const { backend } = this.options;
    if (!hasReplacement || (await backend.exists(joinWorkspacePath(STAGING_TREE, path))))
      return false;
    const isDisplaced = await backend.exists(joinWorkspacePath(DISPLACED_TREE, path));
    return !(await backend.exists(path)) || (hadOriginal && !isDisplaced);
  }

  /** What is lost stays so after each step, so a crash here leads back to here. */
  private async rollBack({ targets }: InitializationIntent): Promise<readonly string[]> {
    const { backend, corruptBackup } = this.options;
    for (const { path, hadOriginal, hasReplacement } of targets) {
      const old = joinWorkspacePath(DISPLACED_TREE, path);
      const isDisplaced = await backend.exists(old);
      const isNew = isDisplaced || (!hadOriginal && hasReplacement);
      if (isNew && (await backend.exists(path))) {
        await backend.move(path, joinWorkspacePath(STAGING_TREE, path), true);
      }
      if (isDisplaced) await backend.move(old, path);
    }
    await backend.delete(INITIALIZATION_ROOT);
    await corruptBackup.move(INITIALIZATION_INTENT);
    return [ROLLED_BACK];
  }
}
