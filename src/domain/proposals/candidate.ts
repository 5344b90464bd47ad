import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { mergeChange } from "@/domain/core/text/merge/change";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { currentBookProposalBatch, currentLongProposalBatch } from "./applying/rebase";
import { type AgentProposalDocumentWrite, documentLane, operationTargets } from "./changes";
import { locateBookTarget } from "./planning/book/locations";
import { locateLongTarget } from "./planning/long/locations";
import { ProposalTargetChangedError } from "./planning/merge/snapshot-changes";
import type { AgentProposal } from "./proposal";

/**
 * A work as a run sees it: what is stored, with the run's unsettled proposals accepted in order.
 * What else the run has proposed is stored already, or was refused.
 */
export interface Candidate<Structure> {
  readonly stored: Structure;
  /** The stored one after the proposals. */
  readonly structure: Structure;
  /** The unsettled proposals that still fit, oldest first. */
  readonly proposals: readonly AgentProposal[];
}
export type BookCandidate = Candidate<BookProjectManifest>;
export type LongCandidate = Candidate<LongWorkspaceIndex>;
export type WorkCandidate = BookCandidate | LongCandidate;

export function isLongCandidate(candidate: WorkCandidate): candidate is LongCandidate {
  return "plot" in candidate.stored;
}

/** The work without any proposal. */
export function storedWork(stored: WorkCandidate["stored"]): WorkCandidate {
  const proposals: readonly AgentProposal[] = [];
  return "plot" in stored
    ? { stored, structure: stored, proposals }
    : { stored, structure: stored, proposals };
}

/** Accepts further proposals, but for those whose target is gone or has changed. */
export function withProposals(
  candidate: WorkCandidate,
  proposals: readonly AgentProposal[],
): WorkCandidate {
  return proposals.reduce((work, proposal) => withProposal(work, proposal) ?? work, candidate);
}

/** Undefined when the proposal can't be accepted as the work stands. */
export function withProposal(
  candidate: WorkCandidate,
  proposal: AgentProposal,
): WorkCandidate | undefined {
  const { bookOperationBatch: book, longOperationBatch: long } = proposal;
  const proposals = [...candidate.proposals, proposal];
  try {
    if (isLongCandidate(candidate)) {
      if (!long) return undefined;
      const batch = currentLongProposalBatch(long, candidate.structure, long.createdAt);
      return { stored: candidate.stored, structure: batch.resultIndex, proposals };
    }
    if (!book) return undefined;
    const batch = currentBookProposalBatch(book, candidate.structure, book.createdAt);
    return { stored: candidate.stored, structure: batch.resultManifest, proposals };
  } catch (failure) {
    if (failure instanceof ProposalTargetChangedError) return undefined;
    throw failure;
  }
}

/** What the work calls a document; nothing for one that it doesn't hold. */
export function titleIn(candidate: WorkCandidate, target: WritingAgentTarget): string | undefined {
  if (isLongCandidate(candidate)) {
    if (target.workspaceType !== "long") return undefined;
    const location = locateLongTarget(candidate.structure, target);
    return "title" in location ? location.title : undefined;
  }
  if (target.workspaceType === "long" || target.kind === "draft") return undefined;
  return locateBookTarget(candidate.structure, target).title;
}

/** What proposals write to one document, in order; "deleted" when they leave none. */
export function writesTo(
  target: WritingAgentTarget,
  proposals: readonly AgentProposal[],
): readonly AgentProposalDocumentWrite[] | "deleted" {
  const lane = documentLane(target);
  let writes: readonly AgentProposalDocumentWrite[] | "deleted" = [];
  for (const { operations, documentWrites } of proposals) {
    const deleted = operations.filter(({ kind }) => kind === "delete").flatMap(operationTargets);
    if (deleted.some((gone) => deletionCovers(gone, target))) writes = "deleted";
    const written = documentWrites.filter((write) => documentLane(write.target) === lane);
    if (written.length > 0) writes = [...(writes === "deleted" ? [] : writes), ...written];
  }
  return writes;
}

/** A text after these writes, each with its own lines; one that no longer fits is left out. */
export function writtenText(
  /** Null for a document that the writes create. */
  stored: string | null,
  writes: readonly AgentProposalDocumentWrite[],
): string {
  return (
    writes.reduce<string | null>((text, { beforeContent, finalContent }) => {
      if (text === null || beforeContent === null) return finalContent;
      const merged = mergeChange(beforeContent, finalContent, text);
      return merged.collides ? text : merged.text;
    }, stored) ?? ""
  );
}

/** A deletion names one document of an object and takes all, but for optional continuity files. */
function deletionCovers(deleted: WritingAgentTarget, target: WritingAgentTarget): boolean {
  const isContinuityFile =
    "chapterId" in deleted || (deleted.kind === "chapter" && deleted.document === "world_reveals");
  if (isContinuityFile) return documentLane(deleted) === documentLane(target);
  return deleted.id === target.id || ("chapterId" in target && target.chapterId === deleted.id);
}
