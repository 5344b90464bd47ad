import { type BookProjectManifest, bookFileReferences } from "@/domain/books/manifest";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { AgentProposal } from "@/domain/proposals/proposal";

// A proposal records the revision of every text that it removes among its base revisions, so that
// accepting it can tell whether the author has typed there since. Empty texts get no entry.

export interface WorkFile {
  readonly id: string;
  readonly path: string;
}

export type ProposalBatches = Pick<AgentProposal, "bookOperationBatch" | "longOperationBatch">;

/** Named after the file, since a delete also removes files that none of its targets names. */
export function removedTextLane({ id }: WorkFile): string {
  return `removed:${id}`;
}

/** The other files are ledger records, which only the app writes. */
export function isTextFile({ path }: Pick<WorkFile, "path">): boolean {
  return path.endsWith(".md");
}

/** The files that a proposal removes from the work as it was planned. */
export function removedFilesOf(batches: ProposalBatches): readonly WorkFile[] {
  const { bookOperationBatch: book, longOperationBatch: long } = batches;
  if (book) return removedBookFiles(book.baseManifest, book.resultManifest);
  if (!long) return [];
  const { base, result } = longProposalIndexViews(long);
  return filesMissingFrom(
    collectLongWorkspaceFileReferences(result),
    collectLongWorkspaceFileReferences(base),
  );
}

function removedBookFiles(base: BookProjectManifest, result: BookProjectManifest) {
  return filesMissingFrom(bookFileReferences(result), bookFileReferences(base));
}

/** Each path once. */
export function filesMissingFrom(
  kept: readonly Pick<WorkFile, "path">[],
  before: readonly WorkFile[],
): readonly WorkFile[] {
  const keptPaths = new Set(kept.map(({ path }) => path));
  const missing = before.filter(({ path }) => !keptPaths.has(path));
  return [...new Map(missing.map((file) => [file.path, file])).values()];
}
