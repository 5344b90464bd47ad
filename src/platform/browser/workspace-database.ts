export type StoreName = "files" | "secrets";

/** Indexes the files whose texts are stored in pieces. */
export const LONG_TEXT_INDEX = "longText";

/**
 * The browser's database for all that Quillmere keeps on the device.
 *
 * Only the tab that holds the claim ever gets it open, so a second tab cannot write by mistake.
 */
export class WorkspaceDatabase {
  private readonly name: string;
  private claimed: Promise<boolean> | undefined;
  private opened: Promise<IDBDatabase> | undefined;

  constructor(name = "quillmere") {
    this.name = name;
  }

  claim(): Promise<boolean> {
    this.claimed ??= this.takeLock();
    return this.claimed;
  }

  async read<Result>(
    name: StoreName,
    task: (store: IDBObjectStore) => Promise<Result>,
  ): Promise<Result> {
    const database = await this.open();
    return task(database.transaction(name).objectStore(name));
  }

  /**
   * Runs the task in one transaction. It resolves only once the change is on disk, since the
   * author may switch the machine off on seeing it saved.
   */
  async change(name: StoreName, task: (store: IDBObjectStore) => Promise<unknown>): Promise<void> {
    const database = await this.open();
    const transaction = database.transaction(name, "readwrite", { durability: "strict" });
    const stored = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error ?? new Error("The change was undone."));
    });
    try {
      await task(transaction.objectStore(name));
    } catch (error) {
      stored.catch(() => {}); // the task's own error says more
      try {
        transaction.abort();
      } catch {
        await stored; // the browser aborted it first, and this rejects with its reason
      }
      throw error;
    }
    await stored;
  }

  private async takeLock(): Promise<boolean> {
    let held = false;
    try {
      held = await holdLock(this.name);
    } finally {
      if (!held) this.claimed = undefined; // the author may close the other tab and ask again
    }
    // Without this the browser may clear the author's works when the disk runs low. WebKitGTK lacks it.
    if (held) void navigator.storage?.persist();
    return held;
  }

  private async open(): Promise<IDBDatabase> {
    if (!(await this.claimed)) throw new Error("The workspace has not been claimed by this tab.");
    this.opened ??= openDatabase(this.name, () => {
      this.opened = undefined;
    });
    return this.opened;
  }
}

/** After a reload, the previous page releases its lock with a short delay. */
const LOCK_TIMEOUT_MS = 1000;

function holdLock(name: string): Promise<boolean> {
  const timeout = AbortSignal.timeout(LOCK_TIMEOUT_MS);
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(name, { signal: timeout }, () => {
        resolve(true);
        return new Promise(() => {}); // held until the tab is gone
      })
      .catch((error: unknown) => (timeout.aborted ? resolve(false) : reject(error)));
  });
}

async function openDatabase(name: string, onLost: () => void): Promise<IDBDatabase> {
  const request = indexedDB.open(name, 2);
  request.onupgradeneeded = ({ oldVersion }) => {
    const stores: readonly StoreName[] = oldVersion < 1 ? ["files", "secrets"] : [];
    for (const store of stores) request.result.createObjectStore(store);
    request.transaction?.objectStore("files").createIndex(LONG_TEXT_INDEX, "pieces");
  };
  try {
    const database = await resultOf(request);
    database.onclose = onLost;
    return database;
  } catch (error) {
    onLost();
    throw error;
  }
}

export function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
