import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";
import type { LoadKind } from "./loads";

export interface ProjectIdentity {
  readonly id: string;
  readonly workspaceType: WorkspaceType;
}

/** The result of recovering a work's interrupted transactions. A locked work is read-only. */
export interface ProjectRecovery {
  readonly recovered: boolean;
  readonly locked: boolean;
  readonly warnings: readonly string[];
}

/** The agents' transactions on works. Each is replayed, or locks its work, before any other change. */
export interface AgentTransactions {
  /**
   * Recovers in this order, until a step locks the work: proposal generation, approval, an interrupted
   * reply, approvals that never began. `pending` names the files in its "transactions" folder.
   */
  recover(
    project: ProjectIdentity,
    pending: ReadonlySet<string>,
    kind: LoadKind,
  ): Promise<ProjectRecovery>;
  /** The lock lasts until a recovery succeeds. */
  lockProject(projectId: string): void;
  /** Fails while any transaction or a sync locks the work, with the reason for the author. */
  assertMutable(projectId: string): void;
  /** The same, but an unfinished sync doesn't lock the work's chats. */
  assertChatMutable(projectId: string): void;
  /** Like `assertMutable`, except while a transaction is being written: a save only waits for that. */
  assertEditable(projectId: string): void;
  /** Shows a work's undecided proposals again after its conversation was set aside. */
  restoreReplies(project: ProjectIdentity): Promise<void>;
}

export interface SyncRecovery {
  /** Finishes an interrupted sync. A write that cannot be finished locks its work, with a warning. */
  recoverOrBlock(): Promise<readonly string[]>;
  /** For a work whose conversation is about to be set aside, which must not pass for deleted. */
  forgetConversation(
    work: Pick<WorkspaceDocumentSelection, "workspaceType" | "projectId">,
  ): Promise<void>;
}

/** The work, if any, that an interrupted sync has left half written. */
export interface ProjectSyncBlock {
  readonly blockedProjectId: string | null;
  /** Fails for that work, with the reason for the author. */
  assertProjectWritable(projectId: string): void;
}
