import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import { LruCache } from "@/domain/core/lru-cache";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { BookProjectRepository } from "@/storage/books/repository";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LongProjectRepository } from "@/storage/novels/repository";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import type { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { planBookChange } from "./book";
import { planLongBatch, plannedLongChange, replayLongCandidate } from "./long";
import { proposalStagingOverlay } from "./overlay";
import { nextProposalTimestamp, type PlannedChange, pendingProposal } from "./record";
import { removedTextRevisions } from "./removals";
import { assertRequest } from "./request-checks";
import type { Staging } from "./staging";

export interface AgentProposalStagerOptions extends PlanningContext {
  readonly storage: Pick<
    AgentStorageFacade,
    "assertMutable" | "proposals" | "createProposal" | "loadLongLedgerProjections"
  >;
  readonly reader: Staging["reader"];
  readonly revisions: ContentRevisions;
  /** The queue that all storage of the works shares. */
  readonly queue: ProjectOperationQueue;
  readonly books: Pick<BookProjectRepository, "loadManifest">;
  readonly longProjects: Pick<LongProjectRepository, "load">;
}

const MAX_CANDIDATES = 8;

/**
 * Turns an agent's tool call into a stored, pending proposal. The work itself is not written.
 *
 * The proposals of one run form a chain: each is planned on the result of those before it, yet the
 * author decides each by itself.
 */
export class AgentProposalStager {
  /** A staging spans several tasks of the shared queue, which is not re-entrant. */
  private readonly stagingQueue = new ProjectOperationQueue();
  /**
   * The result indexes of the latest proposals of novels, oldest first. A proposal's result never
   * changes, so entries are only evicted. They share all untouched records with the stored index.
   */
  private readonly candidates = new LruCache<LongWorkspaceIndex>(MAX_CANDIDATES);

  constructor(private readonly options: AgentProposalStagerOptions) {}

  /** Staging the same tool call of a run again returns its stored proposal. */
  stage(request: StageProposalRequest, signal?: AbortSignal): Promise<AgentProposal> {
    return this.stagingQueue.enqueue(request.projectId, () => this.stageOne(request, signal));
  }

  candidateLongIndex(projectId: string, proposalId: string): LongWorkspaceIndex | undefined {
    return this.candidates.peek(`${projectId}/${proposalId}`);
  }

  private async stageOne(request: StageProposalRequest, signal: AbortSignal | undefined) {
    const { storage, reader, createId, now } = this.options;
    const { projectId, workspaceType, runId, toolCallId } = request;
    assertNotStopped(signal);
    storage.assertMutable(projectId);
    assertRequest(request);

    const isOfRun = (proposal: { readonly runId: string }) => proposal.runId === runId;
    const { summaries, proposals } = await storage.proposals.select(
      workspaceType,
      projectId,
      isOfRun,
    );
    const staged = proposals.find((one) => isOfRun(one) && one.toolCallIds.includes(toolCallId));
    if (staged) return staged;

    const overlay = proposalStagingOverlay(request, proposals);
    const staging: Staging = { request, overlay, reader, signal, createId, now };
    const id = createId("proposal");
    const change =
      workspaceType === "long"
        ? await this.planLongChange(staging, id)
        : await planBookChange(staging, () =>
            this.load(staging, () => this.options.books.loadManifest(workspaceType, projectId)),
          );
    const removedTexts = await this.load(staging, () =>
      removedTextRevisions(change, staging, this.options.revisions),
    );
    const createdAt = nextProposalTimestamp(now(), summaries);
    const proposal = pendingProposal(request, change, removedTexts, { id, createdAt });
    return storage.createProposal(proposal, signal).catch(async (failure) => {
      await this.withdraw(proposal);
      throw failure;
    });
  }

  /** The model hears of a failure, so its next change must not build on a file that was left. */
  private async withdraw(proposal: AgentProposal): Promise<void> {
    const { storage, now } = this.options;
    const statusMessage = "提案未能完整暂存，已撤回。";
    await storage.proposals
      .update(proposal, { status: "rejected", statusMessage, decidedAt: now() })
      .catch(() => {}); // mostly there is no such file
  }

  private async planLongChange(staging: Staging, proposalId: string): Promise<PlannedChange> {
    const { projectId } = staging.request;
    const baseIndex = await this.chainIndex(staging);
    const batch = await planLongBatch(staging, baseIndex, () =>
      this.options.storage.loadLongLedgerProjections(projectId, baseIndex, staging.signal),
    );
    this.candidates.put(`${projectId}/${proposalId}`, batch.resultIndex);
    return plannedLongChange(batch, staging.overlay);
  }

  /** The novel's index after the run's earlier proposals. */
  private async chainIndex(staging: Staging): Promise<LongWorkspaceIndex> {
    const { projectId } = staging.request;
    const { head } = staging.overlay;
    const { index } = await this.load(staging, () => this.options.longProjects.load(projectId));
    if (!head?.longOperationBatch || head.status === "applied") return index;
    return (
      this.candidateLongIndex(projectId, head.id) ??
      replayLongCandidate(head.longOperationBatch, index) ??
      index
    );
  }

  /** In the shared queue, so that it never sees a work in the middle of an acceptance. */
  private load<Work>({ request, signal }: Staging, read: () => Promise<Work>): Promise<Work> {
    const { queue, storage } = this.options;
    return queue.enqueue(request.projectId, () => {
      assertNotStopped(signal);
      storage.assertMutable(request.projectId);
      return read();
    });
  }
}
