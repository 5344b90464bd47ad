import type { RunWork } from "@/domain/agent/workspace-port";
import { storedWork, type WorkCandidate, withProposals } from "@/domain/proposals/candidate";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { BookProjectRepository } from "@/storage/books/repository";
import type { LongProjectRepository } from "@/storage/novels/repository";
import type { AgentProposalRepository } from "@/storage/proposals/records/proposal-repository";
import type { AgentTransactionLocks } from "@/storage/proposals/transactions/locks";

export interface WorkCandidatesOptions {
  readonly proposals: Pick<AgentProposalRepository, "select">;
  readonly locks: AgentTransactionLocks;
  readonly books: Pick<BookProjectRepository, "loadManifest">;
  readonly longProjects: Pick<LongProjectRepository, "load">;
}

interface Replay {
  /** All that were asked for; the candidate holds those that fit. */
  readonly proposalIds: readonly string[];
  readonly candidate: WorkCandidate;
}

/** The works as their runs see them: with the run's proposals that are not stored yet. */
export class WorkCandidates {
  /**
   * The last answer. The next one goes on from it while the stored work is the same object and the
   * proposals begin alike: a run would replay all of them at every step otherwise.
   */
  private latest: Replay | undefined;

  constructor(private readonly options: WorkCandidatesOptions) {}

  async load(work: RunWork): Promise<WorkCandidate> {
    const { projectId, workspaceType, runId } = work;
    const { proposals } = await this.options.proposals.select(workspaceType, projectId);
    return this.replay(work, unsettledProposals(proposals, runId));
  }

  /**
   * The proposals must have been loaded before the work is. One that is accepted in between is then
   * accepted twice, which changes nothing; the other way round it would be missing.
   */
  async replay(work: RunWork, proposals: readonly AgentProposal[]): Promise<WorkCandidate> {
    const stored = await this.loadStored(work);
    const last = this.latest;
    const goesOn =
      last?.candidate.stored === stored &&
      last.proposalIds.every((id, place) => proposals[place]?.id === id);
    const { candidate, proposalIds } = goesOn
      ? last
      : { candidate: storedWork(stored), proposalIds: [] };
    const next = withProposals(candidate, proposals.slice(proposalIds.length));
    this.latest = { proposalIds: proposals.map(({ id }) => id), candidate: next };
    return next;
  }

  private loadStored({ projectId, workspaceType }: RunWork): Promise<WorkCandidate["stored"]> {
    const { locks, books, longProjects } = this.options;
    return locks.runExclusive(projectId, async () =>
      workspaceType === "long"
        ? (await longProjects.load(projectId)).index
        : books.loadManifest(workspaceType, projectId),
    );
  }
}

/** The run's proposals that are neither stored nor refused, in the order of their staging. */
export function unsettledProposals(
  proposals: readonly AgentProposal[],
  runId: string,
): readonly AgentProposal[] {
  return proposals
    .filter((one) => one.runId === runId && ["pending", "accepting"].includes(one.status))
    .sort((a, b) => compareTexts(a.createdAt, b.createdAt));
}

function compareTexts(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}
