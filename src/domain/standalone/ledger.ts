import { longLedgerCommitChapterIds } from "@/domain/novels/ledger/commits";
import type { LongLedgerCommitRecord } from "@/domain/novels/ledger/record";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

/** The chapters that a commit settled, in reading order. */
export function longLedgerRecordChapterIds(record: LongLedgerCommitRecord): string[] {
  const ofBatch = record.schemaVersion === 5 ? record.chapterCardIds : undefined;
  return [...(ofBatch ?? [record.chapterCardId])];
}

/** The chapter after which the settled state holds. */
export function longLedgerRecordCheckpointChapterId(record: LongLedgerCommitRecord): string {
  const ofBatch = record.schemaVersion === 5 ? record.checkpointChapterCardId : undefined;
  return ofBatch ?? record.chapterCardId;
}

/**
 * The commits that are dropped when these chapters are deleted, and all chapters that they covered.
 */
export function continuityBatchesInvalidatedByChapterDeletion(
  { ledger }: LongWorkspaceIndex,
  deletedChapterIds: readonly string[],
) {
  const deleted = new Set(deletedChapterIds);
  const dropped = ledger.commits
    .map((commit) => ({ id: commit.id, chapterIds: longLedgerCommitChapterIds(commit) }))
    .filter(({ chapterIds }) => chapterIds.some((id) => deleted.has(id)));
  const commitIds = dropped.map(({ id }) => id);
  return {
    commitIds,
    batchIds: [...commitIds], // a batch goes by the id of its commit
    chapterCardIds: [...new Set(dropped.flatMap(({ chapterIds }) => chapterIds))],
  };
}
