import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { sameEntries } from "@/domain/core/lists/in-order";
import { type Schema, safeParse } from "@/domain/core/schema";
import { withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import type { DurableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import {
  type LongWorkspaceOperationBatch,
  longWorkspaceOperationBatchSchema,
} from "@/domain/proposals/batches/operation-batch";
import {
  type BookDocumentWrite,
  type BookWorkspaceOperationBatch,
  bookWorkspaceOperationBatchSchema,
} from "@/domain/proposals/book-batch";
import { applyLongDocumentWriteFacts } from "@/domain/proposals/planning/long/document-facts";
import {
  applyProposalSnapshotChanges,
  ProposalTargetChangedError,
} from "@/domain/proposals/planning/merge/snapshot-changes";

/** A stored batch as it applies to the manifest of today, with all that has changed since staging. */
export function currentBookProposalBatch(
  batch: BookWorkspaceOperationBatch,
  current: BookProjectManifest,
  now: string,
): BookWorkspaceOperationBatch {
  const updatedAt = nextLongRevision(current.updatedAt, now);
  const merged = parseOrConflict(
    bookProjectManifestSchema,
    applyProposalSnapshotChanges(batch.baseManifest, batch.resultManifest, current, updatedAt),
  );
  return parseOrConflict(bookWorkspaceOperationBatchSchema, {
    ...batch,
    baseManifest: current,
    baseManifestRevision: current.revision,
    resultManifest: {
      ...merged,
      plotStages: withWrittenStagesShown(merged.plotStages, batch.documentWrites),
      revision: current.revision + 1,
      updatedAt,
    },
  });
}

/** The drawer leaves out closed stages, and the author has to find the text that they accept. */
function withWrittenStagesShown(
  stages: BookProjectManifest["plotStages"],
  writes: readonly BookDocumentWrite[],
) {
  const written = new Set(
    writes.flatMap(({ target, finalContent }) =>
      target.kind === "plot_stage" && finalContent.trim() !== "" ? [target.id] : [],
    ),
  );
  return changeEach(stages, (stage) =>
    written.has(stage.id) ? withValues(stage, { enabled: true }) : stage,
  );
}

/** The same for a novel. The batch comes back with both indexes whole. */
export function currentLongProposalBatch(
  batch: DurableLongOperationBatch,
  current: LongWorkspaceIndex,
  now: string,
): LongWorkspaceOperationBatch {
  const { baseIndexFragment, resultIndexFragment, resultIndexRevision: _, ...kept } = batch;
  const updatedAt = nextLongRevision(current.updatedAt, now);
  const changed = applyProposalSnapshotChanges(
    baseIndexFragment,
    resultIndexFragment,
    current,
    updatedAt,
  );
  const merged = parseOrConflict(
    canonicalLongWorkspaceIndexSchema,
    // The merge keeps the shape of the current index; the schema checks what it holds.
    withRecordedThrough(changed as LongWorkspaceIndex),
  );
  return parseOrConflict(longWorkspaceOperationBatchSchema, {
    ...kept,
    schemaVersion: 1,
    baseIndexRevision: current.updatedAt,
    baseIndex: current,
    resultIndex: applyLongDocumentWriteFacts(
      { ...merged, updatedAt },
      batch.documentWrites,
      updatedAt,
    ),
  });
}

/** The batch with its writes merged with newer texts, and with what the index says of them. */
export function withLongDocumentWrites(
  batch: LongWorkspaceOperationBatch,
  documentWrites: LongWorkspaceOperationBatch["documentWrites"],
): LongWorkspaceOperationBatch {
  if (sameEntries(batch.documentWrites, documentWrites)) return batch;
  const { resultIndex } = batch;
  return {
    ...batch,
    documentWrites,
    resultIndex: applyLongDocumentWriteFacts(resultIndex, documentWrites, resultIndex.updatedAt),
  };
}

function parseOrConflict<T>(schema: Schema<T>, value: unknown): T {
  const result = safeParse(schema, value);
  if (!result.success) throw new ProposalTargetChangedError();
  return result.output;
}
