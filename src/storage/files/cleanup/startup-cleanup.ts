import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import {
  cleanupWorkspaceStorage,
  type DeferredFolder,
  sweepTempDirectory,
} from "./workspace-leftovers";

export interface WorkspaceStartupCleanupOptions {
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
  /** Runs a step when the author is not kept waiting by it. */
  readonly scheduleIdle?: (step: () => void) => void;
  readonly batchSize?: number;
}

/**
 * Removes the temporary files of interrupted writes, and half-created or half-deleted works. It
 * runs once, before anything else is read. Folders deep inside works are swept later, in small
 * batches under each work's lock, so that the temporary file of a running save is never deleted.
 */
export class WorkspaceStartupCleanup {
  private readonly options: WorkspaceStartupCleanupOptions;
  private cleaning: Promise<readonly string[]> | null = null;
  private sweeping: Promise<void> = Promise.resolve();

  constructor(options: WorkspaceStartupCleanupOptions) {
    this.options = options;
  }

  /** Gives the warnings for the author, to the first caller only. */
  async run(): Promise<readonly string[]> {
    if (this.cleaning !== null) {
      await this.cleaning;
      return [];
    }
    this.cleaning = this.clean();
    try {
      return await this.cleaning;
    } catch (failure) {
      this.cleaning = null;
      throw failure;
    }
  }

  sweepSettled(): Promise<void> {
    return this.sweeping;
  }

  private async clean(): Promise<readonly string[]> {
    const { warnings, deferred } = await cleanupWorkspaceStorage(this.options.backend);
    this.sweeping = this.sweep(deferred);
    if (!this.options.scheduleIdle) await this.sweeping;
    return warnings;
  }

  private async sweep(deferred: readonly DeferredFolder[]): Promise<void> {
    const { queue, scheduleIdle } = this.options;
    const waiting = deferred.toReversed(); // a stack: the next folder is last
    for (let next = waiting.at(-1); next; next = waiting.at(-1)) {
      const { queueKey } = next;
      if (scheduleIdle) await new Promise<void>((resolve) => scheduleIdle(resolve));
      await queue.enqueue(queueKey, () => this.sweepBatch(queueKey, waiting));
    }
  }

  private async sweepBatch(queueKey: string, waiting: DeferredFolder[]): Promise<void> {
    const { backend, batchSize = 24 } = this.options;
    for (let swept = 0; swept < batchSize && waiting.at(-1)?.queueKey === queueKey; swept += 1) {
      const folder = waiting.pop();
      if (!folder) return;
      const subfolders = await sweepTempDirectory(backend, folder.path).catch(() => []);
      waiting.push(...subfolders.toReversed().map((path) => ({ queueKey, path })));
    }
  }
}
