/*
 * Defines what a proposal is made of: operations on objects, whole-text document writes, and a
 * preview of the impact. The schema factories take the target schema as a parameter and return
 * plain objects, to which callers add their own cross-field rules. Lanes, strings derived from
 * targets, serve as keys for spotting duplicates and matching the parts. The functions beside the
 * schemas compute the values that the rules check, so builders and validators can share one
 * calculation and one set of limits.
 */
import * as v from "valibot";
import { targetLaneSchema } from "@/domain/agent/fields";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import {
  agentTargetLane,
  type WritingAgentTarget,
  writingAgentTargetSchema,
} from "@/domain/agent/targets";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, rules, type Schema } from "@/domain/core/schema";
import { codePointCount } from "@/domain/core/text/code-points";
import { cutText } from "@/domain/core/text/cut-text";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";

/** The most operations, writes or targets in one proposal. */
export const MAX_PROPOSAL_CHANGES = 10_000;

/** Refuses a change that no proposal can hold, in words that tell the agent what to do. */
export function assertFitsProposal(targetCount: number): void {
  // The limit is inclusive, as in `changeListSchema`: 10,000 targets pass and 10,001 throw.
  if (targetCount <= MAX_PROPOSAL_CHANGES) return;
  throw new Error(
    `本次修改涉及 ${targetCount} 个对象，超过单个提案 ${MAX_PROPOSAL_CHANGES} 个的上限；请拆分为多次较小的修改。`,
  );
}

/**
 * Generic over the item schema, so that the element type is still inferred for the batch types
 * built on it.
 */
export function changeListSchema<S extends v.GenericSchema>(item: S) {
  return v.pipe(v.array(item), v.maxLength(MAX_PROPOSAL_CHANGES));
}

/** Create, edit and delete, for a proposal's targets or for the narrower ones of a batch. */
export function objectOperationSchemas<T extends WritingAgentTarget>(target: Schema<T>) {
  // `as const` keeps a tuple of three distinct schemas instead of an array of their union, so each
  // kind stays tied to its own fields when spread into a variant.
  return [
    v.strictObject({ kind: v.literal("create"), target, title: workspaceTitleSchema }),
    v.strictObject({
      kind: v.literal("edit"),
      target,
      changedFields: v.pipe(v.array(trimmedTextSchema(1, 128)), v.minLength(1), v.maxLength(64)),
    }),
    v.strictObject({ kind: v.literal("delete"), target, cascadeTargets: changeListSchema(target) }),
  ] as const;
}

const continuityCommitSchema = v.pipe(
  v.strictObject({
    kind: v.literal("continuity-commit"),
    commitId: prefixedWorkspaceIdSchema("commit"),
    batchId: prefixedWorkspaceIdSchema("batch"),
    chapterIds: v.pipe(
      v.array(prefixedWorkspaceIdSchema("chapter")),
      v.minLength(1),
      v.maxLength(1000),
    ),
    checkpointChapterId: prefixedWorkspaceIdSchema("chapter"),
  }),
  rules(({ chapterIds, checkpointChapterId }, report) => {
    if (!areDistinct(chapterIds)) report(["chapterIds"], "Duplicate chapter id.");
    // The order of the list matters: for chapters a, b, c the checkpoint must be c, even though b
    // is in the batch too.
    if (chapterIds.at(-1) !== checkpointChapterId) {
      report(["checkpointChapterId"], "The checkpoint must be the final chapter in the batch.");
    }
  }),
);

export const agentProposalOperationSchema = v.variant("kind", [
  ...objectOperationSchemas(writingAgentTargetSchema),
  continuityCommitSchema,
]);
export type AgentProposalOperation = RecordOf<typeof agentProposalOperationSchema>;

/**
 * Carries no rules of its own. Whoever pipes it must check the lane and the pairing of revision
 * and content, as the two write schemas do.
 */
export function documentWriteFieldsSchema<T extends WritingAgentTarget>(target: Schema<T>) {
  return v.strictObject({
    target,
    targetLane: targetLaneSchema,
    title: workspaceTitleSchema,
    baseRevision: v.nullable(contentRevisionSchema),
    beforeContent: v.nullable(v.string()),
    finalContent: v.string(),
  });
}

/** The whole new text of one document. Without a base revision, the document is new. */
export const agentProposalDocumentWriteSchema = v.pipe(
  documentWriteFieldsSchema(writingAgentTargetSchema),
  rules(({ target, targetLane, baseRevision, beforeContent }, report) => {
    if (targetLane !== agentTargetLane(target)) report(["targetLane"], "Target lane mismatch.");
    // The character count is compared only once the null pairing holds. It has to be measured with
    // `codePointCount`, not with `length`, to agree with the revision.
    if ((baseRevision === null) !== (beforeContent === null)) {
      report(
        ["beforeContent"],
        "New content must have neither a base revision nor previous content.",
      );
    } else if (
      baseRevision &&
      codePointCount(beforeContent ?? "") !== baseRevision.characterCount
    ) {
      report(
        ["baseRevision", "characterCount"],
        "Base revision character count does not match previous content.",
      );
    }
  }),
);
export type AgentProposalDocumentWrite = RecordOf<typeof agentProposalDocumentWriteSchema>;

/** The write that creates a file. */
export function newDocumentWrite<Target extends WritingAgentTarget>(
  target: Target,
  title: string,
  finalContent: string,
) {
  // Deriving the lane here and leaving both base fields null satisfies the lane and pairing rules
  // of the write schemas.
  const targetLane = agentTargetLane(target);
  return { target, targetLane, title, baseRevision: null, beforeContent: null, finalContent };
}

/**
 * The lane under which writes to the same file meet. A book's character overview has two ids, one
 * used by the tools and one by the editor, and so two lanes.
 */
export function documentLane(target: WritingAgentTarget): string {
  // Puts one fixed id in place of either overview id, on a copy of the target. The result is for
  // comparing documents with each other; it can differ from the `targetLane` stored in a write,
  // which must keep the target's own id.
  const isBookOverview = target.workspaceType !== "long" && target.kind === "character_overview";
  return agentTargetLane(isBookOverview ? { ...target, id: "character_design" } : target);
}

/**
 * Used both to validate and to cut warnings. Changing the limit in one place only would let
 * `previewWarnings` produce what the schema refuses.
 */
export const IMPACT_WARNING_MAX_LENGTH = 2000;
const MOST_WARNINGS = 1000;
export const impactWarningsSchema = v.pipe(
  v.array(trimmedTextSchema(1, IMPACT_WARNING_MAX_LENGTH)),
  v.maxLength(MOST_WARNINGS),
);

export function impactPreviewFieldsSchema<T extends WritingAgentTarget>(target: Schema<T>) {
  // "invalidate" has no count field of its own; it shows only in the targets and in `destructive`.
  const effect = v.picklist(["create", "update", "delete", "invalidate"]);
  return v.strictObject({
    summary: trimmedTextSchema(1, 10_000),
    destructive: v.boolean(),
    requiresManualApproval: v.boolean(),
    affectedTargets: changeListSchema(
      v.strictObject({ target, title: workspaceTitleSchema, effect }),
    ),
    affectedTargetLanes: changeListSchema(targetLaneSchema),
    createdCount: wholeNumberSchema(0),
    updatedCount: wholeNumberSchema(0),
    deletedCount: wholeNumberSchema(0),
    warnings: impactWarningsSchema,
  });
}

/**
 * Kept apart from the rules below because the preview type is inferred from it, and
 * `impactCountsMatch`, which those rules call, takes that type.
 */
const impactFieldsSchema = impactPreviewFieldsSchema(writingAgentTargetSchema);
export type AgentImpactPreview = RecordOf<typeof impactFieldsSchema>;
export type ImpactTarget = AgentImpactPreview["affectedTargets"][number];

/** What the author reviews before accepting a proposal. */
export const agentImpactPreviewSchema = v.pipe(
  impactFieldsSchema,
  rules((preview, report) => {
    // The size of the set against the length of the list reveals a lane given twice. A lane
    // without an affected target passes here, whereas a book batch demands exactly the same lanes.
    const lanes = new Set(preview.affectedTargetLanes);
    const isCovered = preview.affectedTargets.every(({ target }) =>
      lanes.has(agentTargetLane(target)),
    );
    if (!isCovered || lanes.size !== preview.affectedTargetLanes.length) {
      report(
        ["affectedTargetLanes"],
        "Affected target lanes must uniquely cover affected targets.",
      );
    }
    if (!impactCountsMatch(preview)) report([], "Impact counts do not match targets.");
    // Works in one direction only: a harmless change may still ask for manual approval.
    if (preview.destructive && !preview.requiresManualApproval) {
      report(["requiresManualApproval"], "Destructive impact always requires manual approval.");
    }
  }),
);

/**
 * Leaves `destructive` to the callers, because a book batch also counts emptied documents, which
 * the targets alone don't reveal.
 */
export function impactCountsMatch(preview: AgentImpactPreview): boolean {
  const totals = impactTotals(preview.affectedTargets);
  return (
    preview.createdCount === totals.createdCount &&
    preview.updatedCount === totals.updatedCount &&
    preview.deletedCount === totals.deletedCount
  );
}

/** What follows from the affected targets alone. */
export function impactTotals(affectedTargets: readonly Pick<ImpactTarget, "effect">[]) {
  // The keys are the effect names, so each effect indexes its own counter. One delete, two updates
  // and one invalidate give counts of 0 created, 2 updated and 1 deleted. An invalidate alone
  // gives three zeros and is still destructive.
  const totals = { create: 0, update: 0, delete: 0, invalidate: 0 };
  for (const { effect } of affectedTargets) totals[effect] += 1;
  return {
    destructive: totals.delete + totals.invalidate > 0,
    createdCount: totals.create,
    updatedCount: totals.update,
    deletedCount: totals.delete,
  };
}

/**
 * Cuts warnings to the preview's limits, so that a warning for each of a thousand chapters doesn't
 * fail the change itself.
 */
export function previewWarnings(warnings: readonly string[]): string[] {
  const fitting = warnings.map((warning) => cutText(warning, IMPACT_WARNING_MAX_LENGTH));
  if (fitting.length <= MOST_WARNINGS) return fitting;
  // One place is kept for the closing line. Of 1,200 warnings 999 are shown, and the last line
  // reports the other 201, which makes exactly 1,000.
  const shown = fitting.slice(0, MOST_WARNINGS - 1);
  return [...shown, `另有 ${fitting.length - shown.length} 条提示未列出。`];
}

/** The objects that an operation names; a continuity commit names them through its writes. */
export function operationTargets(operation: AgentProposalOperation): readonly WritingAgentTarget[] {
  // An empty list here does not mean that nothing changes; callers who need the affected files
  // must look at the document writes too.
  if (operation.kind === "continuity-commit") return [];
  return operation.kind === "delete"
    ? [operation.target, ...operation.cascadeTargets]
    : [operation.target];
}
