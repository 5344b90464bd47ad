/*
 * Defines a batch that carries the indexes before and after a change, and checks that its parts
 * tell one story. Validation compares identities and revisions first, then each operation and
 * document write with the two indexes, and finally the impact preview. A continuity commit has a
 * path of its own, because it must also agree with its ledger record, the chapters it covers and
 * the texts it writes. Problems are reported as issues with a path, so one pass can find several.
 */
import * as v from "valibot";
import { agentTargetLane } from "@/domain/agent/targets";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { sameEntries } from "@/domain/core/lists/in-order";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  longLedgerCommitChapterIds,
  longLedgerCommitCheckpointChapterId,
} from "@/domain/novels/ledger/commits";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { longWorkspaceImpactPreviewSchema, validateLongWorkspaceImpact } from "./impact-preview";
import { type LongTarget, targetsIn } from "./novel-targets";
import {
  type ContinuityCommitOperation,
  checkpointDocuments,
  type LongWorkspaceDocumentWrite,
  longWorkspaceDocumentWriteSchema,
  longWorkspaceOperationSchema,
  primaryLane,
  validateLongOperationLanes,
} from "./operations";

// A batch holds these whichever way it keeps the two indexes.
export const batchIdentityEntries = {
  id: prefixedWorkspaceIdSchema("batch"),
  projectId: prefixedWorkspaceIdSchema("longbook"),
  baseIndexRevision: workspaceTimestampSchema,
};
/**
 * At least one operation is required, but `documentWrites` may be empty, because a change can
 * concern the index alone.
 */
export const batchChangeEntries = {
  operations: v.pipe(v.array(longWorkspaceOperationSchema), v.minLength(1), v.maxLength(100_000)),
  documentWrites: v.pipe(v.array(longWorkspaceDocumentWriteSchema), v.maxLength(100_000)),
  impactPreview: longWorkspaceImpactPreviewSchema,
  createdAt: workspaceTimestampSchema,
};

const batchFieldsSchema = v.strictObject({
  schemaVersion: v.literal(1),
  ...batchIdentityEntries,
  baseIndex: canonicalLongWorkspaceIndexSchema,
  resultIndex: canonicalLongWorkspaceIndexSchema,
  ...batchChangeEntries,
});

/** One change that an agent proposes to a novel, complete in itself. */
export const longWorkspaceOperationBatchSchema = v.pipe(
  batchFieldsSchema,
  rules((batch, addIssue) => validateBatch(batch, addIssue)),
);
/**
 * Taken from the plain fields, since `validateBatch` needs this type and is itself called by the
 * full schema.
 */
export type LongWorkspaceOperationBatch = RecordOf<typeof batchFieldsSchema>;

function validateBatch(batch: LongWorkspaceOperationBatch, addIssue: ReportIssue): void {
  const { projectId, baseIndex, resultIndex, operations } = batch;
  if (baseIndex.bookId !== projectId || resultIndex.bookId !== projectId) {
    addIssue(["projectId"], "Batch/book mismatch.");
  }
  // An index's `updatedAt` serves as its revision, so the batch's own copy of the base revision
  // must equal it.
  if (batch.baseIndexRevision !== baseIndex.updatedAt) {
    addIssue(["baseIndexRevision"], "Base revision mismatch.");
  }
  if (resultIndex.updatedAt === baseIndex.updatedAt) {
    addIssue(["resultIndex", "updatedAt"], "Result revision must advance.");
  }
  validateLongOperationLanes(operations, addIssue);

  // One test per index is shared by all the checks below, so each id table is built at most once
  // per index.
  const inBase = targetsIn(baseIndex);
  const inResult = targetsIn(resultIndex);
  operations.forEach((operation, i) => {
    if (operation.kind === "continuity-commit") {
      validateContinuityCommit(batch, operation, i, inBase, addIssue);
      return;
    }
    const { kind, target } = operation;
    // A create must be absent from the base and present in the result, a delete the reverse, and
    // an edit present in both. For an edit both right-hand sides are true, so a target missing
    // from either index is refused.
    if (inBase(target) !== (kind !== "create") || inResult(target) !== (kind !== "delete")) {
      addIssue(["operations", i], "Operation does not match index change.");
    }
    if (kind === "delete" && operation.cascadeTargets.some(inResult)) {
      addIssue(["operations", i, "cascadeTargets"], "Cascade target remains in result index.");
    }
  });
  batch.documentWrites.forEach(({ target }, i) => {
    // Checked against the result, so a document of a newly created object passes and one of a
    // deleted object does not.
    if (!inResult(target)) {
      addIssue(["documentWrites", i], "Written target is absent from result index.");
    }
  });
  validateLongWorkspaceImpact(batch, addIssue);
}

function validateContinuityCommit(
  batch: LongWorkspaceOperationBatch,
  operation: ContinuityCommitOperation,
  position: number,
  inBase: (target: LongTarget) => boolean,
  addIssue: ReportIssue,
): void {
  const { commitId, chapterIds, checkpointChapterId, ledgerRecord: record } = operation;
  const { baseIndex, resultIndex } = batch;
  // The commit has to appear with this change: no entry of the base ledger may have its id, and
  // one of the result must.
  const isNew = baseIndex.ledger.commits.every(({ id }) => id !== commitId);
  const commit = resultIndex.ledger.commits.find(({ id }) => id === commitId);
  if (!isNew || !commit || !matchesItsRecord(operation, batch.id)) {
    addIssue(["operations", position], "Continuity identity or ledger transition mismatch.");
    // The checks below read `commit`, which may be undefined here, and would only repeat the
    // mismatch.
    return;
  }

  // Takes the beats of every change in the record, whatever their new status. `matchesItsRecord`
  // compares a narrower list, those that end up as committed.
  const decidedBeatIds = record.foreshadowingBeatChanges.map(({ beatId }) => beatId);
  if (
    longLedgerCommitCheckpointChapterId(commit) !== checkpointChapterId ||
    !sameEntries(longLedgerCommitChapterIds(commit), chapterIds) ||
    !sameEntries(commit.foreshadowingBeatIds, decidedBeatIds) ||
    commit.sequence !== record.sequence ||
    commit.committedAt !== record.committedAt ||
    resultIndex.ledger.committedThroughChapterId !== record.committedThroughChapterId
  ) {
    addIssue(["resultIndex", "ledger"], "Result ledger does not match the continuity record.");
  }

  // Chapter files point back to their commit by `commitId`. Each chapter that the operation names
  // must do so in the result, or ledger and chapters would disagree.
  const recorded = new Set(
    resultIndex.chapters.flatMap((files) =>
      files.commitId === commitId ? [files.chapterCardId] : [],
    ),
  );
  if (!chapterIds.every((id) => recorded.has(id))) {
    addIssue(["resultIndex", "chapters"], "Committed chapters must reference the new commit.");
  }

  if (!writesMatchCheckpoint(batch, operation, inBase)) {
    addIssue(
      ["documentWrites"],
      "Continuity writes must match checkpoint outputs or an explicit accompanying operation.",
    );
  }
}

/**
 * The operation repeats facts that its record and checkpoint outputs also hold, and all copies
 * must agree. The checkpoint is the last chapter: for chapters 3 and 4 it is 4. A record without
 * `chapterCardIds` covers the single chapter in `chapterCardId`.
 */
function matchesItsRecord(operation: ContinuityCommitOperation, batchId: string): boolean {
  const { checkpointChapterId, chapterIds, ledgerRecord: record } = operation;
  const committedBeatIds = record.foreshadowingBeatChanges
    .filter(({ after }) => after.status === "committed")
    .map(({ beatId }) => beatId);
  return (
    operation.batchId === batchId &&
    operation.commitId === record.id &&
    checkpointChapterId === chapterIds.at(-1) &&
    checkpointChapterId === operation.checkpointOutputs.checkpointChapterId &&
    sameEntries(chapterIds, record.chapterCardIds ?? [record.chapterCardId]) &&
    sameEntries(operation.verifiedForeshadowBeatIds, committedBeatIds)
  );
}

/** A commit writes its checkpoint, and nothing else unless another operation asks for it. */
function writesMatchCheckpoint(
  { operations, documentWrites }: LongWorkspaceOperationBatch,
  commit: ContinuityCommitOperation,
  inBase: (target: LongTarget) => boolean,
): boolean {
  // Keyed by lane, so if two writes share one, the later text is the one compared.
  const written = new Map(
    documentWrites.map(({ targetLane, finalContent }) => [targetLane, finalContent]),
  );
  const expected = new Map(
    checkpointDocuments(commit).map(({ target, content }) => [agentTargetLane(target), content]),
  );

  const changedLanes = new Set<string>();
  const createdObjects = new Set<string>();
  // An edit permits a write to its own lane only, whereas a create permits the documents of the
  // new object. Commits and deletes permit no extra writes.
  for (const operation of operations) {
    if (operation.kind === "continuity-commit" || operation.kind === "delete") continue;
    changedLanes.add(primaryLane(operation));
    if (operation.kind === "create") createdObjects.add(objectKey(operation.target));
  }
  // The object key ignores which document is meant, so `inBase` keeps a create from covering a
  // document that the base already has.
  const accompanies = ({ target, targetLane }: LongWorkspaceDocumentWrite) =>
    changedLanes.has(targetLane) || (createdObjects.has(objectKey(target)) && !inBase(target));

  // Both directions are needed. The first refuses a write that nobody accounts for, the second a
  // checkpoint document that is missing or has another text; a missing lane gives undefined, which
  // equals no content.
  return (
    documentWrites.every((write) => expected.has(write.targetLane) || accompanies(write)) &&
    [...expected].every(([lane, content]) => written.get(lane) === content)
  );
}

/** A new object may have several documents, each with a lane of its own. */
function objectKey({ kind, id }: LongTarget): string {
  return `${kind}:${id}`;
}
