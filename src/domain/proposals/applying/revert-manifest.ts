import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import type { BookWorkspaceOperationBatch } from "@/domain/proposals/book-batch";
import { revertedStructure } from "./revert-changes";

/** The manifest without an applied batch, or null when what the batch changed has changed since. */
export function revertedBookManifest(
  { baseManifest: before, resultManifest: after }: BookWorkspaceOperationBatch,
  current: BookProjectManifest,
  updatedAt: string,
): BookProjectManifest | null {
  const changes = { before, after };
  const reverted = revertedStructure(bookProjectManifestSchema, changes, current, updatedAt);
  return reverted && { ...reverted, revision: current.revision + 1, updatedAt };
}
