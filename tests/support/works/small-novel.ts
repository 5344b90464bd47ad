/*
 * Builds a novel's workspace index whose ledger state follows from one argument, the chapters
 * recorded by each commit. The commits are made first; the status of placements and beats, the
 * commit ids of chapters and the point the ledger has reached are then looked up in them, so they
 * agree. The finished index goes through the index parser, as does the variant with an added fact.
 * Ids are numbered from 1, while the arrays they come from are indexed from 0.
 */
import { canonicalChapterFiles } from "@/domain/novels/files/canonical-chapter-files";
import {
  LONG_BOOK_LINE_FILE_ID,
  longLedgerCommitFileId,
  longStoryPlotBodyFileId,
  longWorldbuildingFileId,
  longWorldbuildingItemFileId,
  longWorldbuildingOverviewFileId,
} from "@/domain/novels/files/long-files";
import {
  canonicalCharacterFiles,
  longReference,
  longStorageKey,
  longStoryPlotFilePath,
  longWorldbuildingContentPath,
  longWorldbuildingItemContentPath,
  longWorldbuildingOverviewContentPath,
} from "@/domain/novels/files/long-layout";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongLedgerCommit } from "@/domain/novels/ledger/commits";
import type {
  LongContinuityFact,
  LongContinuityProjection,
} from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";

export const WRITTEN_AT = "2026-01-01T00:00:00.000Z";

/** The arc of each chapter: arcs 1 and 2 are in the first volume, arc 3 in the second. */
const ARC_OF_CHAPTER = [1, 1, 1, 2, 2, 3, 3];

/**
 * A small novel: chapters 1 to 5 in one volume, 6 and 7 in the next, event and placement
 * n in chapter n. Beat 1 names chapter 1, beat 2 hangs on placement 5 alone, beat 3 on event 7.
 *
 * Each list of chapters is one commit of the ledger. Chapter 5 is never recorded.
 */
export function smallNovel(
  recorded: readonly (readonly number[])[] = [[1], [2, 3, 4]],
): LongWorkspaceIndex {
  // The position in the list numbers the commit: the default gives commit_1 for chapter 1 and
  // commit_2 for chapters 2 to 4.
  const commits = recorded.map((chapters, i) => ledgerCommit(i + 1, chapters));
  // Returns status and commitId as a pair to be spread into a placement or beat, so that neither
  // can be set without the other.
  const commitOf = (chapter: number) => {
    // If a chapter is listed in two commits, the first one counts.
    const commit = commits.find(({ chapterCardIds }) =>
      chapterCardIds?.includes(`chapter_${chapter}`),
    );
    // The const assertions keep the two statuses as literal types instead of widening them to
    // string.
    return commit
      ? { status: "committed" as const, commitId: commit.id }
      : { status: "planned" as const, commitId: null };
  };
  // The index of the first unrecorded chapter equals the number of recorded chapters before it. By
  // default chapter 5 is found at index 4, which gives chapter_4; with no commits it is 0, which
  // gives null. A gap ends the run: [[1], [3]] gives chapter_1. This relies on some chapter
  // staying unrecorded, since findIndex otherwise returns -1.
  const through = ARC_OF_CHAPTER.findIndex((_, i) => commitOf(i + 1).commitId === null);

  // The order of chapters restarts in each volume: index 4 gets 5, while indexes 5 and 6 get 1 and
  // 2 in volume_2. Story order runs on from 1 to 7. The foreshadowing counts as open once chapter
  // 1, where beat 1 plants it, is recorded.
  return parseLongWorkspaceIndex({
    schemaVersion: 1,
    bookId: "longbook_small",
    updatedAt: WRITTEN_AT,
    bookLine: longReference(LONG_BOOK_LINE_FILE_ID, "long/plot/book-line.md", WRITTEN_AT),
    worldbuilding: [
      {
        id: "world_1",
        title: "势力",
        order: 1,
        format: "text",
        contentAuthority: "markdown",
        file: longReference(
          longWorldbuildingFileId("world_1"),
          longWorldbuildingContentPath("world_1"),
          WRITTEN_AT,
        ),
      },
      {
        id: "world_2",
        title: "地理",
        order: 2,
        format: "list",
        contentAuthority: "files",
        overview: longReference(
          longWorldbuildingOverviewFileId("world_2"),
          longWorldbuildingOverviewContentPath("world_2"),
          WRITTEN_AT,
        ),
        items: ["worlditem_1", "worlditem_2"].map((id, i) => ({
          id,
          title: ["北境", "南海"][i],
          order: i + 1,
          file: longReference(
            longWorldbuildingItemFileId(id),
            longWorldbuildingItemContentPath("world_2", id),
            WRITTEN_AT,
          ),
        })),
      },
    ],
    characters: [
      { id: "character_1", name: "沈青", group: "protagonist", order: 1, aliases: [] },
      { id: "character_2", name: "陆远", group: "passerby", order: 1, aliases: [] },
      { id: "character_3", name: "阿九", group: "passerby", order: 2, aliases: [] },
    ],
    characterFiles: [1, 2, 3].map((n) => canonicalCharacterFiles(`character_${n}`, WRITTEN_AT)),
    plot: {
      volumes: [
        { id: "volume_1", title: "卷一", order: 1, summary: "" },
        { id: "volume_2", title: "卷二", order: 2, summary: "" },
      ],
      arcs: [
        { id: "arc_1", volumeId: "volume_1", title: "入京", order: 1, outline: "" },
        { id: "arc_2", volumeId: "volume_1", title: "夜宴", order: 2, outline: "" },
        { id: "arc_3", volumeId: "volume_2", title: "远行", order: 1, outline: "" },
      ],
      chapterCards: ARC_OF_CHAPTER.map((arc, i) => ({
        id: `chapter_${i + 1}`,
        volumeId: i < 5 ? "volume_1" : "volume_2",
        primaryArcId: `arc_${arc}`,
        title: `第${i + 1}章`,
        narrativeOrder: i < 5 ? i + 1 : i - 4,
      })),
      storyEvents: ARC_OF_CHAPTER.map((arc, i) => ({
        id: `event_${i + 1}`,
        title: `事件${i + 1}`,
        summary: "",
        timeMode: "sequence",
        timeLabel: "",
        storyOrder: i + 1,
        location: "",
        arcIds: [`arc_${arc}`],
        characterIds: ["character_1"],
      })),
      storyPlots: [
        {
          id: "storyplot_1",
          arcId: "arc_1",
          title: "城门",
          order: 1,
          file: longReference(
            longStoryPlotBodyFileId("storyplot_1"),
            longStoryPlotFilePath("storyplot_1"),
            WRITTEN_AT,
          ),
        },
      ],
      eventConnections: [],
      narrativePlacements: ARC_OF_CHAPTER.map((_, i) => ({
        id: `placement_${i + 1}`,
        eventId: `event_${i + 1}`,
        chapterCardId: `chapter_${i + 1}`,
        orderInChapter: 1,
        mode: "scene",
        disclosure: "full",
        writingPrompt: "",
        ...commitOf(i + 1),
      })),
      foreshadowing: [
        {
          id: "foreshadow_1",
          title: "玉佩",
          coreQuestion: "玉佩是谁的？",
          truthEventId: null,
          expectedReaderEffect: "",
          status: commitOf(1).commitId === null ? "planned" : "open",
          beats: [
            beat(1, { type: "plant", chapterCardId: "chapter_1", ...commitOf(1) }),
            beat(2, { type: "reinforce", placementId: "placement_5" }),
            beat(3, { type: "payoff", eventId: "event_7", arcId: "arc_3", volumeId: "volume_2" }),
          ],
        },
      ],
    },
    chapters: ARC_OF_CHAPTER.map((_, i) => ({
      ...canonicalChapterFiles(`chapter_${i + 1}`, WRITTEN_AT),
      commitId: commitOf(i + 1).commitId,
    })),
    ledger: {
      committedThroughChapterId: through === 0 ? null : `chapter_${through}`,
      commits,
      projection: ledgerProjection(commits.length),
    },
  });
}

/** What the ledger knows after its nth commit. */
export function ledgerProjection(n: number): LongContinuityProjection {
  // Takes the number of commits, not an index, so 0 means an empty ledger and gives null. The
  // lists stay empty whatever n is.
  return {
    throughCommitId: n === 0 ? null : `commit_${n}`,
    facts: [],
    knowledge: [],
    openLoops: [],
    latestHandoff: null,
  };
}

/** The novel with a fact about this object, which its first commit has recorded. */
export function withLedgerFact(
  novel: LongWorkspaceIndex,
  { domain, subjectId }: Pick<LongContinuityFact, "domain" | "subjectId">,
): LongWorkspaceIndex {
  // The source is fixed to commit_1 and chapter_1, so the novel passed in should have chapter 1 in
  // its first commit, as the default one does.
  const fact: LongContinuityFact = {
    factId: "fact_1",
    domain,
    subjectId,
    field: "气候",
    value: "多雨",
    sourceCommitId: "commit_1",
    sourceChapterCardId: "chapter_1",
    evidence: "原文",
  };
  // Replaces the facts instead of adding to them, so a second call keeps only its own fact.
  const projection = { ...novel.ledger.projection, facts: [fact] };
  // The spreads copy each level that changes, which leaves the given novel as it was.
  return parseLongWorkspaceIndex({ ...novel, ledger: { ...novel.ledger, projection } });
}

function ledgerCommit(n: number, chapters: readonly number[]): LongLedgerCommit {
  const chapterCardIds = chapters.map((chapter) => `chapter_${chapter}`);
  // The checkpoint is the last chapter listed, not the highest: [2, 3, 4] gives chapter_4.
  // Chapters should therefore be passed in reading order, and an empty list yields an empty id.
  const checkpoint = chapterCardIds.at(-1) ?? "";
  const id = `commit_${n}`;
  // Placement n belongs to chapter n, so the placement ids come straight from the chapter numbers.
  // Only beat_1 can be listed, as it is the one beat that takes its status from a commit; this
  // must match the beats in the index.
  return {
    id,
    mode: "text_files_batch",
    sequence: n,
    chapterCardId: checkpoint,
    chapterCardIds,
    checkpointChapterCardId: checkpoint,
    committedAt: WRITTEN_AT,
    placementIds: chapters.map((chapter) => `placement_${chapter}`),
    foreshadowingBeatIds: chapters.includes(1) ? ["beat_1"] : [],
    recordFile: longReference(
      longLedgerCommitFileId(id),
      `long/ledger/${longStorageKey(id)}.json`,
      WRITTEN_AT,
    ),
  };
}

/**
 * The defaults describe a planned beat tied to nothing. The anchors are spread last, so a recorded
 * beat overrides both status and commitId.
 */
export function beat(n: number, anchors: Partial<LongForeshadowingBeat>): LongForeshadowingBeat {
  return {
    id: `beat_${n}`,
    type: "plant",
    order: n,
    eventId: null,
    placementId: null,
    chapterCardId: null,
    plannedScope: "",
    note: "",
    status: "planned",
    commitId: null,
    ...anchors,
  };
}
