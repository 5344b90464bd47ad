import { describe, expect, it } from "vitest";
import { longLedgerCommitFileId } from "@/domain/novels/files/long-files";
import type { LongForeshadowing, LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { continuityBatchesInvalidatedByChapterDeletion } from "@/domain/standalone/ledger";
import { generatedNovel } from "../../../../tests/support/works/novel";
import {
  CHANGED_AT,
  commitRequest,
  fullReadings,
} from "../../../../tests/support/works/novel-changes";
import { beat } from "../../../../tests/support/works/small-novel";
import {
  type LongContinuityChapterEvidence,
  type LongContinuityCommitRequest,
  planLongContinuityCommitV2,
} from "./continuity-commit";

/** Chapters 1 to 4 in the first volume, 5 to 8 in the second; the ledger knows the first two. */
const NOVEL = parseLongWorkspaceIndex(
  generatedNovel({ chapters: 8, volumes: 2, characters: 3, recorded: 2 }),
);

function requestFor(
  chapters: readonly number[],
  changes: Partial<LongContinuityCommitRequest> = {},
): LongContinuityCommitRequest {
  return commitRequest(
    chapters.map((n) => `chapter_${n}`),
    changes,
  );
}

function commit(
  request: LongContinuityCommitRequest,
  index = NOVEL,
  evidence = fullReadings(request.chapterCardIds),
) {
  return planLongContinuityCommitV2(index, request, evidence);
}

describe("a commit of three chapters", () => {
  const { index, commit: entry, record, ...files } = commit(requestFor([3, 4, 5]));

  it("records them as one, across the end of a volume", () => {
    expect(index.ledger.commits.at(-1)).toEqual(entry);
    expect(entry).toMatchObject({
      mode: "text_files_batch",
      sequence: 3,
      chapterCardIds: ["chapter_3", "chapter_4", "chapter_5"],
      checkpointChapterCardId: "chapter_5",
      placementIds: ["placement_3", "placement_4", "placement_5"],
    });
    expect(index.chapters.map(({ commitId }) => commitId)).toEqual([
      "commit_1",
      "commit_2",
      "commit_new",
      "commit_new",
      "commit_new",
      null,
      null,
      null,
    ]);
    expect(index.ledger.committedThroughChapterId).toBe("chapter_5");
    expect(index.updatedAt).toBe(CHANGED_AT);
  });

  it("writes the record of what holds after the last of them", () => {
    const checkpoint = NOVEL.chapters[4];
    expect(record).toMatchObject({
      schemaVersion: 5,
      sequence: 3,
      chapterCardId: "chapter_5",
      commitMessage: "入城之后",
      committedThroughChapterId: "chapter_5",
    });
    expect(record.placementChanges[0]).toEqual({
      placementId: "placement_3",
      after: { status: "committed", commitId: "commit_new" },
      note: "入城之后",
    });
    expect(files.checkpointWritableFiles.map(({ id }) => id)).toEqual([
      checkpoint?.characterState.id,
      checkpoint?.handoff.id,
      checkpoint?.foreshadowingChanges.id,
      "file_chapter_5:continuity:character:character_1:current-state",
      "file_chapter_5:continuity:character:character_1:history",
    ]);
    expect(record.continuityFiles.map(({ fileId }) => fileId)).toEqual(
      files.checkpointWritableFiles.map(({ id }) => id),
    );
    expect(files.intermediateContinuityFiles[0]?.id).toBe("file_chapter_3:character-state");
  });

  it("leaves everything else as it was, down to the objects", () => {
    expect(index.plot.chapterCards).toBe(NOVEL.plot.chapterCards);
    expect(index.chapters[7]).toBe(NOVEL.chapters[7]);
    expect(NOVEL.ledger.commits).toHaveLength(2);
  });
});

/** The novel with one foreshadowing thread, whose beats are these. */
function withBeats(
  beats: readonly Partial<LongForeshadowingBeat>[],
  status: LongForeshadowing["status"] = "planned",
): LongWorkspaceIndex {
  const undecided = generatedNovel({ chapters: 8, volumes: 2, characters: 3, recorded: 0 });
  const thread: LongForeshadowing = {
    id: "foreshadow_1",
    title: "灯笼",
    coreQuestion: "",
    truthEventId: null,
    expectedReaderEffect: "",
    status,
    beats: beats.map((anchors, i) => beat(i + 1, anchors)),
  };
  return { ...undecided, plot: { ...undecided.plot, foreshadowing: [thread] } };
}

describe("the foreshadowing of a commit", () => {
  const decision = {
    foreshadowing_id: "foreshadow_1",
    beat_id: "beat_1",
    status: "committed",
    evidence: "第二段",
  } as const;

  it.each([
    ["a decision", { foreshadowingDecisions: [decision] }],
    ["its verification", { verifiedForeshadowBeatIds: ["beat_1"] }],
  ])("commits a beat that hangs on a placement alone, by %s", (_, by) => {
    const index = withBeats([{ placementId: "placement_1" }]);
    const [thread] = commit(requestFor([1], by), index).index.plot.foreshadowing;
    expect(thread).toMatchObject({
      status: "open",
      beats: [{ status: "committed", commitId: "commit_new", eventId: "event_1" }],
    });
  });

  it("drops the planned volume of such a beat when its event plays in another one", () => {
    const { plot, ...index } = withBeats([{ placementId: "placement_1", volumeId: "volume_1" }]);
    const storyEvents = plot.storyEvents.map((event) => ({ ...event, arcIds: ["arc_4"] }));
    const request = requestFor([1], { foreshadowingDecisions: [decision] });
    const result = commit(request, { ...index, plot: { ...plot, storyEvents } }).index;
    expect(result.plot.foreshadowing[0]?.beats[0]).toMatchObject({
      eventId: "event_1",
      volumeId: null,
    });
  });

  it("counts what nobody has verified as missed, and leaves other chapters alone", () => {
    const index = withBeats([{ chapterCardId: "chapter_1" }, { chapterCardId: "chapter_2" }]);
    const { index: result, record } = commit(requestFor([1]), index);
    expect(result.plot.foreshadowing[0]?.beats.map(({ status }) => status)).toEqual([
      "missed",
      "planned",
    ]);
    expect(record.foreshadowingThreadChanges).toEqual([
      { foreshadowingId: "foreshadow_1", after: "planned" },
    ]);
  });

  it("keeps an abandoned thread abandoned", () => {
    const index = withBeats([{ chapterCardId: "chapter_1" }], "abandoned");
    const { record } = commit(requestFor([1], { foreshadowingDecisions: [decision] }), index);
    expect(record.foreshadowingThreadChanges).toEqual([
      { foreshadowingId: "foreshadow_1", after: "abandoned" },
    ]);
  });

  it.each([
    ["none at all", []],
    ["the same twice", [decision, decision]],
  ])("refuses decisions that miss a touchpoint: %s", (_, foreshadowingDecisions) => {
    const index = withBeats([{ chapterCardId: "chapter_1" }, { placementId: "placement_1" }]);
    expect(() => commit(requestFor([1], { foreshadowingDecisions }), index)).toThrow(
      "伏笔触点决策必须完整覆盖整批章节的既有候选，且不能重复。",
    );
  });

  it("refuses a decision on another thread", () => {
    const index = withBeats([{ chapterCardId: "chapter_1" }]);
    const foreshadowingDecisions = [{ ...decision, foreshadowing_id: "foreshadow_2" }];
    expect(() => commit(requestFor([1], { foreshadowingDecisions }), index)).toThrow(
      "伏笔触点不属于本批次的既有候选或指定伏笔线。",
    );
  });
});

describe("the rules of the ledger", () => {
  const recordFile = {
    id: longLedgerCommitFileId("commit_1"),
    path: "long/ledger/new.json",
    updatedAt: CHANGED_AT,
  };
  const unwritten: LongWorkspaceIndex = {
    ...NOVEL,
    chapters: NOVEL.chapters.map((entry, i) =>
      i === 7 ? { ...entry, bodyStatus: "empty" } : entry,
    ),
  };
  const readings = fullReadings(["chapter_3", "chapter_4"]);

  // Each request breaks its rule and every later one that it can.
  it.each<[string, string, LongContinuityCommitRequest, LongContinuityChapterEvidence[]?]>([
    [
      "checkpoint",
      "批次末章或章节集合无效。",
      requestFor([8, 1], { checkpointChapterId: "chapter_8" }),
    ],
    ["checkpoint", "批次末章或章节集合无效。", requestFor([3, 3])],
    ["chapter-order", "连续性批次必须按叙事顺序选择连续章节。", requestFor([8, 1])],
    ["chapter-order", "连续性批次必须按叙事顺序选择连续章节。", requestFor([3, 5])],
    ["chapter-order", "连续性批次必须按叙事顺序选择连续章节。", requestFor([9])],
    ["chapter-not-written", "连续性批次只接受正文已写的章节。", requestFor([8]), []],
    ["chapter-committed", "连续性批次不能包含已提交章节。", requestFor([2, 3]), []],
    [
      "missing-full-read",
      "每个批次章节都必须有且只有一份完整读取证据。",
      requestFor([3, 4], { verifiedForeshadowBeatIds: ["beat_none"] }),
      readings.slice(1),
    ],
    [
      "missing-full-read",
      "多章提交前必须完整读取每章正文。",
      requestFor([3, 4], { verifiedForeshadowBeatIds: ["beat_none"] }),
      readings.map((reading) => ({ ...reading, fullRead: false })),
    ],
    [
      "foreshadow-evidence",
      "连续性账本只能核验设计中已存在且落在本批次的伏笔触点。",
      requestFor([3], { verifiedForeshadowBeatIds: ["beat_8"], commitId: "commit_1" }),
    ],
    [
      "duplicate-identity",
      "连续性提交或批次 ID 已存在。",
      requestFor([3], { commitId: "commit_1", recordFile }),
    ],
    [
      "record-file",
      "账本记录文件已被使用。",
      requestFor([3], { recordFile, committedAt: NOVEL.updatedAt }),
    ],
    [
      "timestamp",
      "提交时间必须晚于当前结构。",
      requestFor([3], { committedAt: "2026-01-01T08:00:00Z" }),
    ],
  ])("refuses in their order: %s (%s)", (code, message, request, evidence) => {
    expect(() => commit(request, unwritten, evidence)).toThrow(
      expect.objectContaining({ name: "LongContinuityRuleError", code, message }),
    );
  });
});

it("names the commits that fall with a deleted chapter, and all that they covered", () => {
  const { index } = commit(requestFor([3, 4, 5]));
  expect(continuityBatchesInvalidatedByChapterDeletion(index, ["chapter_4", "chapter_1"])).toEqual({
    commitIds: ["commit_1", "commit_new"],
    batchIds: ["commit_1", "commit_new"],
    chapterCardIds: ["chapter_1", "chapter_3", "chapter_4", "chapter_5"],
  });
});
