import * as v from "valibot";
import { agentTargetLane } from "@/domain/agent/targets";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import type { RecordOf, ReportIssue } from "@/domain/core/schema";
import { cutText } from "@/domain/core/text/cut-text";
import { firstTitles } from "@/domain/novels/changes/chapter-order";
import { longTargetSchema } from "./novel-targets";
import { type LongWorkspaceOperation, longOperationEffects, targetLaneSchema } from "./operations";

export const IMPACT_WARNING_MAX_LENGTH = 2000;
const MOST_WARNINGS = 1000;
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
  warnings: v.pipe(
    v.array(trimmedTextSchema(1, IMPACT_WARNING_MAX_LENGTH)),
    v.maxLength(MOST_WARNINGS),
  ),
});
export type LongWorkspaceImpactPreview = RecordOf<typeof longWorkspaceImpactPreviewSchema>;

/**
 * Cuts warnings to the preview's limits, so that a warning for each of a thousand chapters doesn't
 * fail the change itself.
 */
export function previewWarnings(warnings: readonly string[]): string[] {
  const fitting = warnings.map((warning) => cutText(warning, IMPACT_WARNING_MAX_LENGTH));
  if (fitting.length <= MOST_WARNINGS) return fitting;
  const shown = fitting.slice(0, MOST_WARNINGS - 1);
  return [...shown, `另有 ${fitting.length - shown.length} 条提示未列出。`];
}

/** A deletion can drop thousands of commits, so only the first few are named. */
export function droppedCommitsWarning(commitIds: readonly string[]): string {
  const named = firstTitles(commitIds.map((id) => ({ title: id })));
  return `连续性提交 ${named} 将整批失效并删除账本记录。`;
}

/** What follows from the affected targets alone. */
export function impactTotals(affectedTargets: readonly Pick<AffectedLongTarget, "effect">[]) {
  const totals = { create: 0, update: 0, delete: 0, invalidate: 0 };
  for (const { effect } of affectedTargets) totals[effect] += 1;
  return {
    destructive: totals.delete + totals.invalidate > 0,
    createdCount: totals.create,
    updatedCount: totals.update,
    deletedCount: totals.delete,
  };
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
  const shown = new Map(
    preview.affectedTargets.map(({ target, effect }) => [agentTargetLane(target), effect]),
  );
  const showsAll = [...longOperationEffects(operations)].every(([lane, { effect }]) => {
    const shownEffect = shown.get(lane);
    return shownEffect === effect || (effect === "update" && shownEffect === "invalidate");
  });
  if (!showsAll) addIssue(["impactPreview"], "Impact preview omits an operation target.");

  const lanes = new Set(preview.affectedTargetLanes);
  const count = preview.affectedTargets.length;
  const listsAll = [...shown.keys()].every((lane) => lanes.has(lane));
  if (shown.size !== count || lanes.size !== count || !listsAll) {
    addIssue(["impactPreview", "affectedTargetLanes"], "Impact lanes mismatch.");
  }

  const totals = impactTotals(preview.affectedTargets);
  if (
    preview.createdCount !== totals.createdCount ||
    preview.updatedCount !== totals.updatedCount ||
    preview.deletedCount !== totals.deletedCount
  ) {
    addIssue(["impactPreview"], "Impact counts mismatch.");
  }
  if (
    preview.destructive !== totals.destructive ||
    (preview.destructive && !preview.requiresManualApproval)
  ) {
    addIssue(["impactPreview"], "Destructive impact policy mismatch.");
  }
}
