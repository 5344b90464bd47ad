import { QuillmereError } from "@/domain/core/app-error";
import type { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import type { AgentTransactions } from "./ports";

export interface ProjectLocks {
  readonly agent: AgentTransactions;
  readonly appends: ProjectAppendTransactionCoordinator;
}

/** Fails, with the reason for the author, while the work has an unrecovered transaction. */
export function assertProjectMutable({ agent, appends }: ProjectLocks, projectId: string): void {
  agent.assertMutable(projectId);
  try {
    appends.assertMutable(projectId);
  } catch (failure) {
    if (failure instanceof QuillmereError) throw failure; // the sync block has its own message
    throw new QuillmereError("storage", "作品的正文追加事务尚未恢复，编辑已锁定。", {
      cause: failure,
    });
  }
}
