import { QuillmereError } from "@/domain/core/app-error";
import type { ProjectAppendTransactionCoordinator } from "@/storage/workspace/appends/transactions";
import type { AgentTransactions } from "./ports";

export interface ProjectLocks {
  readonly agent: AgentTransactions;
  readonly appends: ProjectAppendTransactionCoordinator;
}

/** Refuses the change of a work in which something is unfinished, and tells the author what. */
export function assertProjectMutable({ agent, appends }: ProjectLocks, projectId: string): void {
  agent.assertMutable(projectId);
  try {
    appends.assertMutable(projectId);
  } catch (failure) {
    if (failure instanceof QuillmereError) throw failure; // another device's change, in its own words
    throw new QuillmereError("storage", "作品的正文追加事务尚未恢复，编辑已锁定。");
  }
}
