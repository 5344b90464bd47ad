import { uuidv7 } from "@/agent/standalone/uuidv7";
import { sessionExists, sessionNotFound } from "./errors";
import { InMemorySessionStorage } from "./memory-storage";
import type { SessionCreateOptions, SessionForkOptions, SessionRef, SessionRepo } from "./repo";
import { Session } from "./session";
import type { SessionIdentity } from "./storage";

export class InMemorySessionRepo implements SessionRepo {
  private readonly sessions = new Map<string, InMemorySessionStorage>();

  async create(options: SessionCreateOptions = {}): Promise<Session> {
    return this.add(options, (metadata) => new InMemorySessionStorage(metadata));
  }

  async open({ id }: SessionRef): Promise<Session> {
    return new Session(this.storageOf(id));
  }

  /** In the order of their creation. */
  list(): Promise<SessionIdentity[]> {
    return Promise.all([...this.sessions.values()].map((storage) => storage.getMetadata()));
  }

  async delete({ id }: SessionRef): Promise<void> {
    this.sessions.delete(id);
  }

  async fork(source: SessionRef, options: SessionForkOptions = {}): Promise<Session> {
    const storage = this.storageOf(source.id);
    const destination = { ...options, parentSessionId: options.parentSessionId ?? source.id };
    return this.add(destination, (metadata) => storage.fork(metadata, options));
  }

  private add(
    { id = uuidv7(), parentSessionId }: SessionCreateOptions,
    makeStorage: (metadata: SessionIdentity) => InMemorySessionStorage,
  ): Session {
    if (this.sessions.has(id)) throw sessionExists(id);
    const parent = parentSessionId !== undefined && { parentSessionId };
    const storage = makeStorage({ id, createdAt: Date.now(), ...parent });
    this.sessions.set(id, storage);
    return new Session(storage);
  }

  private storageOf(id: string): InMemorySessionStorage {
    const storage = this.sessions.get(id);
    if (!storage) throw sessionNotFound(id);
    return storage;
  }
}
