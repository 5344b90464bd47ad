import type { ConversationBlobReference } from "./files";

/** By the hash of an unread session: the hashes of all its blobs, or null when one of them is damaged. */
export type UnreadNodes = ReadonlyMap<string, ReadonlySet<string> | null>;

export interface SweptConversations {
  /**
   * Deletes all unreferenced blobs. Where some of them can't be told from those of unread sessions, it
   * needs to know what each of these needs, and gives those that `unread` lacks.
   */
  sweepGarbage(path: string, unread: UnreadNodes): Promise<readonly ConversationBlobReference[]>;
  /** The hashes of all blobs that a session needs. It fails when one is missing or damaged. */
  nodesOfSession(path: string, session: ConversationBlobReference): Promise<ReadonlySet<string>>;
}

export interface GarbageSweepsOptions {
  /** Holds the lock of the work or library whose conversation this is. */
  withLock<T>(path: string, task: () => Promise<T>): Promise<T>;
  /** Resolves when the author is not kept waiting: once the app is idle, and then between two steps. */
  idle(kind: "first" | "next"): Promise<void>;
}

/**
 * Deletes what a crash, a rewritten prompt or a deleted session has left, and what might as well belong to
 * an unread session. To find out, every message is read once, in idle time and without a lock.
 */
export class GarbageSweeps {
  /** By path. One that has failed stays, or each reply would have all sessions read again. */
  private readonly sweeps = new Map<string, Promise<void>>();

  constructor(private readonly options: GarbageSweepsOptions) {}

  /** Never fails: garbage does no harm, and the next start of the app tries again. */
  sweep(path: string, files: SweptConversations): Promise<void> {
    const sweep =
      this.sweeps.get(path) ??
      this.run(path, files).then(
        () => void this.sweeps.delete(path),
        () => {},
      );
    this.sweeps.set(path, sweep);
    return sweep;
  }

  private async run(path: string, files: SweptConversations): Promise<void> {
    const { withLock, idle } = this.options;
    const nodes = new Map<string, ReadonlySet<string> | null>();
    await idle("first");
    for (;;) {
      const unknown = await withLock(path, () => files.sweepGarbage(path, nodes));
      if (unknown.length === 0) return;
      for (const session of unknown) {
        await idle("next");
        const needed = await files.nodesOfSession(path, session).catch(() => null);
        nodes.set(session.hash, needed);
        // It is damaged, or has only changed since it was listed.
        if (needed === null) break;
      }
    }
  }
}
