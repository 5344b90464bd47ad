import { parse, safeParse } from "@/domain/core/schema";
import { hasDamagedBytes } from "@/domain/core/text/damaged-text";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import type { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { jsonIn } from "@/storage/files/validated-json";
import { type FolderReplacement, folderReplacement } from "./folder-replacement";
import {
  intentSchema,
  LONG_PROJECT_INTENT,
  LONG_PROJECT_STAGING,
  type LongProjectIntent,
  type StagedIntent,
  stagedIntentSchema,
} from "./long-project-intent";

/**
 * Changes several files of a novel atomically: after a crash, the next opening finds the whole
 * change or none of it. All writers share one instance, whose lock also covers opening a novel: two
 * tasks that replay the same change would take each other's staged files.
 */
export class LongProjectTransactions {
  private readonly locks = new ProjectOperationQueue();
  private damagedIntents = 0;

  constructor(private readonly storage: TransactionStorage) {}

  /** How many changes were given up since the last call, because their record was damaged. */
  takeDamagedIntents(): number {
    const count = this.damagedIntents;
    this.damagedIntents = 0;
    return count;
  }

  /** Gives the new versions of the written files, by their paths in the novel. */
  commitLongProjectFiles(
    projectRoot: string,
    writes: ReadonlyMap<string, string>,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    return this.withLock(projectRoot, (files) => files.commitLongProjectFiles(writes, deletes));
  }

  /**
   * Holds the novel's lock for several steps, such as recovering, reading and migrating. The lock
   * is not reentrant, so the task must use the files that it is given.
   */
  withLock<T>(projectRoot: string, task: (files: LongProjectFiles) => Promise<T>): Promise<T> {
    return this.locks.enqueue(projectRoot, () =>
      task(
        new LongProjectFiles(this.storage, projectRoot, () => {
          this.damagedIntents += 1;
        }),
      ),
    );
  }
}

export interface LongProjectStorage {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
}

interface TransactionStorage extends LongProjectStorage {
  readonly corruptBackup: CorruptFileBackup;
}

interface StagedChange {
  readonly path: string;
  readonly text: string;
  readonly staged: string;
}

/** The files of a novel whose lock is held. Paths are relative to the novel's folder. */
class LongProjectFiles {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;

  constructor(
    private readonly storage: TransactionStorage,
    private readonly root: string,
    private readonly reportDamagedIntent: () => void,
  ) {
    this.backend = storage.backend;
    this.writer = storage.writer;
  }

  async commitLongProjectFiles(
    writes: ReadonlyMap<string, string>,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    await this.recoverLongProjectFiles();
    return this.commit({ moves: [], movedIn: new Map(), writes }, deletes);
  }

  /** Replaces the content of `folder` by `texts`. The old one moves to its subfolder `keptIn`. */
  async replaceLongProjectFolder(
    folder: string,
    keptIn: string,
    texts: ReadonlyMap<string, string>,
  ): Promise<void> {
    await this.recoverLongProjectFiles();
    await this.backend.delete(this.at(LONG_PROJECT_STAGING)); // or its old content would be moved too
    if (await this.backend.exists(this.at(`${keptIn}/${folder}`))) {
      throw new Error(`Long project folder has been replaced before: ${folder}`);
    }
    const old = await this.backend.listStrict(this.at(folder));
    const oldNames = old.map(({ name }) => name);
    await this.commit(folderReplacement(folder, keptIn, oldNames, texts));
  }

  /** Replays the committed change of an earlier process, if there is one. */
  async recoverLongProjectFiles(): Promise<void> {
    const path = this.at(LONG_PROJECT_INTENT);
    if (!(await this.backend.exists(path))) return;
    const stored = safeParse(intentSchema, jsonIn(await this.backend.read(path)));
    if (!stored.success) return this.setIntentAside();
    const intent = stored.output;
    if (intent.schemaVersion === 2 && !(await this.isComplete(intent)))
      return this.setIntentAside();
    if (intent.schemaVersion === 1) {
      for (const write of intent.writes)
        await this.writer.write(this.at(write.path), write.content);
    } else {
      await this.moveInOrder(intent.moves);
      for (const write of intent.writes) await this.replay(write);
    }
    await this.complete(intent);
  }

  /**
   * Whether all texts of a change are as they were staged. With one that is damaged, the novel stays as
   * it is, unless its folders are being replaced already.
   */
  private async isComplete({ moves = [], writes }: StagedIntent): Promise<boolean> {
    if ((await this.pendingMoves(moves)).length < moves.length) return true;
    const isWhole = await mapConcurrently(writes, async (write) => {
      const file = await this.fileOf(write);
      if (!(await this.backend.exists(file))) return false;
      const text = await this.backend.read(file);
      return text.length === write.length && (write.hasDamagedBytes || !hasDamagedBytes(text));
    });
    return !isWhole.includes(false);
  }

  /** For one that nobody can replay. The texts that it would have moved are kept. */
  private async setIntentAside(): Promise<void> {
    const { corruptBackup } = this.storage;
    const staging = this.at(LONG_PROJECT_STAGING);
    if (await this.backend.exists(staging)) await corruptBackup.move(staging);
    await corruptBackup.move(this.at(LONG_PROJECT_INTENT)); // last: without it the next start deletes them
    this.reportDamagedIntent();
  }

  /** Every text of the novel by its path, without temporary and staged files. */
  async readLongProjectFiles(): Promise<ReadonlyMap<string, string>> {
    const staging = this.at(LONG_PROJECT_STAGING);
    const texts = new Map<string, string>();
    const readFolder = async (folder: string) => {
      // Complete or not at all: what a migration does not see would be missing from the novel.
      const entries = (await this.backend.listStrict(folder))
        .map((entry) => assertFileTreeEntry(entry, folder))
        .filter(({ name, path }) => !/\.(?:tmp|corrupt)-/.test(name) && path !== staging);
      const files = entries.filter(({ kind }) => kind === "file");
      await mapConcurrently(files, async ({ path }) => {
        texts.set(path.slice(this.root.length + 1), await this.backend.read(path));
      });
      for (const { path, kind } of entries) if (kind === "directory") await readFolder(path);
    };
    await readFolder(this.root);
    return texts;
  }

  private async commit(
    { moves, movedIn, writes }: FolderReplacement,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    const changes = Array.from(writes, ([path, text], at) => stagedChange(path, text, `${at}`));
    const intent = parse(stagedIntentSchema, {
      schemaVersion: 2,
      ...(moves.length > 0 && { moves }),
      writes: changes.map(({ path, staged, text }) => ({
        path,
        staged,
        length: text.length,
        ...(hasDamagedBytes(text) && { hasDamagedBytes: true }),
      })),
      deletes,
    });
    await this.stage([
      ...Array.from(movedIn, ([path, text]) => stagedChange(path, text, path)),
      ...changes,
    ]);
    if ((await this.pendingMoves(moves)).length < moves.length) {
      throw new Error("Long project folder holds what cannot be moved.");
    }
    // The commit point: whatever fails from here on, the next opening completes the change.
    await this.writer.writeJson(this.at(LONG_PROJECT_INTENT), intent, stagedIntentSchema);

    await this.moveInOrder(moves);
    const versions = new Map<string, string>();
    for (const { staged, path, text } of changes) {
      const version = await this.writer.commitStaged(this.at(staged), this.at(path), text);
      if (version !== null) versions.set(path, version);
    }
    await this.complete(intent);
    return versions;
  }

  private async stage(changes: readonly StagedChange[]): Promise<void> {
    try {
      await mapConcurrently(changes, ({ staged, path, text }) =>
        this.writer.stage(this.at(staged), this.at(path), text),
      );
      if (changes.length > 0) await this.backend.flush([this.at(LONG_PROJECT_STAGING)]);
    } catch (failure) {
      // A leftover is overwritten by the next commit, or deleted with the folder at its end.
      await this.backend.delete(this.at(LONG_PROJECT_STAGING)).catch(() => {});
      throw failure;
    }
  }

  private async moveInOrder(moves: FolderReplacement["moves"] = []): Promise<void> {
    for (const { from, to } of await this.pendingMoves(moves)) {
      await this.backend.move(this.at(from), this.at(to));
    }
  }

  /** A source that is gone was moved before the crash, and so was everything before it. */
  private async pendingMoves(
    moves: FolderReplacement["moves"],
  ): Promise<FolderReplacement["moves"]> {
    const sourcesExist = await mapConcurrently(moves, ({ from }) =>
      this.backend.exists(this.at(from)),
    );
    return moves.slice(sourcesExist.lastIndexOf(false) + 1);
  }

  private async replay({ path, staged, length }: StagedIntent["writes"][number]): Promise<void> {
    const file = await this.fileOf({ path, staged });
    const text = await this.backend.read(file);
    if (text.length !== length) {
      throw new Error(`Long project transaction cannot be completed: ${path}`);
    }
    if (file !== this.at(path)) await this.writer.commitStaged(file, this.at(path), text);
  }

  /** A staged text that is gone has been moved to its place before the crash. */
  private async fileOf({
    path,
    staged,
  }: Pick<StagedIntent["writes"][number], "path" | "staged">): Promise<string> {
    return this.at((await this.backend.exists(this.at(staged))) ? staged : path);
  }

  private async complete({ deletes }: LongProjectIntent): Promise<void> {
    for (const path of deletes) await this.backend.delete(this.at(path));
    await this.backend.delete(this.at(LONG_PROJECT_STAGING));
    await this.backend.delete(this.at(LONG_PROJECT_INTENT)); // last: without it nothing is resumed
  }

  private at(path: string): string {
    return joinWorkspacePath(this.root, path);
  }
}

function stagedChange(path: string, text: string, name: string): StagedChange {
  return { path, text, staged: `${LONG_PROJECT_STAGING}/${name}` };
}

// Created only while the novel's lock is held.
export type { LongProjectFiles };
