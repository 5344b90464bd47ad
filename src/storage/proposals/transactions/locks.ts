import { QuillmereError } from "@/domain/core/app-error";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { AgentProposalTransactionBusyError } from "@/storage/proposals/errors";

/** The locks of interrupted appends and syncs, which agents must respect too. */
export interface AppendLocks {
  assertMutable(projectId: string): void;
  isLocked(projectId: string): boolean;
}

/**
 * The works that may not change because an agent's transaction on them is unfinished. The locks live
 * in memory; a start rebuilds them from the intent files and their corrupt backups.
 */
export class AgentTransactionLocks {
  readonly proposals = new Set<string>();
  readonly generations = new Set<string>();
  /** The works that are locked only for as long as a commit is writing. */
  readonly committing = new Set<string>();

  constructor(
    readonly appends: AppendLocks,
    private readonly queue: ProjectOperationQueue,
  ) {}

  /**
   * Runs a task in the work's queue. Fails, with the reason for the author, while any transaction keeps
   * the work locked; one that is just being written is only waited for.
   */
  runExclusive<T>(projectId: string, task: () => T | Promise<T>): Promise<T> {
    return this.queue.enqueue(projectId, () => {
      this.assertMutable(projectId);
      return task();
    });
  }

  /** Fails, with the reason for the author, while any transaction keeps the work locked. */
  assertMutable(projectId: string): void {
    const reason = this.lockReason(projectId);
    if (reason !== undefined) throw new AgentProposalTransactionBusyError(reason);
  }

  /** Like `assertMutable`, but a commit under way doesn't count: a save only waits for it. */
  assertEditable(projectId: string): void {
    if (!this.committing.has(projectId)) this.assertMutable(projectId);
  }

  /** Like `assertMutable`, but an unfinished sync doesn't count: it never writes chats. */
  assertChatMutable(projectId: string): void {
    const reason = this.lockReason(projectId, "chat");
    if (reason !== undefined) throw new AgentProposalTransactionBusyError(reason);
  }

  isMutable(projectId: string): boolean {
    return this.lockReason(projectId) === undefined;
  }

  /** Whether an agent's transaction locks the work; appends and syncs don't count. */
  isLocked(projectId: string): boolean {
    return this.proposals.has(projectId) || this.generations.has(projectId);
  }

  lockedProjectIds(): readonly string[] {
    return [...new Set([...this.proposals, ...this.generations])];
  }

  /** The lock lasts until a recovery succeeds. */
  lockProject(projectId: string): void {
    this.proposals.add(projectId);
    this.generations.add(projectId);
  }

  private lockReason(projectId: string, part?: "chat"): string | undefined {
    if (this.proposals.has(projectId)) return "作品的智能体事务尚未恢复，编辑已锁定。";
    try {
      this.appends.assertMutable(projectId);
    } catch (failure) {
      const isUnfinishedSync = failure instanceof QuillmereError;
      if (!isUnfinishedSync) return "作品的正文追加事务尚未恢复，编辑已锁定。";
      if (part !== "chat") return failure.message;
    }
    return this.generations.has(projectId) ? "作品的提案 generation 事务尚未恢复。" : undefined;
  }
}
