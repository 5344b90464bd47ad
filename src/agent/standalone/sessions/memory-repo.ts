/*
 * Keeps sessions in a map from id to storage. Creating and forking go through one insertion step
 * that refuses a taken id. Opening wraps the stored object in a new `Session`, so sessions opened
 * under one id share their state. One id generator serves the repo and the sessions it hands out.
 */
import type { Random } from "@/platform/platform";
import { sessionExists, sessionNotFound } from "./errors";
import { InMemorySessionStorage } from "./memory-storage";
import type { SessionCreateOptions, SessionForkOptions, SessionRef, SessionRepo } from "./repo";
import { type IdGenerator, Session, timeOrderedIds } from "./session";
import type { SessionIdentity } from "./storage";

export class InMemorySessionRepo implements SessionRepo {
  private readonly sessions = new Map<string, InMemorySessionStorage>();
  private readonly idGenerator: IdGenerator;

  constructor(random: Random) {
    this.idGenerator = timeOrderedIds(random);
  }

  async create(options: SessionCreateOptions = {}): Promise<Session> {
    return this.add(options, (metadata) => new InMemorySessionStorage(metadata));
  }

  async open({ id }: SessionRef): Promise<Session> {
    return new Session(this.storageOf(id), { idGenerator: this.idGenerator });
  }

  /** In the order of their creation. */
  list(): Promise<SessionIdentity[]> {
    return Promise.all([...this.sessions.values()].map((storage) => storage.getMetadata()));
  }

  /**
   * Only the map entry goes: a `Session` opened earlier still holds its storage.
   */
  async delete({ id }: SessionRef): Promise<void> {
    this.sessions.delete(id);
  }

  async fork(source: SessionRef, options: SessionForkOptions = {}): Promise<Session> {
    const storage = this.storageOf(source.id);
    const destination = { ...options, parentSessionId: options.parentSessionId ?? source.id };
    return this.add(destination, (metadata) => storage.fork(metadata, options));
  }

  /**
   * With no await between the check and `set`, two calls cannot both claim one id. If
   * `makeStorage` throws, nothing is registered.
   */
  private add(
    { id = this.idGenerator.next(), parentSessionId }: SessionCreateOptions,
    makeStorage: (metadata: SessionIdentity) => InMemorySessionStorage,
  ): Session {
    if (this.sessions.has(id)) throw sessionExists(id);
    // `false` spreads to nothing, so a session without a parent has no such key.
    const parent = parentSessionId !== undefined && { parentSessionId };
    const storage = makeStorage({ id, createdAt: Date.now(), ...parent });
    this.sessions.set(id, storage);
    return new Session(storage, { idGenerator: this.idGenerator });
  }

  private storageOf(id: string): InMemorySessionStorage {
    const storage = this.sessions.get(id);
    if (!storage) throw sessionNotFound(id);
    return storage;
  }
}
