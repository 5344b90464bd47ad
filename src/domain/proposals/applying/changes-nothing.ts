/*
 * Compares the two sides of what a proposal changes: each text before and after, and the base and
 * result of its batches. One difference is enough for false, and a proposal without document
 * writes passes the first comparison.
 */
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import type { AgentProposal } from "@/domain/proposals/proposal";

/** Whether accepting a proposal would leave the work as it is. */
export function changesNothing(proposal: AgentProposal): boolean {
  // A write without beforeContent counts as a change even if it ends empty, since a missing text
  // and an empty string differ under ===.
  const { documentWrites, bookOperationBatch: book, longOperationBatch } = proposal;
  const long = longOperationBatch && longProposalIndexViews(longOperationBatch);
  return (
    documentWrites.every(({ beforeContent, finalContent }) => beforeContent === finalContent) &&
    equalBusinessValue(book?.baseManifest, book?.resultManifest) &&
    equalBusinessValue(long?.base, long?.result)
  );
}
