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
   * reply. `pending` names the files in its "transactions" folder.
   */
  async recover(
    { id: projectId, workspaceType }: ProjectIdentity,
    pending: ReadonlySet<string>,
    kind: LoadKind,
  ): Promise<ProjectRecovery> {
    const { storage } = this.options;
    const work = { projectId, workspaceType };
    const warnings: string[] = [];
    let recovered = false;
    if (storage.locks.isLocked(projectId) || pending.size > 0) {
      for (const coordinator of [storage.generations, storage.transactions]) {
        const result = await coordinator.recover(work);
        warnings.push(...result.warnings);
        recovered ||= result.recovered;
        if (result.locked) return { recovered, locked: true, warnings };
      }
    }
    // In the running app, a growing reply is under way, not interrupted.
    if (kind === "start") warnings.push(...(await this.recoverConversation(work)));
    return { recovered, locked: false, warnings };
  }

  /** A cut-off reply leaves the marker behind. Other conversations are checked when they are opened. */
  private async recoverConversation(work: Work): Promise<readonly string[]> {
    const { backend, queue, conversations } = this.options;
    const { workspaceType, projectId } = work;
    if (!(await backend.exists(workFilePath(work, CONVERSATION_MAINTENANCE_FILE)))) return [];
    return queue.enqueue(projectId, () => conversations.recover(workspaceType, projectId));
  }
}
