import type { AgentBaseRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import { parse } from "@/domain/core/schema";
import {
  buildsOnWaitingProposal,
  REMOVES_MOST_OF_TEXT,
  removesMostOfText,
} from "@/domain/proposals/author-approval";
import { isLongCandidate, type WorkCandidate } from "@/domain/proposals/candidate";
import { type AgentProposalOperation, assertFitsProposal } from "@/domain/proposals/changes";
import { withObjectNames } from "@/domain/proposals/object-names";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { AgentStorageFacade } from "@/storage/proposals/facade";
import type { ContentRevisions } from "@/storage/proposals/transactions/content-revisions";
import { planBookChange } from "./book";
import { unsettledProposals, type WorkCandidates } from "./candidates";
import { planLongChange } from "./long";
import { assertRequest, currentWrites, type PlannedChange, type Staging } from "./staging";
import { committedTextRevisions, removedTextRevisions } from "./text-revisions";

export interface AgentProposalStagerOptions extends PlanningContext {
  readonly storage: Pick<
    AgentStorageFacade,
    "proposals" | "createProposal" | "loadLongLedgerProjections"
  >;
  readonly candidates: WorkCandidates;
  /** The queue that all storage of the works shares. */
  readonly queue: ProjectOperationQueue;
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

  constructor(private readonly options: AgentProposalStagerOptions) {}

  /** Staging the same tool call of a run again returns its stored proposal. */
  stage(request: StageProposalRequest, signal?: AbortSignal): Promise<AgentProposal> {
    return this.stagingQueue.enqueue(request.projectId, () => this.stageOne(request, signal));
  }

  private async stageOne(given: StageProposalRequest, signal: AbortSignal | undefined) {
    const { storage, candidates, reader, createId, now } = this.options;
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

    const candidate = await candidates.replay(given, unsettledProposals(proposals, runId));
    const context = { candidate, reader, signal, createId, now };
    const preparedDocumentWrites = await currentWrites({ ...context, request: given });
    const request = withReadableSummary({ ...given, preparedDocumentWrites }, candidate);
    const staging: Staging = { ...context, request };
    const change = isLongCandidate(candidate)
      ? await planLongChange(staging, candidate, storage)
      : await planBookChange(staging, candidate);
    assertNotStopped(signal);
    const removedTexts = await removedTextRevisions(change, staging, this.options);
    const committedTexts = await committedTextRevisions(change.operations, staging);
    const planned = pendingProposal(request, change, [...removedTexts, ...committedTexts], {
      id: createId("proposal"),
      createdAt: nextProposalTimestamp(now(), summaries),
    });
    const writes = [...preparedDocumentWrites, ...change.documentWrites];
    const warnings = writes.some(removesMostOfText) ? [REMOVES_MOST_OF_TEXT] : [];
    const needsAuthor =
      warnings.length > 0 ||
      (request.approvalMode === "auto" && buildsOnWaitingProposal(planned, candidate));
    const proposal = needsAuthor ? waitingForAuthor(planned, warnings) : planned;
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

function pendingProposal(
  request: StageProposalRequest,
  { structureRevision, ...change }: PlannedChange,
  texts: readonly AgentBaseRevision[],
  { id, createdAt }: Pick<AgentProposal, "id" | "createdAt">,
): AgentProposal {
  const { runId, assistantMessageId, projectId, workspaceType, intent } = request;
  assertFitsProposal(change.impactPreview.affectedTargets.length);
  const contentRevisions = change.documentWrites.flatMap(({ targetLane, baseRevision }) =>
    baseRevision ? [{ targetLane, revision: baseRevision }] : [],
  );
  const baseRevisions = [structureRevision, ...contentRevisions, ...texts];
  assertFitsProposal(baseRevisions.length);
  return parse(agentProposalSchema, {
    schemaVersion: 1,
    id,
    revision: 1,
    runId,
    assistantMessageId,
    projectId,
    workspaceType,
    agentId: workspaceType,
    kind: intent.tool === "propose_continuity_commit" ? "continuity-commit" : "workspace-change",
    targetLane: change.operations.map(primaryLane)[0],
    toolCallIds: [request.toolCallId],
    summary: intent.summary,
    baseRevisions,
    ...change,
    approvalMode: request.approvalMode,
    status: "pending",
    statusMessage: null,
    createdAt,
    decidedAt: null,
    appliedAt: null,
  });
}

function primaryLane(operation: AgentProposalOperation): string {
  return agentTargetLane(
    operation.kind === "continuity-commit"
      ? chapterTarget(operation.checkpointChapterId, "body")
      : operation.target,
  );
}

/** The same proposal, but the author decides on it under automatic approval too. */
function waitingForAuthor(proposal: AgentProposal, reasons: readonly string[]): AgentProposal {
  const { impactPreview } = proposal;
  const warnings = [...reasons, ...impactPreview.warnings];
  return {
    ...proposal,
    impactPreview: { ...impactPreview, warnings, requiresManualApproval: true },
  };
}

/** Later than every proposal of the work, even when the clock is behind: chains sort by it. */
export function nextProposalTimestamp(
  now: string,
  summaries: readonly Pick<AgentProposal, "createdAt">[],
): string {
  const time = summaries.reduce(
    (latest, { createdAt }) => Math.max(latest, Date.parse(createdAt) + 1),
    Date.parse(now),
  );
  return new Date(time).toISOString();
}
