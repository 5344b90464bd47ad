/*
 * Checks that a batch of operations and document writes tells the same story as the manifests
 * before and after it, for works that are not long ones. The field schema fixes the shape of the
 * data, and three validators then compare the fields with one another. Targets are compared by
 * their lane, a string derived from the target, and existence is read from the manifests through
 * one shared lookup. Mismatches are reported at the path of the field concerned, and no validator
 * stops the next one, so one pass can yield several issues.
 */
import * as v from "valibot";
import {
  agentTargetLane,
  type WritingAgentTarget,
  writingAgentTargetSchema,
} from "@/domain/agent/targets";
import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules, type Schema } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  changeListSchema,
  documentWriteFieldsSchema,
  impactCountsMatch,
  impactPreviewFieldsSchema,
  objectOperationSchemas,
  operationTargets,
} from "./changes";

export type BookTarget = Exclude<WritingAgentTarget, { readonly workspaceType: "long" }>;

export function isBookTarget(target: WritingAgentTarget): target is BookTarget {
  return target.workspaceType !== "long";
}

/**
 * The guard also narrows the output type, which lets the validators below hand targets to
 * `bookTargetExists` without a cast.
 */
const bookTargetSchema: Schema<BookTarget> = v.pipe(
  writingAgentTargetSchema as Schema<WritingAgentTarget>,
  v.guard(isBookTarget, "Expected a short-form or screenplay target."),
);

const bookDocumentWriteSchema = v.pipe(
  documentWriteFieldsSchema(bookTargetSchema),
  rules(({ target, targetLane, baseRevision, beforeContent }, report) => {
    if (targetLane !== agentTargetLane(target)) report(["targetLane"], "Target lane mismatch.");
    // Both null means a new document, both set means a replacement. An empty string counts as
    // previous content: a null revision with "" gives true !== false and is reported.
    if ((baseRevision === null) !== (beforeContent === null)) {
      report(["beforeContent"], "Create/base mismatch.");
    }
  }),
);

/**
 * Unknown keys are refused. At least one operation is required, while the list of writes may be
 * empty.
 */
const batchFieldsSchema = v.strictObject({
  schemaVersion: v.literal(1),
  id: prefixedWorkspaceIdSchema("batch"),
  projectId: v.union([prefixedWorkspaceIdSchema("book"), prefixedWorkspaceIdSchema("script")]),
  workspaceType: v.picklist(["short", "script"]),
  baseManifestRevision: wholeNumberSchema(0),
  baseManifest: bookProjectManifestSchema,
  resultManifest: bookProjectManifestSchema,
  operations: v.pipe(
    changeListSchema(v.variant("kind", objectOperationSchemas(bookTargetSchema))),
    v.minLength(1),
  ),
  documentWrites: changeListSchema(bookDocumentWriteSchema),
  impactPreview: impactPreviewFieldsSchema(bookTargetSchema),
  createdAt: workspaceTimestampSchema,
});
export type BookWorkspaceOperationBatch = RecordOf<typeof batchFieldsSchema>;
export type BookOperation = BookWorkspaceOperationBatch["operations"][number];
export type BookDocumentWrite = BookWorkspaceOperationBatch["documentWrites"][number];

/**
 * A change of a short story or script. Its rules prove that operations, writes and impact agree with
 * the two manifests, so a valid batch can be applied without looking at anything else.
 */
export const bookWorkspaceOperationBatchSchema = v.pipe(
  batchFieldsSchema,
  rules((batch, report) => {
    validateManifests(batch, report);
    validateOperations(batch, report);
    validateImpact(batch, report);
  }),
);

/**
 * Every kind is handled without a default, so under strict null checks a kind added to
 * `BookTarget` stops this from compiling until it gets a case.
 */
export function bookTargetExists(manifest: BookProjectManifest, target: BookTarget): boolean {
  if (target.workspaceType !== manifest.bookType) return false;
  const isTarget = ({ id }: { readonly id: string }) => id === target.id;
  switch (target.kind) {
    // These have no entry to look up: each work of the right type has them, so an operation that
    // creates or deletes one can't pass `validateOperations`.
    case "character_overview":
    case "draft":
      return true;
    case "character": {
      // Only the list format has items to search; with another format, no single character exists
      // as a target.
      const characters = manifest.characterStructure;
      return characters.format === "list" && characters.items.some(isTarget);
    }
    case "plot_stage":
      return manifest.plotStages.some(isTarget);
    case "draft_section":
      return manifest.draft.sections.some(isTarget);
  }
}

function validateManifests(batch: BookWorkspaceOperationBatch, report: ReportIssue): void {
  const { baseManifest: base, resultManifest: result } = batch;
  const isOfBatch = ({ id, bookType }: BookProjectManifest) =>
    id === batch.projectId && bookType === batch.workspaceType;
  if (!isOfBatch(base) || !isOfBatch(result)) {
    report(["projectId"], "Batch/manifest identity mismatch.");
  }
  if (batch.baseManifestRevision !== base.revision) {
    report(["baseManifestRevision"], "Base revision mismatch.");
  }
  // Both the revision and the time must rise. Going from revision 4 to 4 is reported, even with a
  // later time.
  if (result.revision <= base.revision || result.updatedAt <= base.updatedAt) {
    report(["resultManifest"], "Result manifest must advance.");
  }
}

function validateOperations(batch: BookWorkspaceOperationBatch, report: ReportIssue): void {
  const { operations, documentWrites, baseManifest, resultManifest } = batch;
  const remains = (target: BookTarget) => bookTargetExists(resultManifest, target);
  // Only the main targets count here, so creating and editing one object in the same batch is
  // refused; cascade targets are left out of this test.
  if (!areDistinct(operations.map(({ target }) => agentTargetLane(target)))) {
    report(["operations"], "Each primary lane may change once.");
  }
  operations.forEach((operation, at) => {
    const { kind, target } = operation;
    const existed = bookTargetExists(baseManifest, target);
    // A create needs absent then present, an edit present twice, a delete present then absent.
    // Creating something that is already there gives existed = true against false, and is
    // reported.
    if (existed !== (kind !== "create") || remains(target) !== (kind !== "delete")) {
      report(["operations", at], "Operation does not match manifest change.");
    }
    // Tests `operation.kind` rather than the destructured `kind`, since only that narrows
    // `operation` to the member with `cascadeTargets`.
    if (operation.kind === "delete" && operation.cascadeTargets.some(remains)) {
      report(["operations", at, "cascadeTargets"], "Cascade target remains in result manifest.");
    }
  });
  documentWrites.forEach(({ target }, at) => {
    if (!remains(target)) {
      report(["documentWrites", at], "Written target is absent from result manifest.");
    }
  });
}

/**
 * No operation maps to "invalidate", so a book preview that shows this effect fails the comparison
 * below.
 */
const EFFECT_OF = { create: "create", edit: "update", delete: "delete" } as const;

function validateImpact(batch: BookWorkspaceOperationBatch, report: ReportIssue): void {
  const { impactPreview: preview } = batch;
  const count = preview.affectedTargets.length;
  // Keyed by lane, so an object that is deleted by its own operation and also named in another's
  // cascade is expected once, not twice.
  const expected = new Map(
    batch.operations.flatMap((operation) =>
      operationTargets(operation).map((target) => [
        agentTargetLane(target),
        EFFECT_OF[operation.kind],
      ]),
    ),
  );
  const shown = new Map(
    preview.affectedTargets.map(({ target, effect }) => [agentTargetLane(target), effect]),
  );
  // Equal size together with a match for each expected lane rules out extra targets as well as
  // absent ones.
  if (
    count !== expected.size ||
    [...expected].some(([lane, effect]) => shown.get(lane) !== effect)
  ) {
    report(["impactPreview"], "Impact does not match operations.");
  }

  const lanes = new Set(preview.affectedTargetLanes);
  // Two targets on one lane collapse in the map: `shown.size` is 1 against a count of 2.
  if (
    shown.size !== count ||
    lanes.size !== count ||
    [...shown.keys()].some((lane) => !lanes.has(lane))
  ) {
    report(["impactPreview"], "Impact lanes mismatch.");
  }

  // Emptying a text loses work just as a deletion does, so it makes the batch destructive even
  // when `deletedCount` is 0. The count itself is verified just below.
  const destructive = preview.deletedCount > 0 || batch.documentWrites.some(clearsDocument);
  if (
    !impactCountsMatch(preview) ||
    preview.destructive !== destructive ||
    (destructive && !preview.requiresManualApproval)
  ) {
    report(["impactPreview"], "Book impact counts mismatch.");
  }
}

/**
 * A new document with empty text doesn't count, as it replaces nothing. The match is exact: a text
 * reduced to a single space is not cleared.
 */
export function clearsDocument({ beforeContent, finalContent }: BookDocumentWrite): boolean {
  return beforeContent !== null && finalContent === "";
}
