/*
 * Turns a planned batch, which holds the whole index before and after, into a form with just two
 * index fragments, and reads stored batches of either form. Planning results and old stored
 * batches pass through the same reduction, so both end in one validated shape. For display, the
 * fragments are expanded into objects shaped like indexes.
 */
import * as v from "valibot";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import {
  parse,
  type RecordOf,
  type ReportIssue,
  rules,
  SchemaValidationError,
} from "@/domain/core/schema";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { FragmentContext } from "./fragment-context";
import { validateLongWorkspaceImpact } from "./impact-preview";
import {
  longIndexFragmentSchema,
  longIndexFragments,
  longIndexFragmentView,
} from "./index-fragments";
import type { LongTarget } from "./novel-targets";
import {
  batchChangeEntries,
  batchIdentityEntries,
  type LongWorkspaceOperationBatch,
  longWorkspaceOperationBatchSchema,
} from "./operation-batch";
import { validateLongOperationLanes } from "./operations";

/**
 * The version literal lets the variant schema below tell this form from the one with whole
 * indexes.
 */
const durableFieldsSchema = v.strictObject({
  schemaVersion: v.literal(2),
  ...batchIdentityEntries,
  resultIndexRevision: workspaceTimestampSchema,
  baseIndexFragment: longIndexFragmentSchema,
  resultIndexFragment: longIndexFragmentSchema,
  ...batchChangeEntries,
});
export type DurableLongOperationBatch = RecordOf<typeof durableFieldsSchema>;

/** A batch as a proposal keeps it: it grows with the change, and not with the novel. */
const durableLongOperationBatchSchema = v.pipe(
  durableFieldsSchema,
  rules((batch, addIssue) => validateDurableBatch(batch, addIssue)),
);

/**
 * Ties the fragments to the batch around them. Problems are collected rather than thrown, so one
 * parse can report several.
 */
function validateDurableBatch(batch: DurableLongOperationBatch, addIssue: ReportIssue): void {
  const { projectId, baseIndexFragment: base, resultIndexFragment: result } = batch;
  if (base.bookId !== projectId || result.bookId !== projectId) {
    addIssue(["projectId"], "Batch/book mismatch.");
  }
  // Each revision is stored twice, on the batch and as `updatedAt` in its fragment, and the two
  // copies must be equal.
  if (
    base.updatedAt !== batch.baseIndexRevision ||
    result.updatedAt !== batch.resultIndexRevision
  ) {
    addIssue(["baseIndexRevision"], "Fragment revision mismatch.");
  }
  if (batch.resultIndexRevision === batch.baseIndexRevision) {
    addIssue(["resultIndexRevision"], "Result revision must advance.");
  }
  validateLongOperationLanes(batch.operations, addIssue);
  validateLongWorkspaceImpact(batch, addIssue);
}

/** Reduces a planned batch to what a proposal keeps. */
export function durableLongOperationBatch(
  batch: LongWorkspaceOperationBatch,
  neighbours?: FragmentContext,
): DurableLongOperationBatch {
  // Both indexes and the old version number have to go, because the strict schema refuses unknown
  // keys and the new version is set below.
  const { schemaVersion: _, baseIndex, resultIndex, ...kept } = batch;
  const { before, after } = longIndexFragments(
    baseIndex,
    resultIndex,
    targetsOf(batch),
    neighbours,
  );
  // A reduction that breaks the rules above throws here, and the schema for stored batches relies
  // on that.
  return parse(durableLongOperationBatchSchema, {
    ...kept,
    schemaVersion: 2,
    resultIndexRevision: resultIndex.updatedAt,
    baseIndexFragment: before,
    resultIndexFragment: after,
  });
}

/**
 * Gathers what the fragments must be able to show: the targets of operations, the entries that
 * deletions take along, written documents and affected targets. The same target may appear more
 * than once.
 */
function targetsOf({
  operations,
  documentWrites,
  impactPreview,
}: LongWorkspaceOperationBatch): LongTarget[] {
  return [
    ...operations.flatMap((operation) => {
      if (operation.kind === "continuity-commit") return []; // its writes name them
      return operation.kind === "delete"
        ? [operation.target, ...operation.cascadeTargets]
        : [operation.target];
    }),
    ...documentWrites.map(({ target }) => target),
    ...impactPreview.affectedTargets.map(({ target }) => target),
  ];
}

/** The batch of a stored proposal. The oldest ones hold both indexes whole. */
export const storedLongOperationBatchSchema = v.variant("schemaVersion", [
  durableLongOperationBatchSchema,
  v.pipe(
    longWorkspaceOperationBatchSchema,
    v.rawTransform(({ dataset, addIssue, NEVER }) => {
      try {
        return durableLongOperationBatch(dataset.value);
      } catch (failure) {
        // Only a validation failure means that the stored data is unfit, and it becomes an issue
        // of this parse. Other errors are passed on, so a programming mistake is not reported as
        // bad data.
        if (!(failure instanceof SchemaValidationError)) throw failure;
        addIssue({ message: "Legacy long batch cannot be reduced to fragments." });
        return NEVER;
      }
    }),
  ),
]);

/**
 * Lists that a fragment does not carry are empty here, so an entry that is absent from a view may
 * still exist in the novel.
 */
export interface LongProposalIndexViews {
  readonly base: LongWorkspaceIndex;
  readonly result: LongWorkspaceIndex;
}

/** The two fragments of a batch in the shape of whole indexes. Memoized by the batch's identity. */
export const longProposalIndexViews = memoizeWeakly(
  (batch: DurableLongOperationBatch): LongProposalIndexViews => ({
    base: longIndexFragmentView(batch.baseIndexFragment),
    result: longIndexFragmentView(batch.resultIndexFragment),
  }),
);
