import { parse } from "@/domain/core/schema";
import type { AtomicFileWriter } from "./atomic-file-writer";
import { assertFileTreeEntry, type FileTreeBackend } from "./file-tree-backend";
import { joinWorkspacePath } from "./file-tree-paths";
import {
  intentSchema,
  LONG_PROJECT_INTENT,
  LONG_PROJECT_STAGING,
  type LongProjectIntent,
  type StagedIntent,
  stagedIntentSchema,
} from "./long-project-intent";
import { ProjectOperationQueue } from "./project-operation-queue";
import { readValidatedJson } from "./validated-json";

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

  constructor(storage: LongProjectStorage) {
    this.storage = storage;
  }

  /** Gives the new versions of the written files, by their paths in the novel. */
  commitLongProjectFiles(
    projectRoot: string,
    writes: ReadonlyMap<string, string>,
    deletes: readonly string[] = [],
  ): Promise<ReadonlyMap<string, string>> {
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
    const changes = Array.from(writes, ([path, text], at) => ({
      path,
      text,
      staged: `${LONG_PROJECT_STAGING}/${at}`,
    }));
    const intent = parse(stagedIntentSchema, {
      schemaVersion: 2,
      writes: changes.map(({ path, staged, text }) => ({ path, staged, length: text.length })),
      deletes,
    });
    await this.stageWrites(changes);
    // From here on the change is decided, and whatever goes wrong, the next opening completes it.
    await this.writer.writeJson(this.at(LONG_PROJECT_INTENT), intent, stagedIntentSchema);

    const versions = new Map<string, string>();
    for (const { staged, path, text } of changes) {
      const version = await this.writer.commitStaged(this.at(staged), this.at(path), text);
      if (version !== null) versions.set(path, version);
    }
    await this.complete(intent);
    return versions;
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
      for (const write of intent.writes) await this.replay(write);
    }
    await this.complete(intent);
  }

  /** Every text of the novel by its path, but for what writing leaves behind. */
  async readLongProjectFiles(): Promise<ReadonlyMap<string, string>> {
    const texts = new Map<string, string>();
    const readFolder = async (folder: string) => {
      // Complete or not at all: what a migration does not see would be missing from the novel.
      for (const listed of await this.backend.listStrict(folder)) {
        const { name, path, kind } = assertFileTreeEntry(listed, folder);
        if (/\.(?:tmp|corrupt)-/.test(name) || path === this.at(LONG_PROJECT_STAGING)) continue;
        if (kind === "directory") await readFolder(path);
        else texts.set(path.slice(this.root.length + 1), await this.backend.read(path));
      }
    };
    await readFolder(this.root);
    return texts;
  }

  private async stageWrites(changes: readonly StagedChange[]): Promise<void> {
    try {
      for (const { staged, path, text } of changes) {
        await this.writer.stage(this.at(staged), this.at(path), text);
      }
    } catch (failure) {
      // What stays is written over by the next commit, or goes with the folder at its end.
      await this.backend.delete(this.at(LONG_PROJECT_STAGING)).catch(() => {});
      throw failure;
    }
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

// Made by `inTurn` alone, so that whoever holds one has the turn.
export type { LongProjectFiles };
