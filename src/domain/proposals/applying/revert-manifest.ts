import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import { applyProposalSnapshotChanges } from "@/domain/proposals/planning/merge/snapshot-changes";

/**
 * The manifest without an applied batch, or null when the book's structure has changed since. Times
 * and the revision may differ: every later proposal and undo writes them, whatever it touches.
 */
export function revertedBookManifest(
  { baseManifest, resultManifest }: BookWorkspaceOperationBatch,
  current: BookProjectManifest,
  updatedAt: string,
): BookProjectManifest | null {
  if (!equalBusinessValue(current, resultManifest)) return null;
  const reverted = applyProposalSnapshotChanges(resultManifest, baseManifest, current, updatedAt);
  return {
    ...parse(bookProjectManifestSchema, reverted),
    revision: current.revision + 1,
    updatedAt,
  };
}
