import {
  invalidateLongCommits,
  tidyLongDeletedReferences,
} from "@/domain/novels/changes/chapter-deletion";
import { continuityFilesOf } from "@/domain/novels/chapters";
import { isLongChapterContinuityReadOnly } from "@/domain/novels/documents";
import { longLedgerCommitChapterIds } from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  type DurableLongOperationBatch,
  longProposalIndexViews,
} from "@/domain/proposals/batches/durable-batch";
import { revertedLongIndex } from "./revert-index";

/** Whether a change can be taken back once the ledger commits that came after it are. */
export function waitsForLaterRecords(
  batch: DurableLongOperationBatch,
  index: LongWorkspaceIndex,
  time: string,
): boolean {
  const { commits, projection } = index.ledger;
  const later = commits.filter(({ committedAt }) => committedAt > batch.resultIndexRevision);
  if (later.length === 0) return false;
  const chapterIds = new Set(later.flatMap(longLedgerCommitChapterIds));
  const earlier = invalidateLongCommits(index, chapterIds, new Set(), { get: () => projection });
  return (
    typeof revertedLongIndex(batch, tidyLongDeletedReferences(earlier.index), time) !== "string"
  );
}

/**
 * Whether one of these files belongs to a chapter that was recorded after the change that wrote it, or
 * that a later record has sealed.
 */
export function areRecordedSince(
  batch: DurableLongOperationBatch,
  index: LongWorkspaceIndex,
  paths: ReadonlySet<string>,
): boolean {
  const then = longProposalIndexViews(batch).result.chapters;
  return index.chapters.some((chapter) => {
    if (chapter.commitId === null) return false;
    if (!continuityFilesOf(chapter).some(({ path }) => paths.has(path))) return false;
    const former = then.find(({ chapterCardId }) => chapterCardId === chapter.chapterCardId);
    return former?.commitId !== chapter.commitId || isLongChapterContinuityReadOnly(index, chapter);
  });
}
