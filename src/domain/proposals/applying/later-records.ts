import {
  invalidateLongCommits,
  tidyLongDeletedReferences,
} from "@/domain/novels/changes/chapter-deletion";
import { continuityFilesOf } from "@/domain/novels/chapters";
import {
  longLedgerCommitChapterIds,
  longLedgerCommitCheckpointChapterId,
} from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import type { DurableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import { revertedLongIndex } from "./revert-index";

/** Whether a change can be taken back once the ledger commits that came after it are. */
export function waitsForLaterRecords(
  batch: DurableLongOperationBatch,
  index: LongWorkspaceIndex,
  time: string,
): boolean {
  const { projection } = index.ledger;
  const later = laterCommits(batch, index);
  if (later.length === 0) return false;
  const chapterIds = new Set(later.flatMap(longLedgerCommitChapterIds));
  const earlier = invalidateLongCommits(index, chapterIds, new Set(), { get: () => projection });
  return (
    typeof revertedLongIndex(batch, tidyLongDeletedReferences(earlier.index), time) !== "string"
  );
}

/** Whether one of these files belongs to a chapter that a later commit has recorded or sealed. */
export function areRecordedSince(
  batch: DurableLongOperationBatch,
  index: LongWorkspaceIndex,
  paths: ReadonlySet<string>,
): boolean {
  const checkpoints = new Set(laterCommits(batch, index).map(longLedgerCommitCheckpointChapterId));
  const inOrder = orderedLongChapters(index).map(({ id }) => id);
  const last = inOrder.findLastIndex((id) => checkpoints.has(id));
  const passed = new Set(inOrder.slice(0, last + 1));
  return index.chapters.some(
    (chapter) =>
      chapter.commitId !== null &&
      passed.has(chapter.chapterCardId) &&
      continuityFilesOf(chapter).some(({ path }) => paths.has(path)),
  );
}

/** Compared with the time of planning: the author may have accepted the change after the commit's. */
function laterCommits({ createdAt }: DurableLongOperationBatch, { ledger }: LongWorkspaceIndex) {
  return ledger.commits.filter(({ committedAt }) => committedAt > createdAt);
}
