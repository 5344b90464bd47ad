import type { FileSystem } from "@/agent/standalone/environment/file-system";
import { KeyedLock } from "@/agent/standalone/keyed-lock";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { SessionHeader, SessionMetadata } from "./codec";
import type { SessionMutation } from "./entries";
import { fileResult, sessionNotFound } from "./errors";
import {
  appendMutation,
  createSessionFile,
  type LoadedSession,
  readSessionFile,
  truncateToState,
} from "./jsonl-file";
import type { ForkSelection } from "./state";
import { type Change, copy, SessionStorage } from "./storage";

/**
 * A file has one lock and one storage, shared by all who open it through the same file system. Two
 * storages would repeat a `seq`, and a load would take a line that is being written for a torn one.
 * Both are keyed by absolute path; a storage is collected with its last session.
 */
const openFilesOf = memoizeWeakly((_fs: FileSystem) => ({
  locks: new KeyedLock(),
  storages: new Map<string, WeakRef<JsonlSessionStorage>>(),
}));

/** Keeps a session in a JSON Lines file. A change is visible only once its line is appended. */
export class JsonlSessionStorage extends SessionStorage<SessionMetadata> {
  private file: "intact" | "append-failed" | "deleted" = "intact";

  private constructor(
    private readonly fs: FileSystem,
    private readonly absolutePath: string,
    { metadata, state }: LoadedSession,
  ) {
    super(metadata, state);
  }

  static create(
    fs: FileSystem,
    path: string,
    header: SessionHeader,
    mutations: readonly SessionMutation[] = [],
  ) {
    const context = `Failed to initialize session ${path}`;
    return JsonlSessionStorage.share(fs, path, context, () =>
      createSessionFile(fs, path, copy(header), mutations),
    );
  }

  /** Always reads the file, after the changes that are under way. */
  static load(fs: FileSystem, path: string) {
    return JsonlSessionStorage.share(fs, path, `Failed to read session ${path}`, async (open) => {
      await open?.undoFailedAppend();
      return readSessionFile(fs, path);
    });
  }

  /** A session that is still open refuses further changes: they would start a headerless file. */
  static delete(fs: FileSystem, path: string): Promise<void> {
    const context = `Failed to delete session ${path}`;
    return withFile(fs, path, context, async (absolutePath, open) => {
      fileResult(await fs.remove(path, { force: true }), context);
      openFilesOf(fs).storages.delete(absolutePath);
      if (open) open.file = "deleted";
    });
  }

  private static share(
    fs: FileSystem,
    path: string,
    context: string,
    read: (open: JsonlSessionStorage | undefined) => Promise<LoadedSession>,
  ): Promise<JsonlSessionStorage> {
    return withFile(fs, path, context, async (absolutePath, open) => {
      const loaded = await read(open);
      const storage = open ?? new JsonlSessionStorage(fs, absolutePath, loaded);
      storage.metadata = loaded.metadata;
      storage.state = loaded.state;
      openFilesOf(fs).storages.set(absolutePath, new WeakRef(storage));
      return storage;
    });
  }

  async fork(path: string, header: SessionHeader, selection?: ForkSelection) {
    const mutations = await this.withLock(() => this.state.createForkMutations(selection));
    return JsonlSessionStorage.create(this.fs, path, header, mutations);
  }

  /** Waits for all changes that were asked for so far. */
  drain(): Promise<void> {
    return this.withLock(() => {});
  }

  protected commit<Mutation extends SessionMutation>(change: Change<Mutation>) {
    return this.withLock(async () => {
      if (this.file === "deleted") throw sessionNotFound(this.metadata.id);
      const mutation = change(this.state, this.state.nextSequence);
      await this.undoFailedAppend();
      try {
        await appendMutation(this.fs, this.absolutePath, mutation);
      } catch (failure) {
        this.file = "append-failed";
        throw failure;
      }
      this.state.applyMutation(mutation);
      return mutation;
    });
  }

  /** Otherwise the next line would be glued to a torn one, or repeat its `seq`. */
  private async undoFailedAppend(): Promise<void> {
    if (this.file !== "append-failed") return;
    await truncateToState(this.fs, this.absolutePath, this.state);
    this.file = "intact";
  }

  private withLock<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    return openFilesOf(this.fs).locks.withLock(this.absolutePath, task);
  }
}

async function withFile<Value>(
  fs: FileSystem,
  path: string,
  context: string,
  task: (absolutePath: string, open: JsonlSessionStorage | undefined) => Promise<Value>,
): Promise<Value> {
  const { locks, storages } = openFilesOf(fs);
  const key = fileResult(await fs.absolutePath(path), context);
  return locks.withLock(key, () => task(key, storages.get(key)?.deref()));
}
