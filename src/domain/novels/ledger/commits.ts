/*
 * Defines the ledger's index of commits and answers which chapters each commit covers. A commit
 * covers one chapter, or a list when its mode is "text_files_batch"; `batchChapterIds` makes that
 * distinction, and the lookups of chapters build on it. Validation happens in two stages: the
 * entry schema checks a commit by itself, and `indexLedgerCommitMemberships` checks all commits
 * together against the chapter cards that exist. The resulting map leads from a chapter to its
 * commit.
 */
import * as v from "valibot";
import { digestSchema } from "@/domain/core/field-schemas";
import { areDistinct, seenBefore, validateUniqueValues } from "@/domain/core/lists/distinct";
import { recordListSchema } from "@/domain/core/lists/record-list";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  LongJsonFileReferenceSchema,
  LongTimestampSchema,
  longLedgerCommitFileId,
} from "@/domain/novels/files/long-files";
import {
  LongChapterCardIdSchema,
  LongForeshadowingBeatIdSchema,
  LongLedgerCommitIdSchema,
  LongNarrativePlacementIdSchema,
  positionSchema,
} from "@/domain/novels/long-ids";
import { EMPTY_LONG_CONTINUITY_PROJECTION, LongContinuityProjectionSchema } from "./continuity";

/** What an agent tells the author when a recorded chapter is in the way. */
export const HOW_TO_RECORD_AGAIN =
  "确需重新登记时，请用户先在保存那次连续性记录的卡片上点“撤销修改”，再补改文件并重新登记。";

const MOST_ENTRIES = 100_000;
/**
 * Repeated ids pass here. They are refused by the batch rule, since the list has no meaning in
 * other modes.
 */
const chapterIdsSchema = v.pipe(v.array(LongChapterCardIdSchema), v.maxLength(MOST_ENTRIES));

/** The digest of each chapter's body as it was recorded. */
export const bodyEvidenceSchema = v.pipe(
  v.array(
    v.strictObject({
      chapterCardId: LongChapterCardIdSchema,
      sha256: digestSchema,
    }),
  ),
  v.minLength(1),
  v.maxLength(MOST_ENTRIES),
);

/**
 * Builds a list schema that reports a repeated id at its own position in the list; `label` says in
 * the message what kind of id it is.
 */
function uniqueIds<const S extends v.GenericSchema<string, string>>(idSchema: S, label: string) {
  return v.pipe(
    v.array(idSchema),
    v.maxLength(MOST_ENTRIES),
    rules<v.InferOutput<S>[]>((ids, addIssue) => {
      validateUniqueValues(ids, (i) => [i], label, addIssue);
    }),
  );
}

/**
 * What the ledger settled for one chapter or, in today's form, for a batch of consecutive ones.
 * The last chapter of a batch is its checkpoint.
 */
const LongLedgerCommitIndexEntrySchema = v.pipe(
  v.strictObject({
    id: LongLedgerCommitIdSchema,
    mode: v.exactOptional(
      v.picklist(["structured", "text_files", "text_files_batch", "import_checkpoint"]),
      "structured",
    ),
    sequence: positionSchema,
    chapterCardId: LongChapterCardIdSchema,
    chapterCardIds: v.exactOptional(chapterIdsSchema),
    checkpointChapterCardId: v.exactOptional(LongChapterCardIdSchema),
    committedAt: LongTimestampSchema,
    bodyEvidence: v.exactOptional(bodyEvidenceSchema),
    changedChapterIds: v.exactOptional(uniqueIds(LongChapterCardIdSchema, "changed chapter")),
    placementIds: uniqueIds(LongNarrativePlacementIdSchema, "placement decision"),
    foreshadowingBeatIds: uniqueIds(LongForeshadowingBeatIdSchema, "foreshadowing-beat decision"),
    recordFile: LongJsonFileReferenceSchema,
  }),
  rules((commit, addIssue) => {
    // The file id is derived from the commit id, so the two must agree, or the entry would point
    // to the record of another commit.
    if (commit.recordFile.id !== longLedgerCommitFileId(commit.id)) {
      addIssue(["recordFile", "id"], "Ledger record file id must match its stable commit id.");
    }
    // In the other modes `chapterCardId` alone counts, so the rules for batches do not apply and a
    // list that is present is not examined.
    if (commit.mode !== "text_files_batch") return;
    validateBatchChapters(commit, addIssue, {
      none: "A batch ledger index entry requires at least one chapter.",
      repeated: "A batch ledger index entry cannot contain a chapter twice.",
    });
  }),
);
export type LongLedgerCommit = RecordOf<typeof LongLedgerCommitIndexEntrySchema>;

/**
 * `committedThroughChapterId` must be present but may be null. An index without a projection gets
 * the empty one.
 */
export const LongLedgerCommitIndexSchema = v.strictObject({
  committedThroughChapterId: v.nullable(LongChapterCardIdSchema),
  commits: recordListSchema(LongLedgerCommitIndexEntrySchema, MOST_ENTRIES),
  projection: v.exactOptional(LongContinuityProjectionSchema, EMPTY_LONG_CONTINUITY_PROJECTION),
});

type CommitChapters = Pick<
  LongLedgerCommit,
  "mode" | "chapterCardId" | "chapterCardIds" | "checkpointChapterCardId"
>;

/** A batch names each of its chapters once, and the last of them as its checkpoint. */
export function validateBatchChapters(
  { chapterCardId, chapterCardIds = [], checkpointChapterCardId }: Omit<CommitChapters, "mode">,
  addIssue: ReportIssue,
  messages: { readonly none: string; readonly repeated: string },
): void {
  // An empty or missing list also fails the checkpoint test below, because `at(-1)` is then
  // undefined, so it brings two issues.
  if (chapterCardIds.length === 0) addIssue(["chapterCardIds"], messages.none);
  // Reported once for the whole list, however many chapters are repeated.
  if (!areDistinct(chapterCardIds)) addIssue(["chapterCardIds"], messages.repeated);
  if (
    checkpointChapterCardId === undefined ||
    checkpointChapterCardId !== chapterCardIds.at(-1) ||
    checkpointChapterCardId !== chapterCardId
  ) {
    // The three values must name the same chapter: a batch of chapters 4, 5 and 6 needs 6 as its
    // checkpoint and as its `chapterCardId`. Code that reads `chapterCardId` alone then still
    // finds the end of the batch.
    addIssue(
      ["checkpointChapterCardId"],
      "The batch checkpoint and compatibility chapter must be the final batch chapter.",
    );
  }
}

/**
 * A batch entry without a list gives its `chapterCardId`. An empty list is kept as it is, since
 * `??` replaces undefined but not an empty array.
 */
export function longLedgerCommitChapterIds(commit: CommitChapters): readonly string[] {
  return batchChapterIds(commit) ?? [commit.chapterCardId];
}

export function longLedgerCommitCheckpointChapterId(commit: CommitChapters): string {
  // As with the chapter list, a checkpoint on a commit of another mode is ignored.
  const ofBatch = commit.mode === "text_files_batch" ? commit.checkpointChapterCardId : undefined;
  return ofBatch ?? commit.chapterCardId;
}

export function longLedgerCommitContainsChapter(
  commit: CommitChapters,
  chapterId: string,
): boolean {
  return longLedgerCommitChapterIds(commit).includes(chapterId);
}

/** The commit of each recorded chapter; the first one if two claim it. */
export const commitsByChapter = memoizeWeakly(
  (commits: readonly LongLedgerCommit[]): ReadonlyMap<string, LongLedgerCommit> => {
    const covering = new Map<string, LongLedgerCommit>();
    for (const commit of commits) {
      for (const chapterId of longLedgerCommitChapterIds(commit)) {
        // Keeps the earlier commit in list order. If the first covers chapters 1 and 2 and the
        // second covers 2 and 3, chapter 2 belongs to the first.
        if (!covering.has(chapterId)) covering.set(chapterId, commit);
      }
    }
    return covering;
  },
);

/** The same, and reports each chapter that is unknown or claimed a second time. */
export function indexLedgerCommitMemberships(
  commits: readonly LongLedgerCommit[],
  chapterCardIds: Pick<ReadonlySet<string>, "has">,
  addIssue: ReportIssue,
): ReadonlyMap<string, LongLedgerCommit> {
  // One set serves all commits, so it catches a chapter claimed by two commits as well as one
  // repeated within a batch.
  const claimed = new Set<string>();
  const report = (commit: LongLedgerCommit, i: number, j: number, message: string) => {
    // The issue points to where the id was read: an entry of the list for a batch, the single
    // field otherwise. The index `j` is of use in the first case alone.
    const field = batchChapterIds(commit) ? ["chapterCardIds", j] : ["chapterCardId"];
    addIssue(["ledger", "commits", i, ...field], message);
  };
  commits.forEach((commit, i) => {
    longLedgerCommitChapterIds(commit).forEach((chapterId, j) => {
      if (!chapterCardIds.has(chapterId)) {
        report(commit, i, j, "Ledger commit must reference an existing chapter card.");
      }
      // Unknown chapters are remembered too, so an unknown chapter that is claimed twice brings
      // both kinds of issue.
      if (seenBefore(claimed, chapterId)) {
        report(commit, i, j, `Duplicate committed chapter: ${chapterId}`);
      }
    });
  });
  // The map is returned even when issues were reported. It can then contain unknown chapters, so a
  // caller must go by the issues, not by the map, to judge the ledger.
  return commitsByChapter(commits);
}

// Other commits may carry a list too, which is ignored.
function batchChapterIds({ mode, chapterCardIds }: CommitChapters): readonly string[] | undefined {
  // Undefined tells the callers to use the single chapter instead.
  return mode === "text_files_batch" ? chapterCardIds : undefined;
}
