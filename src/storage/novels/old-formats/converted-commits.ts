import { grouped } from "@/domain/core/lists/grouped";
import { parse } from "@/domain/core/schema";
import { longLedgerCommitFileId } from "@/domain/novels/files/long-files";
import { longBodyDirectory } from "@/domain/novels/files/long-layout";
import type { LongLedgerCommit } from "@/domain/novels/ledger/commits";
import type { LongLedgerCommitRecord } from "@/domain/novels/ledger/record";
import { LongLedgerCommitRecordSchema } from "@/domain/novels/ledger/record-rules";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { MovedFiles } from "./moved-files";
import type { OldCommit } from "./version-2-records";

/** A commit's entry in the index, and its record file. */
export interface ConvertedCommit {
  readonly entry: LongLedgerCommit;
  readonly record: LongLedgerCommitRecord;
}

/** Converts old commits. The placements and beats of the novel must already be decided. */
export function convertedCommits(
  commits: readonly OldCommit[],
  { bookId, chapters, plot }: Pick<LongWorkspaceIndex, "bookId" | "chapters" | "plot">,
  files: MovedFiles,
): readonly ConvertedCommit[] {
  const handoffs = new Map(chapters.map(({ chapterCardId, handoff }) => [chapterCardId, handoff]));
  const allBeats = plot.foreshadowing.flatMap(({ beats }) => beats);
  const decidedPlacements = grouped(plot.narrativePlacements, ({ commitId }) => commitId);
  const decidedBeats = grouped(allBeats, ({ commitId }) => commitId);

  return commits
    .toSorted((a, b) => a.sequence - b.sequence)
    .map(({ id, sequence, chapterCardIds, checkpointChapterId, committedAt, recordFile }) => {
      const handoff = handoffs.get(checkpointChapterId);
      if (!handoff) throw new Error("旧版账本缺少末章。");
      const placements = decidedPlacements.get(id) ?? [];
      const beats = decidedBeats.get(id) ?? [];
      const commit = {
        id,
        sequence,
        chapterCardId: checkpointChapterId,
        chapterCardIds,
        checkpointChapterCardId: checkpointChapterId,
        committedAt,
      };
      const entry: LongLedgerCommit = {
        ...commit,
        mode: "text_files_batch",
        placementIds: placements.map((placement) => placement.id),
        foreshadowingBeatIds: beats.map((beat) => beat.id),
        recordFile: files.move(recordFile, {
          id: longLedgerCommitFileId(id),
          path: `${longBodyDirectory("ledger", id)}.json`,
        }),
      };
      const record = parse(LongLedgerCommitRecordSchema, {
        ...commit,
        schemaVersion: 5,
        bookId,
        commitMessage: "从移动端旧版账本迁移；原始记录保存在 long/mobile-legacy。",
        committedThroughChapterId: checkpointChapterId,
        placementChanges: placements.map((placement) => ({
          placementId: placement.id,
          after: { status: placement.status, commitId: id },
        })),
        foreshadowingBeatChanges: beats.map((beat) => ({
          beatId: beat.id,
          after: { status: beat.status, commitId: id },
          note: beat.note,
        })),
        continuityFiles: [{ fileId: handoff.id, path: handoff.path }],
      });
      return { entry, record };
    });
}
