/*
 * Plans one agent intent in three steps: a planner chosen by tool computes the changed index, the
 * facts of the written documents are applied to it, and the validated result is compared with the
 * base in a batch. Deletes can also invalidate ledger commits, which end up as a warning on the
 * batch. Edits are handled here, since new text may belong either in the index or in a file.
 * Nothing is saved; a refusal is a thrown error.
 */
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { safeParse } from "@/domain/core/schema";
import type { LongLedgerProjections } from "@/domain/novels/changes/chapter-deletion";
import {
  UnchangedVolumeChapterOrder,
  withRecordedThrough,
} from "@/domain/novels/changes/chapter-order";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import {
  applyLongPublicMeta,
  type LongMetadataEdit,
} from "@/domain/novels/index-records/public-meta";
import { isLongRecordTarget, setLongRecordContent } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { planLongWorkspaceOperationBatchV1 } from "@/domain/proposals/batches/batch-planning";
import { droppedCommitsWarning } from "@/domain/proposals/batches/impact-preview";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { LongWorkspaceDocumentWrite } from "@/domain/proposals/batches/operations";
import { previewWarnings } from "@/domain/proposals/changes";
import type { PlanningContext } from "@/domain/proposals/planning/context";
import type { LongChange } from "./change";
import { planLongEntityCreate } from "./create/entity-form";
import { planLongPublicCreate } from "./create/public-form";
import { planLongDelete } from "./delete";
import { applyLongDocumentWriteFacts } from "./document-facts";
import { applyLongMetadata } from "./metadata";

export interface LongPlanningContext extends PlanningContext {
  /** Only deletes use them. */
  readonly ledgerProjections?: LongLedgerProjections;
}

/** Turns one create, edit or delete in a novel into a validated batch with one operation. */
export function planAgentLongOperation(
  projectId: string,
  baseIndex: LongWorkspaceIndex,
  intent: ToolIntentOf<"create" | "edit" | "delete">,
  preparedWrites: readonly LongWorkspaceDocumentWrite[],
  { createId, now, ledgerProjections = new Map() }: LongPlanningContext,
): LongWorkspaceOperationBatch {
  // One time serves the new objects, the document facts, the index and the batch, so they agree.
  // It is derived from the base's own time as well as the clock, and so moves on even when the
  // clock doesn't.
  const time = nextLongRevision(baseIndex.updatedAt, now());
  const planChange = (): LongChange => {
    if (intent.tool === "edit") return planLongEdit(baseIndex, intent, preparedWrites);
    if (intent.tool === "delete") return planLongDelete(baseIndex, intent, ledgerProjections);
    // "long_object" carries its fields as public metadata; the other entities have a form of their
    // own.
    return intent.entity === "long_object"
      ? planLongPublicCreate(baseIndex, intent, time)
      : planLongEntityCreate(baseIndex, intent, time);
  };
  const change = planChange();
  // A change may leave out both lists, which then count as empty.
  const { operation, documentWrites, invalidatedTargets = [], invalidatedCommitIds = [] } = change;
  // Must come before validation, so that the index being checked already reflects the texts
  // written with it.
  const written = applyLongDocumentWriteFacts(change.index, documentWrites, time);
  const batch = planLongWorkspaceOperationBatchV1({
    id: createId("batch"),
    projectId,
    baseIndex,
    resultIndex: validResult({ ...written, updatedAt: time }),
    operations: [operation],
    documentWrites,
    invalidatedTargets,
    summary: intent.summary,
    createdAt: time,
  });
  if (invalidatedCommitIds.length === 0) return batch;
  return withWarnings(batch, [droppedCommitsWarning(invalidatedCommitIds)]);
}

/** A new chapter in a volume that the ledger has passed ends the unbroken run of recorded ones. */
function validResult(index: LongWorkspaceIndex): LongWorkspaceIndex {
  // The end of the recorded run is computed anew first, because the old value may no longer hold
  // after the change.
  const result = safeParse(canonicalLongWorkspaceIndexSchema, withRecordedThrough(index));
  if (result.success) return result.output;
  const { issues } = result.error;
  // An issue anywhere under the ledger, or on a `commitId` field elsewhere, means that the change
  // touches recorded chapters. One such issue is enough to replace the schema's error with the
  // readable message; otherwise that error is thrown as it is.
  const contradictsLedger = issues.some(
    ({ path }) => path[0] === "ledger" || path.at(-1) === "commitId",
  );
  throw contradictsLedger ? new Error(RECORDED_CHAPTER_MESSAGE) : result.error;
}

const RECORDED_CHAPTER_MESSAGE =
  "未修改：这会改变已写入连续性账本的章节。其中的叙事落点和伏笔触点已随归档确定，不能新增、移入或移出；请改用尚未归档的章节，或只修改它们的文字说明。";

/** The batch with further warnings behind its own, each text once. */
export function withWarnings(
  batch: LongWorkspaceOperationBatch,
  further: readonly string[],
): LongWorkspaceOperationBatch {
  // The Set keeps the first occurrence of a text, so a repeated warning stays at its earlier
  // place.
  const warnings = previewWarnings([...new Set([...batch.impactPreview.warnings, ...further])]);
  return { ...batch, impactPreview: { ...batch.impactPreview, warnings } };
}

function planLongEdit(
  baseIndex: LongWorkspaceIndex,
  intent: ToolIntentOf<"edit">,
  writes: readonly LongWorkspaceDocumentWrite[],
): LongChange {
  const { target } = intent;
  if (target.workspaceType !== "long") throw new Error("Expected a long edit target.");
  // The text of an index record goes into the index, and no file is written.
  const isRecord = isLongRecordTarget(target);
  // With several writes the last one counts; without any, this is undefined and the index keeps
  // its text.
  const text = writes.at(-1)?.finalContent;
  const written =
    isRecord && text !== undefined ? setLongRecordContent(baseIndex, target, text) : baseIndex;
  // Works on the index that already holds the new text, so text and metadata arrive in one result.
  const { index, changedFields } = editMetadata(written, target, intent);
  return {
    index,
    operation: { kind: "edit", target, changedFields },
    documentWrites: isRecord ? [] : writes,
  };
}

function editMetadata(
  index: LongWorkspaceIndex,
  target: LongTarget,
  { longMeta, change }: ToolIntentOf<"edit">,
): LongMetadataEdit {
  // With metadata alone, a chapter order that changes nothing is an error and reaches the caller.
  if (change.mode === "metadata") {
    return longMeta
      ? applyLongPublicMeta(index, target, longMeta)
      : applyLongMetadata(index, target, change);
  }
  // The text is changing in any case, so "content" is always reported: an edit of the title as
  // well gives ["title", "content"].
  try {
    if (longMeta) {
      const edit = applyLongPublicMeta(index, target, longMeta);
      return { ...edit, changedFields: [...edit.changedFields, "content"] };
    }
  } catch (failure) {
    // A volume's new text is a change even when the chapter order sent with it is none.
    if (!(failure instanceof UnchangedVolumeChapterOrder)) throw failure;
  }
  // Reached without metadata, or when the chapter order was unchanged. `index` still holds any new
  // record text.
  return { index, changedFields: ["content"] };
}
