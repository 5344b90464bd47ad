import { throwIfAborted, waitForMobileAbort } from "@/agent/transport/http/abort";

export interface Credential {
  /** "api_key"; other kinds carry the fields of their auth method. */
  readonly type: string;
  readonly key?: string;
  readonly env?: Readonly<Record<string, string>>;
  readonly [field: string]: unknown;
}

export interface Abortable {
  readonly signal?: AbortSignal | undefined;
}

/** Returning nothing keeps what is stored. */
type Update = (stored?: Credential) => Promise<Credential | undefined> | Credential | undefined;

export type CredentialStore = Pick<InMemoryCredentialStore, "read" | "list" | "modify" | "delete">;

/** The writes of one provider run one at a time, in call order. Reads don't wait for them. */
export class InMemoryCredentialStore {
  private readonly credentials = new Map<string, Credential>();
  private readonly queueTails = new Map<string, Promise<unknown>>();

  async read(providerId: string, { signal }: Abortable = {}): Promise<Credential | undefined> {
    throwIfAborted(signal);
    return this.credentials.get(providerId);
  }

  async list({ signal }: Abortable = {}): Promise<{ providerId: string; type: string }[]> {
    throwIfAborted(signal);
    return [...this.credentials].map(([providerId, { type }]) => ({ providerId, type }));
  }

  modify(
    providerId: string,
    update: Update,
    { signal }: Abortable = {},
  ): Promise<Credential | undefined> {
    return this.enqueue(providerId, signal, async () => {
      const stored = this.credentials.get(providerId);
      const updated = await update(stored);
      throwIfAborted(signal);
      if (updated) this.credentials.set(providerId, updated);
      return updated ?? stored;
    });
  }

  delete(providerId: string, { signal }: Abortable = {}): Promise<void> {
    return this.enqueue(providerId, signal, async () => {
      this.credentials.delete(providerId);
    });
  }

  /** An abort releases the caller at once; a task that is already running goes on. */
  private enqueue<T>(
    providerId: string,
    signal: AbortSignal | undefined,
    task: () => Promise<T>,
  ): Promise<T> {
    const outcome = (this.queueTails.get(providerId) ?? Promise.resolve()).then(() => {
      throwIfAborted(signal);
      return task();
    });
    const dropIfLast = () => {
      if (this.queueTails.get(providerId) === tail) this.queueTails.delete(providerId);
    };
    const tail = outcome.then(dropIfLast, dropIfLast);
    this.queueTails.set(providerId, tail);
    return signal ? waitForMobileAbort(outcome, signal) : outcome;
  }
}
