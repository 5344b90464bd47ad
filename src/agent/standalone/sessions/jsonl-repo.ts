/*
 * Creates, opens, lists, deletes and forks sessions that are kept as files below one root. Create
 * and fork both go through `add`, which reserves the id, has prepareCreate work out path and
 * header, and leaves the writing to a callback. Open and fork share loadJsonlSessionStorage, which
 * checks that the file holds the session asked for. Locking and the file contents are left to
 * JsonlSessionStorage; the repo itself only guards against two creations of the same id.
 */
import type { FileSystem } from "@/agent/standalone/environment/file-system";
import { once } from "@/domain/core/once";
import type { Random } from "@/platform/platform";
import type { SessionHeader, SessionMetadata } from "./codec";
import { assertJsonSerializable } from "./durable-payload";
import { fileResult, SessionError, sessionExists, sessionNotFound } from "./errors";
import {
  listJsonlSessionMetadata,
  resolveCwd,
  resolveRoot,
  type SessionListOptions,
  type SessionsLocation,
  sessionDirectory,
  sessionFileName,
  sessionIdExists,
  validateSessionId,
} from "./jsonl-directory";
import { JsonlSessionStorage } from "./jsonl-storage";
import type { SessionCreateOptions, SessionRef, SessionRepo } from "./repo";
import { type IdGenerator, Session, timeOrderedIds } from "./session";
import type { ForkSelection } from "./state";

export interface JsonlSessionRef extends SessionRef {
  readonly path: string;
}

export interface JsonlCreateOptions extends SessionCreateOptions {
  readonly cwd: string;
}

export function createMobileJsonlSessionRepo(fs: FileSystem, sessionsRoot: string, random: Random) {
  return new JsonlSessionRepo({ fs, sessionsRoot }, random);
}

/** One file a session. Ids are unique within a working directory. */
export class JsonlSessionRepo
  implements SessionRepo<SessionMetadata, JsonlSessionRef, JsonlCreateOptions>
{
  /**
   * Resolved when a create or fork first needs it, so constructing the repo touches no file
   * system.
   */
  private readonly root = once(() => resolveRoot(this.location));
  /** Creates and forks under way, whose files can't be seen yet. */
  private readonly activeCreateDestinations = new Set<string>();
  /**
   * Names new sessions that were given no id, and is handed to each session the repo returns.
   */
  private readonly idGenerator: IdGenerator;

  constructor(
    private readonly location: SessionsLocation,
    random: Random,
  ) {
    this.idGenerator = timeOrderedIds(random);
  }

  create(options: JsonlCreateOptions): Promise<Session<SessionMetadata>> {
    const { fs } = this.location;
    return this.add(options, (path, header) => JsonlSessionStorage.create(fs, path, header));
  }

  async open(ref: JsonlSessionRef): Promise<Session<SessionMetadata>> {
    const storage = await loadJsonlSessionStorage(this.location, ref);
    return new Session(storage, { idGenerator: this.idGenerator });
  }

  list(options?: SessionListOptions): Promise<SessionMetadata[]> {
    return listJsonlSessionMetadata(this.location, options);
  }

  delete({ path }: JsonlSessionRef): Promise<void> {
    return JsonlSessionStorage.delete(this.location.fs, path);
  }

  async fork(source: JsonlSessionRef, options: JsonlCreateOptions & ForkSelection) {
    const storage = await loadJsonlSessionStorage(this.location, source);
    // A parent named by the caller wins; otherwise the source becomes the parent.
    const destination = { ...options, parentSessionId: options.parentSessionId ?? source.id };
    // `options` also carries the selection of what to copy. The source's lock is released before
    // the new file is written, so the two locks aren't held together.
    return this.add(destination, (path, header) => storage.fork(path, header, options));
  }

  private async add(
    options: JsonlCreateOptions,
    write: (path: string, header: SessionHeader) => Promise<JsonlSessionStorage>,
  ): Promise<Session<SessionMetadata>> {
    const id = options.id ?? this.idGenerator.next();
    validateSessionId(id);
    const cwd = await resolveCwd(this.location.fs, options.cwd);
    // A valid id can't contain the NUL character, so the last one always marks where the id begins
    // and two different pairs can't give the same key.
    const destination = `${cwd}\0${id}`;
    // There is no await between this check and the add below, so of two calls for the same
    // destination only one gets through.
    if (this.activeCreateDestinations.has(destination)) throw sessionExists(id);
    this.activeCreateDestinations.add(destination);
    // The reservation lasts until the file is published, from when sessionIdExists can find it. It
    // is dropped after a failure too, so the same id can be tried again.
    try {
      const { path, header } = await this.prepareCreate(id, { ...options, cwd });
      return new Session(await write(path, header), { idGenerator: this.idGenerator });
    } finally {
      this.activeCreateDestinations.delete(destination);
    }
  }

  private async prepareCreate(id: string, { cwd, parentSessionId, metadata }: JsonlCreateOptions) {
    const { fs } = this.location;
    const directory = await sessionDirectory(fs, await this.root(), cwd);
    // Sees published files only; sessions still being written are covered by the reservation in
    // `add`.
    if (await sessionIdExists(fs, directory, id)) throw sessionExists(id);
    const createdAt = Date.now();
    const joined = await fs.joinPath([directory, sessionFileName(createdAt, id)]);
    const path = fileResult(joined, `Failed to resolve path for session ${id}`);
    // Checked before the directory is created, so a refused request leaves nothing on disk.
    if (metadata !== undefined) assertJsonSerializable(metadata);
    // Options that weren't given leave no key at all, rather than one holding undefined.
    const header: SessionHeader = {
      kind: "header",
      version: 4,
      id,
      createdAt,
      cwd,
      ...(parentSessionId !== undefined && { parentSessionId }),
      ...(metadata && { metadata }),
    };
    const created = await fs.createDir(directory, { recursive: true });
    fileResult(created, "Failed to create sessions directory");
    return { path, header };
  }
}

export async function loadJsonlSessionStorage(
  { fs }: SessionsLocation,
  { id, path }: JsonlSessionRef,
): Promise<JsonlSessionStorage> {
  // Tells a missing session from an unreadable one: the first is reported by its id as
  // "not_found", the second by its path.
  const exists = fileResult(await fs.exists(path), `Failed to check session ${path}`);
  if (!exists) throw sessionNotFound(id);
  const storage = await JsonlSessionStorage.load(fs, path);
  // The path decides which file is loaded, so a reference with the wrong id would otherwise open
  // another session unnoticed.
  if ((await storage.getMetadata()).id !== id) {
    throw new SessionError("invalid_entry", `Session id does not match header: ${id}`);
  }
  return storage;
}
