import type { RunWork, StageProposalRequest } from "@/domain/agent/workspace-port";
import { buildsOnWaitingProposal, emptiesText } from "@/domain/proposals/author-approval";
import {
  isLongCandidate,
  type LongCandidate,
  type WorkCandidate,
} from "@/domain/proposals/candidate";
import { withObjectNames } from "@/domain/proposals/object-names";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import type { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { planBookChange } from "./book";
import { unsettledProposals, WorkCandidates, type WorkCandidatesOptions } from "./candidates";
import { committedTextRevisions } from "./continuity";
import { planLongBatch, plannedLongChange } from "./long";
import {
  nextProposalTimestamp,
  type PlannedChange,
  pendingProposal,
  waitingForAuthor,
} from "./record";
import { removedTextRevisions } from "./removals";
import { assertRequest } from "./request-checks";
import type { Staging } from "./staging";

export interface AgentProposalStagerOptions extends PlanningContext, WorkCandidatesOptions {
  readonly storage: Pick<
    AgentStorageFacade,
    "assertMutable" | "proposals" | "createProposal" | "loadLongLedgerProjections"
  >;
  readonly reader: Staging["reader"];
  readonly revisions: ContentRevisions;
}

/**
 * Turns an agent's tool call into a stored, pending proposal. The work itself is not written.
 *
 * The proposals of one run form a chain: each is planned on the result of those before it, yet the
 * author decides each by itself.
 */
export class AgentProposalStager {
  /** A staging spans several tasks of the shared queue, which is not re-entrant. */
  private readonly stagingQueue = new ProjectOperationQueue();
  private readonly candidates: WorkCandidates;

  constructor(private readonly options: AgentProposalStagerOptions) {
    this.candidates = new WorkCandidates(options);
  }

  /** Staging the same tool call of a run again returns its stored proposal. */
  stage(request: StageProposalRequest, signal?: AbortSignal): Promise<AgentProposal> {
    return this.stagingQueue.enqueue(request.projectId, () => this.stageOne(request, signal));
  }

  /** The work with the run's proposals that are not stored yet. */
  candidate(work: RunWork): Promise<WorkCandidate> {
    return this.candidates.load(work);
  }

  async failedProposals({ projectId, workspaceType, runId }: RunWork) {
    const { proposals } = await this.options.storage.proposals.select(workspaceType, projectId);
    return proposals.filter(
      (one) => one.runId === runId && (one.status === "conflict" || one.status === "error"),
    );
  }

  private async stageOne(given: StageProposalRequest, signal: AbortSignal | undefined) {
    const { storage, reader, revisions, queue, createId, now } = this.options;
    const { projectId, workspaceType, runId, toolCallId } = given;
    assertNotStopped(signal);
    assertRequest(given);

    const isOfRun = (proposal: { readonly runId: string }) => proposal.runId === runId;
    const { summaries, proposals } = await storage.proposals.select(
      workspaceType,
      projectId,
      isOfRun,
    );
    const staged = proposals.find((one) => isOfRun(one) && one.toolCallIds.includes(toolCallId));
    if (staged) return staged;

    const candidate = await this.candidates.replay(given, unsettledProposals(proposals, runId));
    const request = withReadableSummary(given, candidate);
    const staging: Staging = { request, candidate, reader, signal, createId, now };
    const change = isLongCandidate(candidate)
      ? await this.planLongChange(staging, candidate)
      : await planBookChange(staging, candidate);
    assertNotStopped(signal);
    const removedTexts = await removedTextRevisions(change, staging, {
      ofText: (text) => revisions.ofText(text),
      // In the work's queue, so that no acceptance is writing the file.
      ofFile: (work, path) => queue.enqueue(projectId, () => revisions.ofFile(work, path)),
    });
    const committedTexts = await committedTextRevisions(change.operations, staging);
    const planned = pendingProposal(request, change, [...removedTexts, ...committedTexts], {
      id: createId("proposal"),
      createdAt: nextProposalTimestamp(now(), summaries),
    });
    const needsAuthor =
      request.preparedDocumentWrites.some(emptiesText) ||
      change.documentWrites.some(emptiesText) ||
      (request.approvalMode === "auto" && buildsOnWaitingProposal(planned, candidate));
    const proposal = needsAuthor ? waitingForAuthor(planned) : planned;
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

  private async planLongChange(staging: Staging, candidate: LongCandidate): Promise<PlannedChange> {
    const { projectId } = staging.request;
    const batch = await planLongBatch(staging, candidate, () =>
      this.options.storage.loadLongLedgerProjections(
        projectId,
        candidate.structure,
        staging.signal,
      ),
    );
    return plannedLongChange(batch, candidate);
  }
}

/** The tools know a novel's objects by their ids alone, and so may the summaries that they make. */
function withReadableSummary(
  request: StageProposalRequest,
  candidate: WorkCandidate,
): StageProposalRequest {
  if (!isLongCandidate(candidate)) return request;
  const { intent } = request;
  const summary = withObjectNames(intent.summary, candidate.structure);
  return { ...request, intent: { ...intent, summary } };
}
