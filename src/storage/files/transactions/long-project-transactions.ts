import { parse } from "@/domain/core/schema";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
} from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { readValidatedJson } from "@/storage/files/validated-json";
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
 * Changes several files of a novel together: after a crash at any point, the next opening finds the
 * whole change or nothing of it. The workspace has one of these, shared by all who change novels.
 *
 * A novel is with one task at a time here, its opening included: two that finish the same change
 * would take each other's staged files.
 */
export class LongProjectTransactions {
  private readonly storage: LongProjectStorage;
  private readonly turns = new ProjectOperationQueue();
  private commitsAsked = 0;

  constructor(storage: LongProjectStorage) {
    this.storage = storage;
  }

  /** While this stays the same, no novel's records have changed, and none has a change half done. */
  get commitCount(): number {
    return this.commitsAsked;
  }

  /** Gives the new versions of the written files, by their paths in the novel. */
  commitLongProjectFiles(
    projectRoot: string,
    writes: ReadonlyMap<string, string>,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    this.commitsAsked += 1;
    return this.inTurn(projectRoot, (files) => files.commitLongProjectFiles(writes, deletes));
  }

  /**
   * For steps that belong together, such as recovering, reading and migrating a novel. The task works
   * through the files it is given: asking for another turn of the same novel, it would wait for itself.
   */
  inTurn<T>(projectRoot: string, task: (files: LongProjectFiles) => Promise<T>): Promise<T> {
    return this.turns.enqueue(projectRoot, () =>
      task(new LongProjectFiles(this.storage, projectRoot)),
    );
  }
}

export interface LongProjectStorage {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
}

interface StagedChange {
  readonly path: string;
  readonly text: string;
  readonly staged: string;
}

/** The files of a novel whose turn the holder has. Paths are seen from the novel's folder. */
class LongProjectFiles {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;
  private readonly root: string;

  constructor({ backend, writer }: LongProjectStorage, root: string) {
    this.backend = backend;
    this.writer = writer;
    this.root = root;
  }

  async commitLongProjectFiles(
    writes: ReadonlyMap<string, string>,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    await this.recoverLongProjectFiles();
    return this.commit({ moves: [], coming: new Map(), writes }, deletes);
  }

  /** Puts texts in the place of all that `folder` held, which goes to `keptIn`, a folder within it. */
  async replaceLongProjectFolder(
    folder: string,
    keptIn: string,
    texts: ReadonlyMap<string, string>,
  ): Promise<void> {
    await this.recoverLongProjectFiles();
    await this.backend.delete(this.at(LONG_PROJECT_STAGING)); // or what it holds would come along
    if (await this.backend.exists(this.at(`${keptIn}/${folder}`))) {
      throw new Error(`Long project folder has been replaced before: ${folder}`);
    }
    const old = await this.backend.listStrict(this.at(folder));
    const oldNames = old.map(({ name }) => name);
    await this.commit(folderReplacement(folder, keptIn, oldNames, texts));
  }

  /** Finishes the change that an earlier run had decided, if there is one. */
  async recoverLongProjectFiles(): Promise<void> {
    const path = this.at(LONG_PROJECT_INTENT);
    if (!(await this.backend.exists(path))) return;
    const intent = await readValidatedJson(this.backend, path, intentSchema);
    if (intent.schemaVersion === 1) {
      for (const write of intent.writes)
        await this.writer.write(this.at(write.path), write.content);
    } else {
      await this.moveInOrder(intent.moves);
      for (const write of intent.writes) await this.replay(write);
    }
    await this.complete(intent);
  }

  /** Every text of the novel by its path, but for what writing leaves behind. */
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
    { moves, coming, writes }: FolderReplacement,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
    const changes = Array.from(writes, ([path, text], at) => stagedChange(path, text, `${at}`));
    const intent = parse(stagedIntentSchema, {
      schemaVersion: 2,
      ...(moves.length > 0 && { moves }),
      writes: changes.map(({ path, staged, text }) => ({ path, staged, length: text.length })),
      deletes,
    });
    await this.stage([
      ...Array.from(coming, ([path, text]) => stagedChange(path, text, path)),
      ...changes,
    ]);
    if ((await this.leftOf(moves)).length < moves.length) {
      throw new Error("Long project folder holds what cannot be moved.");
    }
    // From here on the change is decided, and whatever goes wrong, the next opening completes it.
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
    } catch (failure) {
      // What stays is written over by the next commit, or goes with the folder at its end.
      await this.backend.delete(this.at(LONG_PROJECT_STAGING)).catch(() => {});
      throw failure;
    }
  }

  private async moveInOrder(moves: FolderReplacement["moves"] = []): Promise<void> {
    for (const { from, to } of await this.leftOf(moves)) {
      await this.backend.move(this.at(from), this.at(to));
    }
  }

  /** What has left its place was moved before the crash, and so was everything before it. */
  private async leftOf(moves: FolderReplacement["moves"]): Promise<FolderReplacement["moves"]> {
    const waits = await mapConcurrently(moves, ({ from }) => this.backend.exists(this.at(from)));
    return moves.slice(waits.lastIndexOf(false) + 1);
  }

  /** A staged text that is gone has been moved to its place before the crash. */
  private async replay({ path, staged, length }: StagedIntent["writes"][number]): Promise<void> {
    const isStaged = await this.backend.exists(this.at(staged));
    const text = await this.backend.read(this.at(isStaged ? staged : path));
    if (text.length !== length) {
      throw new Error(`Long project transaction cannot be completed: ${path}`);
    }
    if (isStaged) await this.writer.commitStaged(this.at(staged), this.at(path), text);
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

// Made by `inTurn` alone, so that whoever holds one has the turn.
export type { LongProjectFiles };
