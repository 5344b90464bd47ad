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
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";

/** The most operations, writes or targets in one proposal. */
export const MAX_PROPOSAL_CHANGES = 10_000;

export function changeListSchema<S extends v.GenericSchema>(item: S) {
  return v.pipe(v.array(item), v.maxLength(MAX_PROPOSAL_CHANGES));
}

/** Create, edit and delete, for a proposal's targets or for the narrower ones of a batch. */
export function objectOperationSchemas<T extends WritingAgentTarget>(target: Schema<T>) {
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

export function impactPreviewFieldsSchema<T extends WritingAgentTarget>(target: Schema<T>) {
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
    warnings: v.pipe(v.array(trimmedTextSchema(1, 2000)), v.maxLength(1000)),
  });
}

const impactFieldsSchema = impactPreviewFieldsSchema(writingAgentTargetSchema);
export type AgentImpactPreview = RecordOf<typeof impactFieldsSchema>;
export type ImpactTarget = AgentImpactPreview["affectedTargets"][number];

/** What the author reviews before accepting a proposal. */
export const agentImpactPreviewSchema = v.pipe(
  impactFieldsSchema,
  rules((preview, report) => {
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
    if (preview.destructive && !preview.requiresManualApproval) {
      report(["requiresManualApproval"], "Destructive impact always requires manual approval.");
    }
  }),
);

export function impactCountsMatch(preview: AgentImpactPreview): boolean {
  const count = (effect: ImpactTarget["effect"]) =>
    preview.affectedTargets.filter((affected) => affected.effect === effect).length;
  return (
    preview.createdCount === count("create") &&
    preview.updatedCount === count("update") &&
    preview.deletedCount === count("delete")
  );
}

/** The objects that an operation names; a continuity commit names them through its writes. */
export function operationTargets(operation: AgentProposalOperation): readonly WritingAgentTarget[] {
  if (operation.kind === "continuity-commit") return [];
  return operation.kind === "delete"
    ? [operation.target, ...operation.cascadeTargets]
    : [operation.target];
}
