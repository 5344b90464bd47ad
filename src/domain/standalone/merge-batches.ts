/*
 * Folds two consecutive batches of book changes into one that leads from the first base to the
 * last result. Titles are collected by lane before anything else, because merging the operations
 * and listing the impact both look them up. Operations are merged next, since the deletions that
 * remain decide which document writes survive. The impact preview is then worked out anew from the
 * merged parts.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import { parse } from "@/domain/core/schema";
import {
  type BookDocumentWrite,
  type BookOperation,
  type BookTarget,
  type BookWorkspaceOperationBatch,
  bookWorkspaceOperationBatchSchema,
} from "@/domain/proposals/book-batch";
import type { BookImpactTarget } from "@/domain/proposals/planning/book/change";
import { bookProposalImpact } from "@/domain/proposals/planning/book/plan";
import { equal } from "@/domain/proposals/planning/merge/equality";

export interface MergedBatchFields {
  readonly id: string;
  readonly summary: string;
  readonly warnings: readonly string[];
  readonly createdAt: string;
}

/** One batch from the base of `earlier` to the result of `later`, which was planned on it. */
export function mergeBookOperationBatches(
  earlier: BookWorkspaceOperationBatch,
  later: BookWorkspaceOperationBatch,
  { id, summary, warnings, createdAt }: MergedBatchFields,
): BookWorkspaceOperationBatch {
  // The manifests carry the work's id and type.
  if (!equal(earlier.resultManifest, later.baseManifest)) {
    throw new Error("短篇提案链的结构基线不连续。");
  }
  const previews = [earlier.impactPreview, later.impactPreview];
  // The later preview is read second, so its title wins where both batches touch a lane: a target
  // titled "A" in the first and "B" in the second ends up as "B".
  const titles = new Map(
    previews
      .flatMap(({ affectedTargets }) => affectedTargets)
      .map(({ target, title }) => [agentTargetLane(target), title]),
  );
  const operations = mergeOperations([...earlier.operations, ...later.operations], titles);
  const documentWrites = mergeWrites(
    [...earlier.documentWrites, ...later.documentWrites],
    operations,
  );
  return parse(bookWorkspaceOperationBatchSchema, {
    ...earlier,
    id,
    resultManifest: later.resultManifest,
    operations,
    documentWrites,
    impactPreview: bookProposalImpact(
      summary,
      operations.flatMap((operation) => impactTargetsOf(operation, titles)),
      documentWrites,
      [...previews.flatMap((preview) => preview.warnings), ...warnings],
    ),
    createdAt,
  });
}

type TitlesByLane = ReadonlyMap<string, string>;

function mergeOperations(operations: readonly BookOperation[], titles: TitlesByLane) {
  const byLane = new Map<string, BookOperation>();
  for (const operation of operations) {
    // Whatever was pending for the deleted target and its cascade is moot now. The delete itself
    // is entered further down, and so takes its place at the end of the order.
    for (const target of deletedBy(operation)) byLane.delete(agentTargetLane(target));
    const lane = agentTargetLane(operation.target);
    const before = byLane.get(lane);
    // Seen from the earlier base the target is still new, so a create followed by an edit stays a
    // create. Only its title is brought up to date.
    if (operation.kind === "edit" && before?.kind === "create") {
      byLane.set(lane, { ...before, title: titles.get(lane) ?? before.title });
    } else if (operation.kind === "edit" && before?.kind === "edit") {
      // The later edit stands for both but must own up to the fields of the two: a, b followed by
      // b, c gives a, b, c.
      const changedFields = [...new Set([...before.changedFields, ...operation.changedFields])];
      byLane.set(lane, { ...operation, changedFields });
    } else {
      byLane.set(lane, operation);
    }
  }
  return [...byLane.values()];
}

function mergeWrites(writes: readonly BookDocumentWrite[], operations: readonly BookOperation[]) {
  const byLane = new Map<string, BookDocumentWrite>();
  for (const write of writes) {
    // The first write to a lane keeps its base revision and prior content, while the last one
    // supplies the rest. Two writes based on revisions 3 and 4 become the second one, based on 3.
    const { baseRevision, beforeContent } = byLane.get(write.targetLane) ?? write;
    byLane.set(write.targetLane, { ...write, baseRevision, beforeContent });
  }
  // This reads the merged operations, not the original ones: a delete that a later create has
  // replaced is gone from them and drops no writes.
  for (const target of operations.flatMap(deletedBy)) byLane.delete(agentTargetLane(target));
  return [...byLane.values()];
}

function deletedBy(operation: BookOperation): readonly BookTarget[] {
  return operation.kind === "delete" ? [operation.target, ...operation.cascadeTargets] : [];
}

function impactTargetsOf(operation: BookOperation, titles: TitlesByLane): BookImpactTarget[] {
  const affected = (target: BookTarget, effect: BookImpactTarget["effect"]) => {
    const title = titles.get(agentTargetLane(target));
    // Each merged operation needs a title for its target, and so does each target of a delete's
    // cascade. A gap stops the merge rather than leaving a nameless entry in the preview.
    if (title === undefined) throw new Error("短篇提案链缺少影响目标标题。");
    return { target, title, effect };
  };
  return operation.kind === "delete"
    ? deletedBy(operation).map((target) => affected(target, "delete"))
    : [affected(operation.target, operation.kind === "create" ? "create" : "update")];
}
