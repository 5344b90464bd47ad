import type { AgentBaseRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import { parse } from "@/domain/core/schema";
import { type AgentProposalOperation, assertFitsProposal } from "@/domain/proposals/changes";
import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";

/** The part of a proposal that planning produces. */
export interface PlannedChange
  extends Pick<
    AgentProposal,
    "operations" | "documentWrites" | "impactPreview" | "bookOperationBatch" | "longOperationBatch"
  > {
  readonly structureRevision: AgentBaseRevision;
}

export function pendingProposal(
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
export function waitingForAuthor(proposal: AgentProposal): AgentProposal {
  const impactPreview = { ...proposal.impactPreview, requiresManualApproval: true };
  return { ...proposal, impactPreview };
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
