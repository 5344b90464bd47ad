/*
 * Plans a create, edit or delete on a book and wraps the outcome in one batch that holds the
 * manifest before and after. A create goes straight to its planner, while an edit or delete first
 * has its target checked. The planner's operations, writes and impact targets then flow into the
 * batch, and the schema parse at the end throws if the whole does not fit.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import {
  type BookDocumentWrite,
  type BookWorkspaceOperationBatch,
  bookTargetExists,
  bookWorkspaceOperationBatchSchema,
  clearsDocument,
  isBookTarget,
} from "@/domain/proposals/book-batch";
import { impactTotals, previewWarnings } from "@/domain/proposals/changes";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { BookChange, BookImpactPreview, BookImpactTarget } from "./change";
import { planBookCreate } from "./create";
import { planBookDelete } from "./delete";
import { planBookEdit } from "./edit";

export type BookIntent = ToolIntentOf<"create" | "edit" | "delete">;

export interface BookPlanningContext extends PlanningContext {
  readonly validationWarnings?: readonly string[];
}

/**
 * Turns one tool call on a short story or script into a validated batch. Its first operation names
 * the proposal's primary target.
 */
export function planBookProposal(
  manifest: BookProjectManifest,
  intent: BookIntent,
  writes: readonly BookDocumentWrite[],
  { createId, now, validationWarnings = [] }: BookPlanningContext,
): BookWorkspaceOperationBatch {
  // Taken once and shared by the planned change, the manifest's updatedAt and the batch's
  // createdAt, so that the three agree.
  const time = nextLongRevision(manifest.updatedAt, now());
  const change =
    intent.tool === "create"
      ? planBookCreate(manifest, intent, createId, time)
      : planExistingTarget(manifest, intent, writes, time);
  const { operations, documentWrites, impactTargets } = change;
  // The result's revision is one above the base, so a manifest at revision 7 yields a batch based
  // on 7 that results in 8.
  return parse(bookWorkspaceOperationBatchSchema, {
    schemaVersion: 1,
    id: createId("batch"),
    projectId: manifest.id,
    workspaceType: manifest.bookType,
    baseManifestRevision: manifest.revision,
    baseManifest: manifest,
    resultManifest: { ...change.manifest, revision: manifest.revision + 1, updatedAt: time },
    operations,
    documentWrites,
    impactPreview: bookProposalImpact(
      intent.summary,
      impactTargets,
      documentWrites,
      validationWarnings,
    ),
    createdAt: time,
  });
}

function planExistingTarget(
  manifest: BookProjectManifest,
  intent: ToolIntentOf<"edit" | "delete">,
  writes: readonly BookDocumentWrite[],
  time: string,
): BookChange {
  const { target } = intent;
  // Comes before the general check so that the aggregate draft gets its own message instead of
  // being reported as a missing target.
  if (target.kind === "draft") throw new Error("聚合正文根目标只读，不能形成提案。");
  if (!isBookTarget(target) || !bookTargetExists(manifest, target)) {
    throw new Error("短篇或剧本目标不存在。");
  }
  return intent.tool === "delete"
    ? planBookDelete(manifest, target, writes, time)
    : planBookEdit(manifest, target, intent.change, writes, time);
}

/** What the author reviews. Deleting an object or emptying a text always waits for their approval. */
export function bookProposalImpact(
  summary: string,
  affectedTargets: readonly BookImpactTarget[],
  writes: readonly BookDocumentWrite[],
  warnings: readonly string[],
): BookImpactPreview {
  const totals = impactTotals(affectedTargets);
  // The totals see only the affected targets, so the writes are searched as well: an edit that
  // empties a text deletes no object but still counts as destructive.
  const destructive = totals.destructive || writes.some(clearsDocument);
  // The totals are spread first because they carry a destructive flag of their own, which would
  // otherwise replace the wider one. The lanes keep the order of affectedTargets, and repeated
  // warnings are dropped before the preview is made.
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
