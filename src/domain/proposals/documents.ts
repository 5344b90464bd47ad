import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { isRecord } from "@/domain/core/is-record";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { isContinuityDocument } from "@/domain/novels/documents";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { ProposalBatches } from "./applying/removed-texts";
import { longProposalIndexViews } from "./batches/durable-batch";
import type { LongTarget } from "./batches/novel-targets";
import type { BookTarget } from "./book-batch";
import type { AgentProposalDocumentWrite } from "./changes";
import { resolveBookTargetFileReference } from "./planning/book/locations";
import { resolveLongTargetFileReference } from "./planning/long/locations";
import type { AgentProposal } from "./proposal";

/** The document that a target names after the proposal, or before it when it is deleted. */
export function agentProposalDocumentId(
  { bookOperationBatch: book, longOperationBatch: long }: ProposalBatches,
  target: WritingAgentTarget,
): string | undefined {
  if (target.workspaceType === "long") {
    if (!long) return undefined;
    const { base, result } = longProposalIndexViews(long);
    return (longTargetReference(result, target) ?? longTargetReference(base, target))?.id;
  }
  if (!book) return undefined;
  const { baseManifest: base, resultManifest: result } = book;
  return (bookTargetReference(result, target) ?? bookTargetReference(base, target))?.id;
}

export type DocumentEffect =
  | { readonly kind: "none" }
  | { readonly kind: "write"; readonly write: AgentProposalDocumentWrite }
  /** The document is created, deleted, moved to another file or made read-only. */
  | { readonly kind: "structure" };

/** What applying or undoing a proposal does to one document. */
export function proposalEffectOn(
  proposal: AgentProposal,
  { projectId, documentId }: WorkspaceDocumentSelection,
): DocumentEffect {
  if (proposal.projectId !== projectId) return { kind: "none" };
  // Recording chapters makes the continuity files of the chapters before them read-only.
  if (proposal.kind === "continuity-commit" && isContinuityDocument(documentId)) {
    return { kind: "structure" };
  }
  const { bookOperationBatch: book, longOperationBatch: long, documentWrites } = proposal;
  const before = pathOf(documentId, book?.baseManifest ?? long?.baseIndexFragment);
  const after = pathOf(documentId, book?.resultManifest ?? long?.resultIndexFragment);
  if (before !== after) return { kind: "structure" };
  const write = documentWrites.find(({ target }) =>
    book || long ? agentProposalDocumentId(proposal, target) === documentId : true,
  );
  return write ? { kind: "write", write } : { kind: "none" };
}

function bookTargetReference(manifest: BookProjectManifest, target: BookTarget) {
  return orMissing(() => resolveBookTargetFileReference(manifest, target));
}

function longTargetReference(index: LongWorkspaceIndex, target: LongTarget) {
  return orMissing(() => resolveLongTargetFileReference(index, target)?.reference);
}

function orMissing<T>(resolve: () => T): T | undefined {
  try {
    return resolve();
  } catch {
    return undefined; // the resolvers throw for an object that the structure does not hold
  }
}

/** Searches the whole structure, since a delete also removes files that none of its targets names. */
function pathOf(documentId: string, structure: unknown): unknown {
  if (isRecord(structure) && structure.id === documentId && structure.path) return structure.path;
  if (typeof structure !== "object" || structure === null) return undefined;
  for (const part of Object.values(structure)) {
    const path = pathOf(documentId, part);
    if (path) return path;
  }
  return undefined;
}
