/*
 * Plans one continuity commit: a ledger record for a batch of chapters, plus the texts kept at its
 * last chapter, the checkpoint. A request that names only chapters is first completed from the
 * candidate work; from there both kinds take the same path. The checkpoint is checked and the
 * bodies are proved unchanged, then the record is planned, the texts become document writes, and
 * all of it goes into one operation batch. Ids and the time are made once and shared by these
 * steps, so the parts refer to each other.
 */
import { sameAgentRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import type { ContinuityCheckpointOutputs } from "@/domain/agent/tools/intents";
import type { AgentReadResult, ToolIntentOf } from "@/domain/agent/workspace-port";
import { byId } from "@/domain/core/lists/by-id";
import { areDistinct } from "@/domain/core/lists/distinct";
import { textStart } from "@/domain/core/text/cut-text";
import { firstTitles } from "@/domain/novels/changes/chapter-order";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import { longLedgerCommitFileId } from "@/domain/novels/files/long-files";
import { longReference, longStorageKey } from "@/domain/novels/files/long-layout";
import { commitsByChapter, HOW_TO_RECORD_AGAIN } from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { planLongWorkspaceOperationBatchV1 } from "@/domain/proposals/batches/batch-planning";
import {
  type LongContinuityChapterEvidence,
  longBatchTouchpoints,
  planLongContinuityCommitV2,
} from "@/domain/proposals/batches/continuity-commit";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import type { LongWorkspaceOperationBatch } from "@/domain/proposals/batches/operation-batch";
import {
  type ContinuityCommitOperation,
  checkpointDocuments,
  type LongWorkspaceDocumentWrite,
} from "@/domain/proposals/batches/operations";
import { newDocumentWrite } from "@/domain/proposals/changes";
import {
  findChapterFiles,
  withChapterFiles,
  withCharacterContinuity,
  withWorldReveals,
} from "@/domain/proposals/planning/long/chapter-files";
import { applyLongDocumentWriteFacts } from "@/domain/proposals/planning/long/document-facts";
import {
  locateLongTarget,
  resolveLongTargetFileReference,
} from "@/domain/proposals/planning/long/locations";
import { chapterTarget, continuityTarget } from "@/domain/proposals/planning/long/targets";
import { readCandidate, type Staging } from "./staging";

type CommitIntent = ToolIntentOf<"propose_continuity_commit">;
/**
 * The variant that brings its checkpoint texts along; resolveLongContinuityInput turns the other
 * one into this.
 */
type FullCommitIntent = Extract<CommitIntent, { readonly checkpointOutputs: unknown }>;

const COMMIT_MESSAGE_MAX_LENGTH = 4000;

/** Plans the ledger commit of some written chapters, with the texts of the last one's checkpoint. */
export async function planAgentLongContinuity(
  baseIndex: LongWorkspaceIndex,
  requested: CommitIntent,
  staging: Staging,
): Promise<LongWorkspaceOperationBatch> {
  const { projectId, evidence: runEvidence } = staging.request;
  // A full request relies on what the run has read before. For the other, the bodies are read now
  // and serve as evidence themselves.
  const { intent, evidence } =
    "checkpointOutputs" in requested
      ? { intent: requested, evidence: runEvidence }
      : await resolveLongContinuityInput(baseIndex, requested, staging);
  const { chapterIds, verifiedForeshadowBeatIds, checkpointOutputs, summary } = intent;
  const checkpoint = checkpointChapter(baseIndex, intent);
  const chapterEvidence = await fullBodyEvidence(chapterIds, evidence, staging);

  // One time for the new files, the record, the commit and the batch.
  const committedAt = nextLongRevision(baseIndex.updatedAt, staging.now());
  // Spread into both the commit plan and the operation, so that the record and the operation can't
  // name different ids.
  const ids = {
    commitId: staging.createId("commit"),
    batchId: staging.createId("batch"),
    checkpointChapterId: checkpoint.chapterCardId,
    verifiedForeshadowBeatIds,
  };
  const recordPath = `long/ledger/${longStorageKey(ids.commitId)}.json`;
  // The files of the checkpoint texts are entered in the index before the commit is planned on it.
  // Only the commit message is shortened; the batch below keeps the whole summary.
  const { index, record } = planLongContinuityCommitV2(
    withChapterFiles(baseIndex, withOutputFiles(checkpoint, checkpointOutputs, committedAt)),
    {
      ...ids,
      chapterCardIds: chapterIds,
      ...(intent.foreshadowingDecisions && {
        foreshadowingDecisions: intent.foreshadowingDecisions,
      }),
      recordFile: longReference(longLedgerCommitFileId(ids.commitId), recordPath, committedAt),
      committedAt,
      commitMessage: textStart(summary, COMMIT_MESSAGE_MAX_LENGTH),
    },
    chapterEvidence,
  );

  const operation: ContinuityCommitOperation = {
    kind: "continuity-commit",
    ...ids,
    chapterIds,
    checkpointOutputs,
    ledgerRecord: record,
  };
  // This takes baseIndex and not the planned index: a file entered only by this commit must count
  // as new, with no earlier text to read.
  const documentWrites = await checkpointWrites(baseIndex, operation, staging);
  return planLongWorkspaceOperationBatchV1({
    id: ids.batchId,
    projectId,
    baseIndex,
    resultIndex: applyLongDocumentWriteFacts(index, documentWrites, committedAt),
    operations: [operation],
    documentWrites,
    summary,
    createdAt: committedAt,
  });
}

/** The tool names only the chapters: their bodies and the checkpoint texts are read from the work. */
async function resolveLongContinuityInput(
  index: LongWorkspaceIndex,
  intent: Exclude<CommitIntent, FullCommitIntent>,
  staging: Staging,
): Promise<{ readonly intent: FullCommitIntent; readonly evidence: readonly AgentReadResult[] }> {
  const { chapterIds, foreshadowingDecisions } = intent;
  // The last id of the list decides the checkpoint, so the order of chapterIds matters.
  const checkpoint = findChapterFiles(index, chapterIds.at(-1) ?? "");
  if (!checkpoint) throw new Error("连续性批次末章不存在。");
  assertNotRecorded(index, chapterIds);
  const readFilled = async (target: LongTarget): Promise<AgentReadResult> => {
    const { title, content, contentRevision: revision } = await readCandidate(staging, target);
    // Text made only of white space counts as empty.
    if (!/\S/.test(content)) {
      // An unsaved create gives all its documents one title, which doesn't say which to fill.
      const location = locateLongTarget(index, target);
      throw new Error(`未登记归档：${"title" in location ? location.title : title} 尚为空。`);
    }
    // Marked complete because fullBodyEvidence refuses any body without that mark.
    return { target, title, content, revision, complete: true, diagnostics: [] };
  };

  const evidence: AgentReadResult[] = [];
  // Read one after another, so with several empty chapters the error names the first in the batch.
  for (const id of chapterIds) evidence.push(await readFilled(chapterTarget(id, "body")));
  // The text on foreshadowing is asked for only if the batch has touchpoints; an empty one would
  // otherwise stop a commit that doesn't need it.
  const checkpointOutputs = await readCheckpointOutputs(
    checkpoint,
    longBatchTouchpoints(index, chapterIds).length > 0,
    async (target) => (await readFilled(target)).content,
  );
  // Only committed decisions count as verified. With one beat committed and another of a different
  // status, the list holds just the first, while the intent still carries both decisions.
  const verifiedForeshadowBeatIds = foreshadowingDecisions
    .filter(({ status }) => status === "committed")
    .map(({ beat_id }) => beat_id);
  return { intent: { ...intent, verifiedForeshadowBeatIds, checkpointOutputs }, evidence };
}

/** First of all: a recorded chapter can't be given the texts that it may lack. */
function assertNotRecorded(index: LongWorkspaceIndex, chapterIds: readonly string[]): void {
  const commits = commitsByChapter(index.ledger.commits);
  const recorded = chapterIds.filter((id) => commits.has(id));
  if (recorded.length === 0) return;
  const cards = byId(index.plot.chapterCards);
  // A chapter without a card is named by its id.
  const titles = firstTitles(recorded.map((id) => cards.get(id) ?? { title: id }));
  throw new Error(`未登记归档：${titles}已经写入连续性账本。${HOW_TO_RECORD_AGAIN}`);
}

async function readCheckpointOutputs(
  { chapterCardId: id, characterContinuity: characters, worldReveals }: LongChapterFiles,
  hasTouchpoints: boolean,
  read: (target: LongTarget) => Promise<string>,
): Promise<ContinuityCheckpointOutputs> {
  // The map makes a new array, so sorting it below leaves the index's own order alone.
  const characterIds = characters.map(({ characterId }) => characterId);
  const characterContinuity = [];
  for (const characterId of characterIds.sort((a, b) => a.localeCompare(b))) {
    characterContinuity.push({
      characterId,
      currentStateContent: await read(continuityTarget(characterId, "current_state", id)),
      historyContent: await read(continuityTarget(characterId, "history", id)),
    });
  }
  // The two optional texts are left out as keys when they don't apply; withOutputFiles takes a
  // missing worldRevealsContent as a sign to add no file for it.
  return {
    checkpointChapterId: id,
    characterStateContent: await read(chapterTarget(id, "character_state")),
    handoffContent: await read(chapterTarget(id, "handoff")),
    ...(hasTouchpoints && {
      foreshadowingChangesContent: await read(chapterTarget(id, "foreshadowing_changes")),
    }),
    ...(worldReveals && { worldRevealsContent: await read(chapterTarget(id, "world_reveals")) }),
    characterContinuity,
  };
}

function checkpointChapter(
  index: LongWorkspaceIndex,
  { chapterIds, checkpointOutputs: outputs }: FullCommitIntent,
): LongChapterFiles {
  // A full request names its checkpoint itself, so it has to be held against the batch's last
  // chapter.
  if (chapterIds.at(-1) !== outputs.checkpointChapterId) {
    throw new Error("连续性 checkpoint 必须是批次最后一章。");
  }
  const chapter = findChapterFiles(index, outputs.checkpointChapterId);
  if (!chapter) throw new Error("连续性 checkpoint 章不存在。");
  const characterIds = outputs.characterContinuity.map(({ characterId }) => characterId);
  const characters = byId(index.characters);
  // Two entries for one character would claim the same state and history documents with two texts.
  if (!areDistinct(characterIds) || !characterIds.every((id) => characters.has(id))) {
    throw new Error("连续性人物必须存在且不能重复。");
  }
  return chapter;
}

/** Every body must have been read whole, and must still be what was read. */
async function fullBodyEvidence(
  chapterIds: readonly string[],
  evidence: readonly AgentReadResult[],
  staging: Staging,
): Promise<readonly LongContinuityChapterEvidence[]> {
  // Keyed by lane, a later read of the same body replaces an earlier one, so the latest is what
  // gets checked.
  const reads = new Map(evidence.map((read) => [agentTargetLane(read.target), read]));
  const proofs: LongContinuityChapterEvidence[] = [];
  for (const chapterCardId of chapterIds) {
    const body = chapterTarget(chapterCardId, "body");
    const read = reads.get(agentTargetLane(body));
    // A body that was never read and one read only in part are refused alike.
    if (!read?.complete) throw new Error("连续性批次缺少每章正文的完整读取证据。");
    const { content, contentRevision } = await readCandidate(staging, body);
    // A difference in either text or revision is enough to refuse: the commit must not vouch for a
    // body that has changed since it was read.
    if (content !== read.content || !sameAgentRevision(contentRevision, read.revision)) {
      throw new Error("连续性章节正文 revision 已变化。");
    }
    proofs.push({ chapterCardId, bodyRevision: read.revision, fullRead: true });
  }
  return proofs;
}

function withOutputFiles(
  chapter: LongChapterFiles,
  { worldRevealsContent, characterContinuity }: ContinuityCheckpointOutputs,
  time: string,
): LongChapterFiles {
  // Starts from the chapter, with a file for world reveals if there is such a text, and adds each
  // character's files in turn. Two characters and a world text make three steps.
  return characterContinuity.reduce(
    (files, { characterId }) => withCharacterContinuity(files, characterId, time),
    worldRevealsContent === undefined ? chapter : withWorldReveals(chapter, time),
  );
}

async function checkpointWrites(
  baseIndex: LongWorkspaceIndex,
  operation: ContinuityCommitOperation,
  staging: Staging,
): Promise<readonly LongWorkspaceDocumentWrite[]> {
  const writes: LongWorkspaceDocumentWrite[] = [];
  for (const { target, content } of checkpointDocuments(operation)) {
    // Without a file in the base index there is nothing to read, so the candidate is asked only
    // about documents that already have one.
    const before =
      resolveLongTargetFileReference(baseIndex, target) && (await readCandidate(staging, target));
    // An existing document keeps its title and records the revision and text it replaces; a new
    // one gets the general title and neither of these overrides.
    writes.push({
      ...newDocumentWrite(target, before?.title ?? "连续性记录", content),
      ...(before && { baseRevision: before.contentRevision, beforeContent: before.content }),
    });
  }
  return writes;
}
