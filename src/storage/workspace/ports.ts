import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";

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

export interface SyncRecovery {
  /** Finishes an interrupted sync. A write that cannot be finished locks its work, with a warning. */
  recoverOrBlock(): Promise<readonly string[]>;
  /** Before a work loses an unreadable conversation, or one session of it: other devices keep theirs. */
  forgetConversation(
    work: Pick<WorkspaceDocumentSelection, "workspaceType" | "projectId">,
    sessionId?: string,
  ): Promise<void>;
  /** Whether sync has exchanged this session, so that its deletion reaches the other devices. */
  hasSyncedSession(
    work: Pick<WorkspaceDocumentSelection, "workspaceType" | "projectId">,
    sessionId: string,
  ): Promise<boolean>;
}

/** The work, if any, that an interrupted sync has left half written. */
export interface ProjectSyncBlock {
  readonly blockedProjectId: string | null;
  /** Fails for that work, with the reason for the author. */
  assertProjectWritable(projectId: string): void;
}
