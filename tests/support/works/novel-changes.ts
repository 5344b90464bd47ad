/*
 * Builds the changes that an agent proposes to a novel: a new chapter title, or a continuity
 * commit with its documents. Both pair the index before the change with the one after it, then add
 * the operations that explain the difference. The commit gets its resulting index and ledger
 * record from the domain's planner, fed with a request and chapter readings that can also be built
 * separately. Ids and times are fixed, so equal input gives equal requests.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import { longLedgerCommitFileId } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import type { LongChangeRequest } from "@/domain/proposals/batches/batch-planning";
import {
  type LongContinuityChapterEvidence,
  type LongContinuityCommitRequest,
  planLongContinuityCommitV2,
} from "@/domain/proposals/batches/continuity-commit";
import { checkpointDocuments } from "@/domain/proposals/batches/operations";

export const CHANGED_AT = "2026-02-02T08:00:00.000Z";

/** An agent's new title for a chapter. */
export function renaming(
  novel: LongWorkspaceIndex,
  chapterId: string,
  title = "灯灭",
): LongChangeRequest {
  // An unknown `chapterId` leaves every card as it was, though the operation below still names it.
  const chapterCards = novel.plot.chapterCards.map((card) =>
    card.id === chapterId ? { ...card, title } : card,
  );
  return {
    ...changeOf(
      novel,
      parseLongWorkspaceIndex({
        ...novel,
        updatedAt: CHANGED_AT,
        plot: { ...novel.plot, chapterCards },
      }),
    ),
    operations: [
      {
        kind: "edit",
        target: { workspaceType: "long", kind: "chapter", id: chapterId, document: "card" },
        changedFields: ["title"],
      },
    ],
  };
}

/** An agent's commit of some chapters, with the documents of the last one. */
export function committing(
  novel: LongWorkspaceIndex,
  chapterIds: readonly string[],
): LongChangeRequest {
  const request = commitRequest(chapterIds);
  // One plan yields both the index and the ledger record, so the two describe the same commit. The
  // ids below come from the same request for that reason.
  const { index, record } = planLongContinuityCommitV2(novel, request, fullReadings(chapterIds));
  const { commitId, batchId, checkpointChapterId, verifiedForeshadowBeatIds } = request;
  const checkpointOutputs = {
    checkpointChapterId,
    characterStateContent: "她已入城。",
    handoffContent: "灯还亮着。",
    characterContinuity: [],
  };
  // `documentWrites` must follow the spread, which brings an empty list. The writes carry no base
  // revision and no earlier content.
  return {
    ...changeOf(novel, index),
    operations: [
      {
        kind: "continuity-commit",
        commitId,
        batchId,
        chapterIds,
        checkpointChapterId,
        verifiedForeshadowBeatIds,
        checkpointOutputs,
        ledgerRecord: record,
      },
    ],
    documentWrites: checkpointDocuments({ checkpointChapterId, checkpointOutputs }).map(
      ({ target, content }) => ({
        target,
        targetLane: agentTargetLane(target),
        title: "第三章",
        baseRevision: null,
        beforeContent: null,
        finalContent: content,
      }),
    ),
  };
}

/**
 * The shared part of a change has no operations; each caller adds its own. Its id equals the
 * `batchId` of `commitRequest`, so keep the two alike.
 */
function changeOf(baseIndex: LongWorkspaceIndex, resultIndex: LongWorkspaceIndex) {
  return {
    id: "batch_new",
    projectId: baseIndex.bookId,
    baseIndex,
    resultIndex,
    documentWrites: [],
    summary: "按大纲修改",
    createdAt: CHANGED_AT,
  };
}

/**
 * The last chapter is the checkpoint: c1, c2 gives c2, and an empty list gives an empty id.
 * `changes` wins over the defaults but nothing is derived again, so another `commitId` needs its
 * own `recordFile`.
 */
export function commitRequest(
  chapterCardIds: readonly string[],
  changes: Partial<LongContinuityCommitRequest> = {},
): LongContinuityCommitRequest {
  return {
    commitId: "commit_new",
    batchId: "batch_new",
    chapterCardIds,
    checkpointChapterId: chapterCardIds.at(-1) ?? "",
    verifiedForeshadowBeatIds: [],
    recordFile: {
      id: longLedgerCommitFileId("commit_new"),
      path: "long/ledger/new.json",
      updatedAt: CHANGED_AT,
    },
    committedAt: CHANGED_AT,
    commitMessage: "入城之后",
    ...changes,
  };
}

/**
 * One reading per chapter, in the given order, alike in everything but the chapter's id.
 */
export function fullReadings(chapterCardIds: readonly string[]): LongContinuityChapterEvidence[] {
  return chapterCardIds.map((chapterCardId) => ({
    chapterCardId,
    bodyRevision: { kind: "content", value: `sha256:${"0".repeat(64)}`, characterCount: 3000 },
    fullRead: true,
  }));
}
