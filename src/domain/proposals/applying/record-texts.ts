import type { BookProjectManifest } from "@/domain/books/manifest";
import { byId } from "@/domain/core/lists/by-id";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";

// Some texts lie in the manifest or the index, where a merge lets the proposal's value win.

/** Whether the batch replaces a plot stage's description that has changed since staging. */
export function replacesNewerBookRecordText(
  { baseManifest, resultManifest }: BookWorkspaceOperationBatch,
  current: BookProjectManifest,
): boolean {
  const [planned, stored] = [byId(baseManifest.plotStages), byId(current.plotStages)];
  return resultManifest.plotStages.some(({ id, description }) =>
    replacesNewer(planned.get(id)?.description, description, stored.get(id)?.description),
  );
}

/** The same for the text of a novel's index record. The batch's targets must still exist. */
export function replacesNewerLongRecordText(
  batch: DurableLongOperationBatch,
  current: LongWorkspaceIndex,
): boolean {
  const { base, result } = longProposalIndexViews(batch);
  return batch.operations.some((operation) => {
    if (operation.kind !== "edit" || !isLongRecordTarget(operation.target)) return false;
    const textIn = (index: LongWorkspaceIndex) => longRecordContent(index, operation.target);
    return replacesNewer(textIn(base), textIn(result), textIn(current));
  });
}

function replacesNewer(base: string | undefined, result: string, current: string | undefined) {
  return result !== base && current !== base && current !== result;
}
