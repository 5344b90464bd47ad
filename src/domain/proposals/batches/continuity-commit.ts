/*
 * Plans the ledger commit that records a run of consecutive written chapters, and changes nothing
 * itself. The planner parses its three inputs, then checks them against the rules of reading
 * order, chapter state, full reading, foreshadowing and identity; the first rule that fails
 * throws. Only then does it apply the decisions to the plot, stamp the chapters with the commit id
 * and append the commit to the ledger. The caller gets the new index, the commit, its detailed
 * record and the continuity files split by chapter role.
 */
import * as v from "valibot";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import {
  type LongTouchpointDecision,
  longTouchpointDecisionSchema,
} from "@/domain/agent/tools/long-vocabulary";
import { trimmedTextSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse, type RecordOf } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { workspaceFileReferenceSchema } from "@/domain/core/workspace-records";
import { beatChapters } from "@/domain/novels/beat-chapters";
import { withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import { changeEach } from "@/domain/novels/changes/kept-parts";
import { continuityFilesOf, type LongChapterFiles } from "@/domain/novels/chapters";
import type { LongWorkspaceFileReference } from "@/domain/novels/files/long-files";
import type { LongForeshadowing, LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongLedgerCommit } from "@/domain/novels/ledger/commits";
import type { LongLedgerCommitRecord } from "@/domain/novels/ledger/record";
import { LongLedgerCommitRecordSchema } from "@/domain/novels/ledger/record-rules";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { applyBatchDecisions } from "./batch-decisions";
import { committedChapterIdsSchema, verifiedBeatIdsSchema } from "./operations";

/** Consecutive chapters that go into the ledger together. The last one is the checkpoint. */
const longContinuityCommitRequestV2Schema = v.strictObject({
  commitId: prefixedWorkspaceIdSchema("commit"),
  batchId: prefixedWorkspaceIdSchema("batch"),
  chapterCardIds: committedChapterIdsSchema,
  checkpointChapterId: prefixedWorkspaceIdSchema("chapter"),
  verifiedForeshadowBeatIds: verifiedBeatIdsSchema,
  foreshadowingDecisions: v.exactOptional(
    v.pipe(v.array(longTouchpointDecisionSchema), v.maxLength(100_000)),
  ),
  recordFile: workspaceFileReferenceSchema,
  committedAt: workspaceTimestampSchema,
  commitMessage: trimmedTextSchema(1, 4000),
});
export type LongContinuityCommitRequest = RecordOf<typeof longContinuityCommitRequestV2Schema>;

/** How the agent has read a chapter before it commits it. */
const longContinuityChapterEvidenceV2Schema = v.strictObject({
  chapterCardId: prefixedWorkspaceIdSchema("chapter"),
  bodyRevision: contentRevisionSchema,
  fullRead: v.boolean(),
});
export type LongContinuityChapterEvidence = RecordOf<typeof longContinuityChapterEvidenceV2Schema>;

/**
 * The code to branch on, while the message is text to read. "checkpoint" also covers an empty
 * batch and a repeated chapter, and "chapter-not-written" also covers a chapter without an entry
 * in the index.
 */
export type LongContinuityRule =
  | "checkpoint"
  | "chapter-order"
  | "chapter-not-written"
  | "chapter-committed"
  | "missing-full-read"
  | "foreshadow-evidence"
  | "duplicate-identity"
  | "record-file"
  | "timestamp";

/** A commit that the rules of the ledger refuse. The agent reads the message. */
export class LongContinuityRuleError extends Error {
  override readonly name = "LongContinuityRuleError";

  constructor(
    readonly code: LongContinuityRule,
    message: string,
  ) {
    super(message);
  }
}

/**
 * `index` is the state after the commit, not the one passed in. `commit` is the short entry that
 * this index already contains, and `record` is the fuller account that shares its id and sequence.
 */
export interface LongContinuityCommitPlan {
  readonly index: LongWorkspaceIndex;
  readonly commit: LongLedgerCommit;
  readonly record: LongLedgerCommitRecord;
  /**
   * Files of the checkpoint chapter alone; those of the earlier chapters in the batch are kept
   * apart in the next field.
   */
  readonly checkpointWritableFiles: readonly LongWorkspaceFileReference[];
  readonly intermediateContinuityFiles: readonly LongWorkspaceFileReference[];
}

/** Plans the commit that fixes what some written chapters have established. */
export function planLongContinuityCommitV2(
  currentIndex: LongWorkspaceIndex,
  commitRequest: LongContinuityCommitRequest,
  chapterEvidence: readonly LongContinuityChapterEvidence[],
): LongContinuityCommitPlan {
  // Everything below works on these parsed values, so the checks can rely on the shapes and limits
  // that the schemas enforce.
  const index = parse(canonicalLongWorkspaceIndexSchema, currentIndex);
  const request = parse(longContinuityCommitRequestV2Schema, commitRequest);
  const evidence = chapterEvidence.map((one) => parse(longContinuityChapterEvidenceV2Schema, one));
  // When several rules are broken, this order decides which one is reported. The chapters are
  // fetched here as well, since their files are needed for the plan further down.
  assertConsecutive(index, request);
  const chapters = chaptersToRecord(index, request);
  assertFullyRead(request, evidence);
  assertTouchpoints(index, request);
  assertNew(index, request);

  const { commitId, chapterCardIds, checkpointChapterId, committedAt, commitMessage } = request;
  // The plot is taken out because it belongs in the index. What remains describes the changes: the
  // commit keeps only their ids, and the record takes them whole.
  const { plot, ...changes } = applyBatchDecisions(index.plot, request);
  // The sequence is one more than the highest so far, not the number of commits plus one, so a gap
  // cannot lead to a repeated number: after 1, 2 and 5 comes 6. An empty ledger starts at 1.
  const commit: LongLedgerCommit = {
    id: commitId,
    mode: "text_files_batch",
    sequence: index.ledger.commits.reduce((last, { sequence }) => Math.max(last, sequence), 0) + 1,
    chapterCardId: checkpointChapterId,
    chapterCardIds,
    checkpointChapterCardId: checkpointChapterId,
    committedAt,
    recordFile: request.recordFile,
    placementIds: changes.placementChanges.map(({ placementId }) => placementId),
    foreshadowingBeatIds: changes.foreshadowingBeatChanges.map(({ beatId }) => beatId),
  };
  const batch = new Set(chapterCardIds);
  // The chapters get their commit id and the ledger its new entry in one step, so the two always
  // agree. `updatedAt` moves to the commit time, which is why `assertNew` insists on a later one.
  // The record below reads `committedThroughChapterId` from this result and not from the old
  // index.
  const committed = withRecordedThrough({
    ...index,
    updatedAt: committedAt,
    plot,
    chapters: changeEach(index.chapters, (entry) =>
      batch.has(entry.chapterCardId) ? { ...entry, commitId } : entry,
    ),
    ledger: { ...index.ledger, commits: [...index.ledger.commits, commit] },
  });

  // The order of the batch is kept, so the last element belongs to the checkpoint. For chapters 5,
  // 6 and 7 the files of 7 become writable and those of 5 and 6 end up in the intermediate list; a
  // batch of one chapter leaves that list empty.
  const continuityFiles = chapters.map(continuityFilesOf);
  const checkpointWritableFiles = continuityFiles.at(-1) ?? [];
  // Parsing makes the plan fail here if the record breaks its own rules, before a caller has
  // anything to store.
  const record = parse(LongLedgerCommitRecordSchema, {
    schemaVersion: 5,
    id: commitId,
    bookId: index.bookId,
    sequence: commit.sequence,
    chapterCardId: checkpointChapterId,
    chapterCardIds,
    checkpointChapterCardId: checkpointChapterId,
    committedAt,
    commitMessage,
    committedThroughChapterId: committed.ledger.committedThroughChapterId,
    ...changes,
    continuityFiles: checkpointWritableFiles.map(({ id, path }) => ({ fileId: id, path })),
  });
  // The changed index has to pass the same schema as the incoming one, so a decision that leaves
  // the plot inconsistent fails here and is not returned.
  return {
    index: parse(canonicalLongWorkspaceIndexSchema, committed),
    commit,
    record,
    checkpointWritableFiles,
    intermediateContinuityFiles: continuityFiles.slice(0, -1).flat(),
  };
}

/**
 * Checks that the batch is an unbroken run in reading order that ends at its checkpoint.
 */
function assertConsecutive(index: LongWorkspaceIndex, request: LongContinuityCommitRequest): void {
  const { chapterCardIds, checkpointChapterId } = request;
  // An empty batch fails here too, since its last id is undefined and cannot equal the checkpoint.
  if (chapterCardIds.at(-1) !== checkpointChapterId || !areDistinct(chapterCardIds)) {
    throw new LongContinuityRuleError("checkpoint", "批次末章或章节集合无效。");
  }
  const inReadingOrder = orderedLongChapters(index).map(({ id }) => id);
  const first = inReadingOrder.indexOf(chapterCardIds[0] ?? "");
  // Compares the batch with the slice of the reading order that starts at its first chapter. With
  // the order a, b, c, d the batch b, c passes, while b, d fails at its second place, where c is
  // expected. A run past the end meets undefined and fails as well.
  if (first < 0 || chapterCardIds.some((id, i) => id !== inReadingOrder[first + i])) {
    throw new LongContinuityRuleError("chapter-order", "连续性批次必须按叙事顺序选择连续章节。");
  }
}

/** The chapters of the batch, each of them written and none of them recorded yet. */
function chaptersToRecord(
  index: LongWorkspaceIndex,
  { chapterCardIds }: LongContinuityCommitRequest,
): readonly LongChapterFiles[] {
  const files = new Map(index.chapters.map((entry) => [entry.chapterCardId, entry]));
  // Follows the order of the request, which the split of the continuity files depends on.
  return chapterCardIds.map((id) => {
    const entry = files.get(id);
    if (entry?.bodyStatus !== "written") {
      throw new LongContinuityRuleError("chapter-not-written", "连续性批次只接受正文已写的章节。");
    }
    // A null commit id marks a chapter that is not recorded yet. A chapter belongs to one commit
    // at most, because a second one would overwrite the id of the first.
    if (entry.commitId !== null) {
      throw new LongContinuityRuleError("chapter-committed", "连续性批次不能包含已提交章节。");
    }
    return entry;
  });
}

function assertFullyRead(
  { chapterCardIds }: LongContinuityCommitRequest,
  evidence: readonly LongContinuityChapterEvidence[],
): void {
  // A chapter with two pieces of evidence takes one key, so a map smaller than the list reveals
  // the duplicate.
  const fullReads = new Map(
    evidence.map(({ chapterCardId, fullRead }) => [chapterCardId, fullRead]),
  );
  // Together with the check below this forces an exact match, as the batch ids are already known
  // to be distinct. For the batch A, B the evidence A, A fails here; the evidence A, C has the
  // right count but fails below, where B is not found.
  if (fullReads.size < evidence.length || evidence.length !== chapterCardIds.length) {
    throw new LongContinuityRuleError(
      "missing-full-read",
      "每个批次章节都必须有且只有一份完整读取证据。",
    );
  }
  if (!chapterCardIds.every((id) => fullReads.get(id))) {
    throw new LongContinuityRuleError("missing-full-read", "多章提交前必须完整读取每章正文。");
  }
}

/**
 * Takes one of two paths. Explicit decisions must cover all candidate beats, while a list of
 * verified ids may name just some of them. An empty decision list still counts as given, so it
 * passes only when the batch has no candidates.
 */
function assertTouchpoints(index: LongWorkspaceIndex, request: LongContinuityCommitRequest): void {
  const { chapterCardIds, foreshadowingDecisions, verifiedForeshadowBeatIds } = request;
  if (foreshadowingDecisions) {
    assertLongTouchpointDecisions(index, chapterCardIds, foreshadowingDecisions);
    return;
  }
  const { foreshadowing, narrativePlacements } = index.plot;
  // The type admits null so that a placement or beat without a chapter can be looked up; it simply
  // does not match.
  const batch = new Set<string | null>(chapterCardIds);
  const eventsTold = new Set<string | null>(
    narrativePlacements
      .filter(({ chapterCardId }) => batch.has(chapterCardId))
      .map(({ eventId }) => eventId),
  );
  const chapterOf = beatChapters(index.plot);
  // A beat counts when it is planned for a chapter of the batch, or when its event is told there
  // through a placement. The second way reaches further than `longBatchTouchpoints`, which looks
  // at the chapter alone.
  const inBatch = new Set(
    foreshadowing
      .flatMap(({ beats }) => beats)
      .filter((beat) => batch.has(chapterOf(beat)) || eventsTold.has(beat.eventId))
      .map(({ id }) => id),
  );
  if (!verifiedForeshadowBeatIds.every((id) => inBatch.has(id))) {
    throw new LongContinuityRuleError(
      "foreshadow-evidence",
      "连续性账本只能核验设计中已存在且落在本批次的伏笔触点。",
    );
  }
}

/**
 * Keeps commit ids, record files and time unique and moving forward across the ledger.
 */
function assertNew(index: LongWorkspaceIndex, request: LongContinuityCommitRequest): void {
  const { commits } = index.ledger;
  const { commitId, recordFile, committedAt } = request;
  if (commits.some(({ id }) => id === commitId)) {
    throw new LongContinuityRuleError("duplicate-identity", "连续性提交或批次 ID 已存在。");
  }
  // Either match is enough: a new file id with a used path is refused, and so is a used id with a
  // new path.
  if (
    commits.some(({ recordFile: { id, path } }) => id === recordFile.id || path === recordFile.path)
  ) {
    throw new LongContinuityRuleError("record-file", "账本记录文件已被使用。");
  }
  // Compares instants rather than strings. An equal time is refused too, so the index revision
  // changes with each commit.
  if (Date.parse(committedAt) <= Date.parse(index.updatedAt)) {
    throw new LongContinuityRuleError("timestamp", "提交时间必须晚于当前结构。");
  }
}

/**
 * Pairs a beat with its thread, because a decision has to name both.
 */
export interface LongTouchpoint {
  readonly thread: LongForeshadowing;
  readonly beat: LongForeshadowingBeat;
}

/** The foreshadowing beats that are planned for these chapters. */
export function longBatchTouchpoints(
  { plot }: LongWorkspaceIndex,
  chapterCardIds: readonly string[],
): LongTouchpoint[] {
  const chapters = new Set<string | null>(chapterCardIds);
  const chapterOf = beatChapters(plot);
  return plot.foreshadowing.flatMap((thread) =>
    thread.beats.filter((beat) => chapters.has(chapterOf(beat))).map((beat) => ({ thread, beat })),
  );
}

/** Every touchpoint of the chapters must be decided, and decided once. */
function assertLongTouchpointDecisions(
  index: LongWorkspaceIndex,
  chapterCardIds: readonly string[],
  decisions: readonly LongTouchpointDecision[],
): void {
  // Holds the candidates and the thread that each one belongs to, so one lookup can test both ids
  // of a decision.
  const threadOfBeat = new Map(
    longBatchTouchpoints(index, chapterCardIds).map(({ thread, beat }) => [beat.id, thread.id]),
  );
  const decided = new Set(decisions.map(({ beat_id }) => beat_id));
  // Distinct decisions in the right number, all naming known beats, can only be the complete set.
  // For candidates b1 and b2, the decisions b1, b1 fail here, while b1, b3 pass the count and fail
  // below.
  if (decided.size < decisions.length || decisions.length !== threadOfBeat.size) {
    throw new Error("伏笔触点决策必须完整覆盖整批章节的既有候选，且不能重复。");
  }
  if (
    decisions.some((decision) => threadOfBeat.get(decision.beat_id) !== decision.foreshadowing_id)
  ) {
    throw new Error("伏笔触点不属于本批次的既有候选或指定伏笔线。");
  }
}
