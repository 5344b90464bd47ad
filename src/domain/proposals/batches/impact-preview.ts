/*
 * Defines the summary of a change that is put before the author, and checks it against the
 * operations it describes. The validator derives the effects from the operations, compares them
 * with the listed targets by lane, then checks lanes, counts and the destructive flag. It reports
 * each mismatch separately and does not stop at the first.
 */
import * as v from "valibot";
import { agentTargetLane } from "@/domain/agent/targets";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf, ReportIssue } from "@/domain/core/schema";
import { firstTitles } from "@/domain/novels/changes/chapter-order";
import { impactCountsMatch, impactTotals, impactWarningsSchema } from "@/domain/proposals/changes";
import { longTargetSchema } from "./novel-targets";
import { type LongWorkspaceOperation, longOperationEffects, targetLaneSchema } from "./operations";

const MOST_TARGETS = 100_000;

const affectedLongTargetSchema = v.strictObject({
  target: longTargetSchema,
  title: workspaceTitleSchema,
  effect: v.picklist(["create", "update", "delete", "invalidate"]),
});
export type AffectedLongTarget = RecordOf<typeof affectedLongTargetSchema>;

/** What the author reviews before accepting a change. */
export const longWorkspaceImpactPreviewSchema = v.strictObject({
  summary: trimmedTextSchema(1, 10_000),
  destructive: v.boolean(),
  requiresManualApproval: v.boolean(),
  affectedTargets: v.pipe(v.array(affectedLongTargetSchema), v.maxLength(MOST_TARGETS)),
  affectedTargetLanes: v.pipe(v.array(targetLaneSchema), v.maxLength(MOST_TARGETS)),
  createdCount: wholeNumberSchema(0),
  updatedCount: wholeNumberSchema(0),
  deletedCount: wholeNumberSchema(0),
  warnings: impactWarningsSchema,
});
export type LongWorkspaceImpactPreview = RecordOf<typeof longWorkspaceImpactPreviewSchema>;

/** A deletion can drop thousands of commits, so only the first few are named. */
export function droppedCommitsWarning(commitIds: readonly string[]): string {
  // The ids are passed as titles because `firstTitles` works on titled entries.
  const named = firstTitles(commitIds.map((id) => ({ title: id })));
  return `连续性提交 ${named} 将整批失效并删除账本记录。`;
}

/** The preview must list every effect of the operations. */
export function validateLongWorkspaceImpact(
  {
    operations,
    impactPreview: preview,
  }: {
    readonly operations: readonly LongWorkspaceOperation[];
    readonly impactPreview: LongWorkspaceImpactPreview;
  },
  addIssue: ReportIssue,
): void {
  // Keyed by lane, so two targets in one lane collapse into a single entry; the size check below
  // notices that.
  const shown = new Map(
    preview.affectedTargets.map(({ target, effect }) => [agentTargetLane(target), effect]),
  );
  // An update may also be shown as an invalidation, but a creation or deletion has to appear as
  // exactly that. The check runs one way: the preview may list further targets that no operation
  // names.
  const showsAll = [...longOperationEffects(operations)].every(([lane, { effect }]) => {
    const shownEffect = shown.get(lane);
    return shownEffect === effect || (effect === "update" && shownEffect === "invalidate");
  });
  if (!showsAll) addIssue(["impactPreview"], "Impact preview omits an operation target.");

  const lanes = new Set(preview.affectedTargetLanes);
  const count = preview.affectedTargets.length;
  const listsAll = [...shown.keys()].every((lane) => lanes.has(lane));
  // Equal sizes alone are not enough. Targets in lanes A and B with the listed lanes A and C agree
  // in number, and only the search for B finds the mismatch.
  if (shown.size !== count || lanes.size !== count || !listsAll) {
    addIssue(["impactPreview", "affectedTargetLanes"], "Impact lanes mismatch.");
  }

  if (!impactCountsMatch(preview)) addIssue(["impactPreview"], "Impact counts mismatch.");
  // The flag must equal what the listed targets add up to, and a destructive change must ask for
  // manual approval. A change that destroys nothing may ask for it too.
  if (
    preview.destructive !== impactTotals(preview.affectedTargets).destructive ||
    (preview.destructive && !preview.requiresManualApproval)
  ) {
    addIssue(["impactPreview"], "Destructive impact policy mismatch.");
  }
}
