import { revisionForContent } from "@/domain/agent/content-revision";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { StageProposalRequest } from "@/domain/agent/workspace-port";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { documentLane } from "@/domain/proposals/planning/writes";
import type { AgentProposal, AgentProposalStatus } from "@/domain/proposals/proposal";

/** The earlier proposals of a run, on top of which its next one is planned. */
export interface StagingOverlay {
  /** The latest of them; undefined for the run's first proposal. */
  readonly head: AgentProposal | undefined;
  /** Whether all of them are on disk, so that the stored work is the state to plan on. */
  readonly isApplied: boolean;
  /** How many of them are not on disk yet. */
  readonly pendingCount: number;
  /** The last write to each document, where that is not on disk yet. */
  readonly unappliedWrites: readonly OverlayWrite[];
  lastWrite(target: WritingAgentTarget): OverlayWrite | undefined;
}

export interface OverlayWrite extends AgentProposalDocumentWrite {
  /** Then the file holds the newest text: the author may have typed in it since. */
  readonly isApplied: boolean;
}

const CHAINED_STATUSES: readonly AgentProposalStatus[] = ["pending", "accepting", "applied"];

export function proposalStagingOverlay(
  request: StageProposalRequest,
  proposals: readonly AgentProposal[],
): StagingOverlay {
  const chain = proposals
    .filter((proposal) => joinsChain(proposal, request))
    .sort((a, b) => compareTexts(a.createdAt, b.createdAt) || compareTexts(a.id, b.id));
  const writes = new Map<string, OverlayWrite>();
  for (const { documentWrites, status } of chain) {
    for (const write of documentWrites) {
      writes.set(documentLane(write.target), { ...write, isApplied: status === "applied" });
    }
  }
  return {
    head: chain.at(-1),
    isApplied: chain.every(({ status }) => status === "applied"),
    unappliedWrites: [...writes.values()].filter(({ isApplied }) => !isApplied),
    pendingCount: chain.filter(({ status }) => status !== "applied").length,
    lastWrite: (target) => writes.get(documentLane(target)),
  };
}

function joinsChain(proposal: AgentProposal, request: StageProposalRequest): boolean {
  return (
    proposal.runId === request.runId &&
    proposal.assistantMessageId === request.assistantMessageId &&
    proposal.projectId === request.projectId &&
    CHAINED_STATUSES.includes(proposal.status) &&
    proposal.discardedAt === undefined &&
    (proposal.bookOperationBatch ?? proposal.longOperationBatch) !== undefined
  );
}

function compareTexts(a: string, b: string): number {
  return Number(a > b) - Number(a < b);
}

/** Bases a second change to a document on the text of the first, until that one is on disk. */
export function consecutiveWrites(
  writes: readonly AgentProposalDocumentWrite[],
  overlay: StagingOverlay,
): readonly AgentProposalDocumentWrite[] {
  return writes.map((write) => {
    const earlier = overlay.lastWrite(write.target);
    if (!earlier || (earlier.isApplied && write.baseRevision !== null)) return write;
    const beforeContent = earlier.finalContent;
    return { ...write, baseRevision: revisionForContent(beforeContent), beforeContent };
  });
}
