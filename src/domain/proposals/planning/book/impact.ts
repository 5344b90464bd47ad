/*
 * Assembles the preview of a book proposal from its targets, writes and warnings, and decides
 * whether it needs manual approval.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import { impactTotals, previewWarnings } from "@/domain/proposals/batches/impact-preview";
import { type BookDocumentWrite, clearsDocument } from "@/domain/proposals/book-batch";
import type { BookImpactPreview, BookImpactTarget } from "./change";

/** What the author reviews. Deleting an object or emptying a text always waits for their approval. */
export function bookProposalImpact(
  summary: string,
  affectedTargets: readonly BookImpactTarget[],
  writes: readonly BookDocumentWrite[],
  warnings: readonly string[],
): BookImpactPreview {
  const totals = impactTotals(affectedTargets);
  // Emptying a text is planned as an update, so its target does not reveal the loss; the writes
  // have to be checked as well.
  const destructive = totals.destructive || writes.some(clearsDocument);
  return {
    summary,
    ...totals,
    destructive,
    requiresManualApproval: destructive,
    affectedTargets,
    affectedTargetLanes: affectedTargets.map(({ target }) => agentTargetLane(target)),
    warnings: previewWarnings([...new Set(warnings)]),
  };
}
