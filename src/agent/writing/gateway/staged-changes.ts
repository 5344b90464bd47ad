import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentWorkspacePort } from "@/domain/agent/workspace-port";
import type { BookProjectManifest } from "@/domain/books/manifest";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { type AgentProposalDocumentWrite, operationTargets } from "@/domain/proposals/changes";
import type { AgentProposal } from "@/domain/proposals/proposal";

export interface AgentWork {
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
}

/** How a target stands after the run's proposals. */
export type TargetState =
  | { readonly kind: "stored" }
  | { readonly kind: "deleted" }
  | {
      readonly kind: "staged";
      readonly proposalId: string;
      readonly write: AgentProposalDocumentWrite;
    };

interface StagedChange {
  readonly proposalId: string;
  readonly writeByLane: ReadonlyMap<string, AgentProposalDocumentWrite>;
  readonly deleted: readonly WritingAgentTarget[];
  readonly bookManifest: BookProjectManifest | undefined;
  readonly longIndex: LongWorkspaceIndex | undefined;
}

/**
 * The overlay: what the proposals of one run would change, shared by its gateway and all forks.
 * The author decides on proposals while the run goes on, so a change is used only after asking the
 * port for its status: one that was rejected, failed or undone doesn't count, and one that was
 * applied is read from the work itself, where the author may have typed since.
 */
export class StagedChanges {
  /** Newest first. */
  private changes: readonly StagedChange[] = [];

  constructor(
    private readonly port: Pick<AgentWorkspacePort, "proposalStatus" | "candidateLongIndex">,
    private readonly work: AgentWork,
  ) {}

  add(proposal: AgentProposal, writes: readonly AgentProposalDocumentWrite[]): void {
    const change: StagedChange = {
      proposalId: proposal.id,
      writeByLane: new Map(writes.map((write) => [write.targetLane, write])),
      deleted: proposal.operations
        .filter(({ kind }) => kind === "delete")
        .flatMap(operationTargets),
      bookManifest: proposal.bookOperationBatch?.resultManifest,
      longIndex: this.port.candidateLongIndex(this.work.projectId, proposal.id),
    };
    this.changes = [change, ...this.changes];
  }

  /** Whether any proposal of the run wrote the lane, whatever became of it. */
  hasWritten(lane: string): boolean {
    return this.changes.some(({ writeByLane }) => writeByLane.has(lane));
  }

  async stateOf(target: WritingAgentTarget): Promise<TargetState> {
    const lane = agentTargetLane(target);
    const latest = await this.latestInEffect(
      ({ writeByLane, deleted }) =>
        writeByLane.has(lane) || deleted.some((gone) => deletionCovers(gone, target)),
    );
    if (!latest) return { kind: "stored" };
    const { proposalId, writeByLane, applied } = latest;
    const write = writeByLane.get(lane);
    if (!write) return { kind: "deleted" };
    return applied ? { kind: "stored" } : { kind: "staged", proposalId, write };
  }

  /** A novel's index after the run's latest proposal, until that is applied. */
  async longCandidate(): Promise<LongWorkspaceIndex | undefined> {
    if (this.work.workspaceType !== "long") return undefined;
    const latest = await this.latestInEffect(() => true);
    return latest?.applied ? undefined : latest?.longIndex;
  }

  /** A book's manifest after the run's latest proposal, while any of them is not saved. */
  async bookCandidate(): Promise<BookProjectManifest | undefined> {
    const statuses = await Promise.all(this.changes.map((change) => this.statusOf(change)));
    if (!statuses.includes("unsaved")) return undefined;
    return this.changes.find((_, place) => statuses[place] !== "void")?.bookManifest;
  }

  private async latestInEffect(
    matches: (change: StagedChange) => boolean,
  ): Promise<(StagedChange & { readonly applied: boolean }) | undefined> {
    for (const change of this.changes.filter(matches)) {
      const status = await this.statusOf(change);
      if (status !== "void") return { ...change, applied: status === "applied" };
    }
    return undefined;
  }

  private async statusOf({ proposalId }: StagedChange): Promise<"unsaved" | "applied" | "void"> {
    const { projectId, workspaceType } = this.work;
    const status = await this.port.proposalStatus(projectId, workspaceType, proposalId);
    if (status === "pending" || status === "accepting") return "unsaved";
    return status === "applied" ? status : "void";
  }
}

/** A deletion names one document of an object and takes all, but for optional continuity files. */
function deletionCovers(deleted: WritingAgentTarget, target: WritingAgentTarget): boolean {
  const isContinuityFile =
    "chapterId" in deleted || (deleted.kind === "chapter" && deleted.document === "world_reveals");
  if (isContinuityFile) return agentTargetLane(deleted) === agentTargetLane(target);
  return deleted.id === target.id || ("chapterId" in target && target.chapterId === deleted.id);
}
