import { QuillmereError } from "@/domain/core/app-error";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { LibrarySyncBlock } from "@/storage/libraries/editor";
import type { MarketplaceInstalls } from "./registries";

export interface ProjectIdentity {
  readonly id: string;
  readonly workspaceType: WorkspaceType;
}

/** What became of changes that a crash had cut off. A locked work can be read, not changed. */
export interface ProjectRecovery {
  readonly recovered: boolean;
  readonly locked: boolean;
  readonly warnings: readonly string[];
}

/** The agents' changes to works, which are finished or guarded before anybody else changes them. */
export interface AgentTransactions {
  /**
   * Finishes, until one of them locks the work: the making of a proposal, its approval, a reply that
   * was cut off, approvals that never began. `pending` names the files in its "transactions" folder.
   */
  recover(project: ProjectIdentity, pending: ReadonlySet<string>): Promise<ProjectRecovery>;
  /** Holds until a recovery finds the work in order. */
  lockProject(projectId: string): void;
  /** Fails while the work is locked, with the reason for the author. */
  assertMutable(projectId: string): void;
}

/**
 * Stands where the store of proposals will be. It can't finish a change that an agent had begun, so
 * it keeps such a work as it is.
 */
export class UnfinishedAgentTransactions implements AgentTransactions {
  private readonly locked = new Set<string>();

  async recover({ id }: ProjectIdentity, pending: ReadonlySet<string>): Promise<ProjectRecovery> {
    if ([...pending].some((name) => /^agent-proposal-.*intent\.json/.test(name))) {
      throw new Error("Nothing here can finish an agent's change.");
    }
    this.locked.delete(id);
    return { recovered: false, locked: false, warnings: [] };
  }

  lockProject(projectId: string): void {
    this.locked.add(projectId);
  }

  assertMutable(projectId: string): void {
    if (this.locked.has(projectId)) {
      throw new QuillmereError("storage", "作品的智能体事务尚未恢复，编辑已锁定。");
    }
  }
}

/** The work, if any, whose files another device's changes have reached only in part. */
export interface ProjectSyncBlock {
  readonly blockedProjectId: string | null;
  /** Fails for that work, with the reason for the author. */
  assertProjectWritable(projectId: string): void;
}

/** Nothing is synced with other devices yet, so no work or library can be half written by it. */
export const NO_PROJECT_SYNC: ProjectSyncBlock = {
  blockedProjectId: null,
  assertProjectWritable: () => {},
};
export const NO_LIBRARY_SYNC: LibrarySyncBlock = { assertWritable: () => {} };

/** Nothing is installed from the community yet, so no install can have been cut off. */
export const NO_MARKETPLACE: MarketplaceInstalls = {
  recover: async () => null,
  finish: async () => {},
};
