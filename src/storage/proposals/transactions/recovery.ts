import { CONVERSATION_MAINTENANCE_FILE } from "@/storage/conversations/layout";
import type { ProjectConversationRepository } from "@/storage/conversations/repository";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import type { LoadKind } from "@/storage/workspace/loads";
import type { ProjectIdentity, ProjectRecovery } from "@/storage/workspace/ports";
import { type Work, workFilePath } from "./work-files";

export interface AgentRecoveryOptions {
  readonly backend: FileTreeBackend;
  readonly storage: AgentStorageFacade;
  readonly conversations: ProjectConversationRepository;
  readonly queue: ProjectOperationQueue;
}

/** Finishes what agents left unfinished in a work, when the workspace is loaded. */
export class AgentTransactionRecovery {
  constructor(private readonly options: AgentRecoveryOptions) {}

  /**
   * Recovers in this order, until a step locks the work: proposal generation, approval, an interrupted
   * reply, approvals that never began. `pending` names the files in its "transactions" folder.
   */
  async recover(
    { id: projectId, workspaceType }: ProjectIdentity,
    pending: ReadonlySet<string>,
    kind: LoadKind,
  ): Promise<ProjectRecovery> {
    const { storage } = this.options;
    const work = { projectId, workspaceType };
    const wasLocked = storage.locks.isLocked(projectId);
    const warnings: string[] = [];
    let recovered = false;
    if (wasLocked || pending.size > 0) {
      for (const coordinator of [storage.generations, storage.transactions]) {
        const result = await coordinator.recover(work);
        warnings.push(...result.warnings);
        recovered ||= result.recovered;
        if (result.locked) return { recovered, locked: true, warnings };
      }
    }
    // In the running app, a growing reply and an "accepting" proposal are under way, not interrupted.
    if (kind === "start") warnings.push(...(await this.recoverConversation(work)));
    if (kind === "start" || wasLocked)
      warnings.push(...(await this.recoverStrandedAccepting(work)));
    return { recovered, locked: false, warnings };
  }

  /** A cut-off reply leaves the marker behind. Other conversations are checked when they are opened. */
  private async recoverConversation(work: Work): Promise<readonly string[]> {
    const { backend, queue, conversations } = this.options;
    const { workspaceType, projectId } = work;
    if (!(await backend.exists(workFilePath(work, CONVERSATION_MAINTENANCE_FILE)))) return [];
    return queue.enqueue(projectId, () => conversations.recover(workspaceType, projectId));
  }

  /** "Accepting" without an intent: the approval stopped before it changed anything. */
  private async recoverStrandedAccepting({ workspaceType, projectId }: Work): Promise<string[]> {
    const repository = this.options.storage.proposals;
    if (await repository.areAllAtRest(workspaceType, projectId)) return [];
    const { proposals } = await repository.select(workspaceType, projectId);
    const warnings: string[] = [];
    for (const proposal of proposals.filter(({ status }) => status === "accepting")) {
      await repository.update(proposal, {
        status: "error",
        statusMessage: "批准事务尚未落盘时应用中断，可重新审阅后重试。",
      });
      warnings.push(`作品 ${projectId} 的提案 ${proposal.id} 在批准前中断，已恢复为可重试状态。`);
    }
    return warnings;
  }
}
