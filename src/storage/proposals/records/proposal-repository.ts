import { isRecord } from "@/domain/core/is-record";
import { parse, safeParse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { isWorkspaceStableId, workspaceIdHasPrefix } from "@/domain/core/workspace-ids";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import {
  type AgentProposal,
  agentProposalSchema,
  canTransitionAgentProposal,
} from "@/domain/proposals/proposal";
import {
  projectAgentProposalGenerationIntentPath,
  projectAgentProposalIndexPath,
  projectAgentProposalIntentPath,
  projectAgentProposalPath,
  projectAgentProposalsDirectory,
  projectManifestPath,
} from "@/storage/files/layout/project-paths";
import { InvalidWorkspaceJsonError, jsonIn } from "@/storage/files/validated-json";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import { AgentProposalRevisionConflictError } from "@/storage/proposals/errors";
import {
  AgentProposalInventory,
  type IncludeProposal,
  type ProposalFiles,
  type ProposalSelection,
} from "./inventory";
import { type AgentRecordOptions, isSameRecord, listRecordNames } from "./record-files";

/** Only a conflict changes what is proposed: it bases the change on the work of today. */
export type ProposalDecision = Pick<AgentProposal, "status" | "statusMessage"> &
  Partial<
    Pick<
      AgentProposal,
      | "decidedAt"
      | "appliedAt"
      | "baseRevisions"
      | "documentWrites"
      | "bookOperationBatch"
      | "longOperationBatch"
    >
  >;

/**
 * One file for each proposal. Every write names the revision that it replaces and raises it by one.
 * Accepting, undoing and superseding write these files too, through their intents.
 */
export class AgentProposalRepository {
  private readonly inventory: AgentProposalInventory;

  constructor(private readonly options: AgentRecordOptions) {
    this.inventory = new AgentProposalInventory(options);
  }

  /** Storing the same proposal again succeeds without a write. */
  async create(record: AgentProposal, signal?: AbortSignal): Promise<AgentProposal> {
    const proposal = parse(agentProposalSchema, record);
    const { workspaceType, projectId, id } = proposal;
    const { backend, queue, locks } = this.options;
    return queue.enqueue(projectId, async () => {
      assertNotStopped(signal);
      locks.assertMutable(projectId);
      await this.assertProjectExists(workspaceType, projectId);
      if (!(await backend.exists(pathOf(proposal)))) return this.write(proposal);
      const stored = await this.loadUnlocked(workspaceType, projectId, id);
      if (!isSameRecord(stored, proposal)) throw new AgentProposalRevisionConflictError();
      return stored;
    });
  }

  load(type: WorkspaceType, projectId: string, proposalId: string): Promise<AgentProposal> {
    return this.options.queue.enqueue(projectId, () =>
      this.loadUnlocked(type, projectId, proposalId),
    );
  }

  /** Stores the next revision of a proposal, unless the stored one is no longer `current`. */
  async update(current: AgentProposal, decision: ProposalDecision): Promise<AgentProposal> {
    const { workspaceType, projectId, id, revision } = current;
    const next = parse(agentProposalSchema, { ...current, ...decision, revision: revision + 1 });
    return this.options.locks.runExclusive(projectId, async () => {
      const stored = await this.loadUnlocked(workspaceType, projectId, id);
      if (stored.revision !== revision) throw new AgentProposalRevisionConflictError();
      if (!canTransitionAgentProposal(stored.status, next.status)) {
        throw new Error(`提案状态不能从 ${stored.status} 变为 ${next.status}。`);
      }
      return this.write(next);
    });
  }

  /** Works on a locked project too, and then writes nothing. */
  select(
    type: WorkspaceType,
    projectId: string,
    include: IncludeProposal = () => false,
  ): Promise<ProposalSelection> {
    return this.options.queue.enqueue(projectId, async () =>
      this.inventory.select({
        ...this.filesOf(type, projectId),
        indexPath: projectAgentProposalIndexPath(type, projectId),
        proposalIds: await this.listIds(type, projectId),
        include,
      }),
    );
  }

  /** The readable ones of those named. However many the work has, no other file is opened. */
  find(
    type: WorkspaceType,
    projectId: string,
    proposalIds: readonly string[],
  ): Promise<readonly AgentProposal[]> {
    return this.options.queue.enqueue(projectId, () =>
      this.inventory.find(this.filesOf(type, projectId), proposalIds.filter(isProposalId)),
    );
  }

  private filesOf(type: WorkspaceType, projectId: string): ProposalFiles {
    const isMutable = this.options.locks.isMutable(projectId);
    return {
      isMutable,
      proposalPath: (id) => projectAgentProposalPath(type, projectId, id),
      read: async (id) => {
        const { proposal, isLegacy } = await this.readStored(type, projectId, id);
        // After a failure, a later start of the app tries again.
        if (isLegacy && isMutable) await this.slimLegacy(proposal).catch(() => {});
        return proposal;
      },
    };
  }

  private async listIds(type: WorkspaceType, projectId: string): Promise<readonly string[]> {
    await this.assertProjectExists(type, projectId);
    const folder = projectAgentProposalsDirectory(type, projectId);
    return (await listRecordNames(this.options.backend, folder)).filter(isProposalId);
  }

  private async loadUnlocked(
    type: WorkspaceType,
    projectId: string,
    id: string,
  ): Promise<AgentProposal> {
    return (await this.readStored(type, projectId, id)).proposal;
  }

  private async readStored(type: WorkspaceType, projectId: string, id: string) {
    const { backend } = this.options;
    const path = projectAgentProposalPath(type, projectId, id);
    if (!(await backend.exists(path))) throw new Error("提案文件不存在。");
    const stored = jsonIn(await backend.read(path));
    const result = safeParse(agentProposalSchema, stored);
    if (!result.success || pathOf(result.output) !== path) {
      throw new InvalidWorkspaceJsonError(path);
    }
    return { proposal: result.output, isLegacy: holdsWholeIndexes(stored) };
  }

  /** Rewrites a proposal that holds two whole indexes, unless an intent may be about its file. */
  private async slimLegacy(proposal: AgentProposal): Promise<void> {
    const { workspaceType, projectId } = proposal;
    const intents = [projectAgentProposalIntentPath, projectAgentProposalGenerationIntentPath];
    for (const intentPath of intents) {
      if (await this.options.backend.exists(intentPath(workspaceType, projectId))) return;
    }
    await this.write(proposal);
  }

  private async write(proposal: AgentProposal): Promise<AgentProposal> {
    await this.options.writer.write(pathOf(proposal), serializeJson(proposal));
    return proposal;
  }

  private async assertProjectExists(type: WorkspaceType, projectId: string): Promise<void> {
    const manifest = projectManifestPath(type, projectId);
    if (!(await this.options.backend.exists(manifest))) {
      throw new Error("作品不存在，不能保存智能体提案。");
    }
  }
}

function pathOf({ workspaceType, projectId, id }: AgentProposal): string {
  return projectAgentProposalPath(workspaceType, projectId, id);
}

function isProposalId(name: string): boolean {
  return isWorkspaceStableId(name) && workspaceIdHasPrefix(name, "proposal");
}

function holdsWholeIndexes(stored: unknown): boolean {
  const batch = isRecord(stored) ? stored.longOperationBatch : undefined;
  return isRecord(batch) && batch.schemaVersion === 1;
}
