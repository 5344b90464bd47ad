import { byId } from "@/domain/core/lists/by-id";
import { cutText } from "@/domain/core/text/cut-text";
import { mergeChange } from "@/domain/core/text/merge-change";
import { oneLine } from "@/domain/core/text/one-line";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import {
  isLongRecordTarget,
  longRecordContent,
  setLongRecordContent,
} from "@/domain/novels/index-records/records";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";

// Some texts lie in the manifest or the index, where re-basing lets the proposal's value win whole.

interface MergedRecords<Batch> {
  readonly batch: Batch;
  /** Whether a text has changed in the very lines that the proposal changes. */
  readonly collides: boolean;
}

/**
 * Carries a stored batch's changes of plot stages' descriptions over to those of `batch`'s base. A
 * card shows no descriptions, so a collision comes with a sentence that tells what would be replaced.
 */
export function mergeBookRecordTexts(
  stored: BookWorkspaceOperationBatch,
  batch: BookWorkspaceOperationBatch,
): MergedRecords<BookWorkspaceOperationBatch> & { readonly explanation: string } {
  const planned = byId(stored.baseManifest.plotStages);
  const wanted = byId(stored.resultManifest.plotStages);
  const current = byId(batch.baseManifest.plotStages);
  const collisions: string[] = [];
  const plotStages = changeEach(batch.resultManifest.plotStages, (stage) => {
    const before = planned.get(stage.id)?.description;
    const after = wanted.get(stage.id)?.description;
    const now = current.get(stage.id)?.description;
    if (before === undefined || after === undefined || now === undefined || before === after) {
      return stage;
    }
    const { text, collides } = mergeChange(before, after, now);
    if (collides) {
      const [old, next] = [now, text].map((description) => cutText(oneLine(description), 800));
      collisions.push(`「${stage.title}」现在的说明“${old}”将改为“${next}”。`);
    }
    return withValues(stage, { description: text });
  });
  return {
    batch: { ...batch, resultManifest: { ...batch.resultManifest, plotStages } },
    collides: collisions.length > 0,
    explanation: cutText(collisions.join(""), 2000),
  };
}

/** The same for the texts of a novel's index records. */
export function mergeLongRecordTexts(
  stored: DurableLongOperationBatch,
  batch: LongWorkspaceOperationBatch,
): MergedRecords<LongWorkspaceOperationBatch> {
  const { base, result } = longProposalIndexViews(stored);
  let { resultIndex } = batch;
  let collides = false;
  for (const operation of batch.operations) {
    if (operation.kind !== "edit" || !isLongRecordTarget(operation.target)) continue;
    const { target } = operation;
    const before = longRecordContent(base, target);
    const current = longRecordContent(batch.baseIndex, target);
    const after = longRecordContent(result, target);
    if (before === after || before === current) continue;
    const merged = mergeChange(before, after, current);
    collides ||= merged.collides;
    resultIndex = setLongRecordContent(resultIndex, target, merged.text);
  }
  return { batch: { ...batch, resultIndex }, collides };
}
