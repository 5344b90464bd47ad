import { describe, expect, it, vi } from "vitest";
import { type ParseResult, safeParse } from "@/domain/core/schema";
import { canonicalCharacterContinuity } from "@/domain/novels/files/canonical-chapter-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import { canonicalLongWorkspaceIndexSchema, parseLongWorkspaceIndex } from "./index-validation";

const TIME = "2026-01-01T00:00:00.000Z";
const LATER = "2026-02-01T00:00:00.000Z";

const SOURCE = { sourceCommitId: "commit_1", sourceChapterCardId: "chapter_1", evidence: "原文" };

const KNOWLEDGE = { ...SOURCE, factId: "fact_1", level: "knows" };

const ITEM = {
  id: "worlditem_1",
  title: "北境",
  order: 1,
  file: { id: "file_worlditem_1:content", path: "long/north.md", updatedAt: TIME },
};

const BEAT = {
  id: "beat_8",
  type: "plant",
  order: 2,
  eventId: null,
  placementId: null,
  chapterCardId: null,
  plannedScope: " ",
  note: "",
  status: "planned",
  commitId: null,
};

/** The fields to overwrite in the small novel, and the expected issues in order. */
type Damage = readonly [what: string, fields: Readonly<Record<string, unknown>>, issues: string];

const DAMAGES: readonly Damage[] = [
  [
    "fixed files",
    {
      "bookLine.id": "file_other",
      characterOverview: { id: "file_overview", path: "long/characters/all.md", updatedAt: TIME },
    },
    `
      bookLine.id: Book-line file id must be file_long-book-line.
      characterOverview.id: Character overview file id must be file_characters:overview.
      characterOverview.path: Character overview file path must be long/characters/overview.md.
    `,
  ],
  [
    "worldbuilding",
    {
      "worldbuilding.0.id": "world_2",
      "worldbuilding.0.file.id": "file_world_2:content",
      "worldbuilding.0.order": 3,
      "worldbuilding.1.items.1.order": 3,
    },
    `
      worldbuilding.1.id: Duplicate worldbuilding category id: world_2
      worldbuilding.1.order: Worldbuilding category order must be unique and contiguous from 1.
      worldbuilding.0.order: Worldbuilding category order must be unique and contiguous from 1.
      worldbuilding.1.items.1.order: Worldbuilding item order must be unique and contiguous from 1.
    `,
  ],
  [
    "one item in two categories",
    {
      "worldbuilding.0": {
        id: "world_1",
        title: "势力",
        order: 1,
        format: "list",
        contentAuthority: "files",
        items: [
          {
            id: "worlditem_2",
            title: "南海",
            order: 1,
            file: { id: "file_worlditem_2:content", path: "long/sea.md", updatedAt: TIME },
          },
        ],
      },
    },
    `
      worldbuilding.1.items: Duplicate worldbuilding item id: worlditem_2
      worldbuilding.1.items.1.file.id: Duplicate long-form file id: file_worlditem_2:content
    `,
  ],
  [
    "character types and characters",
    {
      "characterTypes.0.id": "minor_supporting",
      "characterTypes.1.order": 5,
      "characters.1.id": "character_3",
      "characters.2.order": 3,
    },
    `
      characterTypes.2.id: Duplicate character type id: minor_supporting
      characterTypes.2.order: Character type order must be unique and contiguous from 1.
      characterTypes.3.order: Character type order must be unique and contiguous from 1.
      characterTypes.1.order: Character type order must be unique and contiguous from 1.
      characters.0.group: Character group must reference an existing character type.
      characters.2.id: Duplicate character id: character_3
      characters.2.order: Character group passerby order must be unique and contiguous from 1.
      characterFiles.1.characterId: Character file index must reference an existing character.
    `,
  ],
  [
    "the files of characters",
    { "characterFiles.2": smallNovel().characterFiles[0] },
    `
      characterFiles.2.characterId: Duplicate character file index: character_1
      characterFiles: Missing file index for character character_3.
      characterFiles.2.coreProfile.id: Duplicate long-form file id: file_character_1:core-profile
      characterFiles.2.relationships.id: Duplicate long-form file id: file_character_1:relationships
      characterFiles.2.coreProfile.path: Duplicate portable long-form file path: long/characters/fd064c32046098f8efcafe6a727bd5da/core-profile.md
      characterFiles.2.relationships.path: Duplicate portable long-form file path: long/characters/fd064c32046098f8efcafe6a727bd5da/relationships.md
    `,
  ],
  [
    "volumes and arcs",
    {
      "plot.volumes.2": { id: "volume_2", title: "卷二", order: 2, summary: "" },
      "plot.arcs.3": { id: "arc_1", volumeId: "volume_1", title: "入京", order: 1, outline: "" },
      "plot.arcs.4": { id: "arc_4", volumeId: "volume_9", title: "归来", order: 2, outline: "" },
    },
    `
      plot.volumes.2.id: Duplicate volume id: volume_2
      plot.volumes.2.order: Volume order must be unique and contiguous from 1.
      plot.arcs.3.id: Duplicate arc id: arc_1
      plot.arcs.4.volumeId: Arc must reference an existing volume.
      plot.arcs.3.order: Arc group volume_1 order must be unique and contiguous from 1.
      plot.arcs.1.order: Arc group volume_1 order must be unique and contiguous from 1.
      plot.arcs.4.order: Arc group volume_9 order must be unique and contiguous from 1.
    `,
  ],
  [
    "chapter cards",
    {
      "plot.chapterCards.0.primaryArcId": "arc_9",
      "plot.chapterCards.1.primaryArcId": "arc_3",
      "plot.chapterCards.2.narrativeOrder": 2,
      "plot.chapterCards.4.volumeId": "volume_9",
      "plot.chapterCards.4.primaryArcId": null,
      "plot.chapterCards.6.id": "chapter_6",
    },
    `
      plot.chapterCards.6.id: Duplicate chapter-card id: chapter_6
      plot.chapterCards.0.primaryArcId: Chapter card must reference an existing primary arc.
      plot.chapterCards.1.primaryArcId: Chapter card and primary arc must belong to the same volume.
      plot.chapterCards.4.volumeId: Chapter card must reference an existing volume.
      plot.chapterCards.2.narrativeOrder: Chapter narrative order in volume_1 order must be unique and contiguous from 1.
      plot.chapterCards.4.narrativeOrder: Chapter narrative order in volume_9 order must be unique and contiguous from 1.
      plot.narrativePlacements.6.chapterCardId: Narrative placement must reference an existing chapter card.
      chapters.6.chapterCardId: Chapter file index must reference an existing chapter card.
    `,
  ],
  [
    "story plots",
    { "plot.storyPlots.1": { ...smallNovel().plot.storyPlots[0], arcId: "arc_9", order: 2 } },
    `
      plot.storyPlots.1.id: Duplicate story-plot id: storyplot_1
      plot.storyPlots.1.arcId: Story plot must reference an existing arc.
      plot.storyPlots.1.order: Story-plot group arc_9 order must be unique and contiguous from 1.
      plot.storyPlots.1.file.id: Duplicate long-form file id: file_storyplot_1:body
      plot.storyPlots.1.file.path: Duplicate portable long-form file path: long/story-plots/storyplot_1/body.md
    `,
  ],
  [
    "story events",
    {
      "plot.storyEvents.0.id": "event_2",
      "plot.storyEvents.2.storyOrder": 2,
      "plot.storyEvents.3.arcIds": ["arc_2", "arc_9"],
      "plot.storyEvents.3.characterIds": ["character_9"],
    },
    `
      plot.storyEvents.1.id: Duplicate story-event id: event_2
      plot.storyEvents.2.storyOrder: Story event order must be unique and contiguous from 1.
      plot.storyEvents.3.arcIds.1: Story event must reference an existing arc.
      plot.storyEvents.3.characterIds.0: Story event must reference an existing character.
      plot.narrativePlacements.0.eventId: Narrative placement must reference an existing event.
    `,
  ],
  [
    "event connections",
    {
      "plot.eventConnections": [
        connection(1, "event_1", "before", "event_2"),
        connection(2, "event_2", "before", "event_3"),
        connection(2, "event_3", "before", "event_1"),
        connection(4, "event_1", "before", "event_2"),
        connection(5, "event_1", "causes", "event_2"),
        connection(6, "event_8", "before", "event_9"),
      ],
    },
    `
      plot.eventConnections.2.id: Duplicate event-connection id: connection_2
      plot.eventConnections.3: Duplicate event connection: event_1\0event_2\0before
      plot.eventConnections.5.sourceEventId: Event connection source must reference an existing event.
      plot.eventConnections.5.targetEventId: Event connection target must reference an existing event.
      plot.eventConnections: Before-event connections cannot form a cycle.
    `,
  ],
  [
    "a circle of causes, which may be",
    {
      "plot.eventConnections": [
        connection(1, "event_1", "causes", "event_2"),
        connection(2, "event_2", "causes", "event_1"),
      ],
    },
    "",
  ],
  [
    "narrative placements",
    {
      "plot.narrativePlacements.4.eventId": "event_9",
      "plot.narrativePlacements.5.id": "placement_7",
      "plot.narrativePlacements.5.orderInChapter": 2,
      "plot.narrativePlacements.6.chapterCardId": "chapter_9",
    },
    `
      plot.narrativePlacements.6.id: Duplicate narrative-placement id: placement_7
      plot.narrativePlacements.4.eventId: Narrative placement must reference an existing event.
      plot.narrativePlacements.6.chapterCardId: Narrative placement must reference an existing chapter card.
      plot.narrativePlacements.5.orderInChapter: Narrative placement order in chapter_6 order must be unique and contiguous from 1.
    `,
  ],
  [
    "foreshadowing threads",
    {
      "plot.foreshadowing.0.status": "planned",
      "plot.foreshadowing.0.truthEventId": "event_9",
      "plot.foreshadowing.0.beats.1.order": 3,
      "plot.foreshadowing.1": { ...smallNovel([]).plot.foreshadowing[0], status: "abandoned" },
    },
    `
      plot.foreshadowing.1.id: Duplicate foreshadowing id: foreshadow_1
      plot.foreshadowing.0.status: Foreshadowing status must be open, derived from its committed beats, unless it is explicitly abandoned.
      plot.foreshadowing.0.truthEventId: Foreshadowing truth must reference an existing event.
      plot.foreshadowing.0.beats.1.order: Foreshadowing beats in foreshadow_1 order must be unique and contiguous from 1.
      plot.foreshadowing.1.beats.0.id: Duplicate foreshadowing-beat id: beat_1
      plot.foreshadowing.1.beats.1.id: Duplicate foreshadowing-beat id: beat_2
      plot.foreshadowing.1.beats.2.id: Duplicate foreshadowing-beat id: beat_3
    `,
  ],
  [
    "what a beat names",
    {
      "plot.foreshadowing.0.beats.1.volumeId": "volume_9",
      "plot.foreshadowing.0.beats.1.arcId": "arc_9",
      "plot.foreshadowing.0.beats.1.eventId": "event_9",
      "plot.foreshadowing.0.beats.1.placementId": "placement_9",
      "plot.foreshadowing.0.beats.1.chapterCardId": "chapter_9",
    },
    `
      plot.foreshadowing.0.beats.1.volumeId: Foreshadowing beat must reference an existing planning volume.
      plot.foreshadowing.0.beats.1.arcId: Foreshadowing beat must reference an existing planning arc.
      plot.foreshadowing.0.beats.1.eventId: Foreshadowing beat must reference an existing event.
      plot.foreshadowing.0.beats.1.placementId: Foreshadowing beat must reference an existing placement.
      plot.foreshadowing.0.beats.1.chapterCardId: Foreshadowing beat must reference an existing chapter card.
    `,
  ],
  [
    "what a beat is planned for and what it is bound to",
    {
      "plot.foreshadowing.0.beats.1.volumeId": "volume_2",
      "plot.foreshadowing.0.beats.1.arcId": "arc_1",
      "plot.foreshadowing.0.beats.1.eventId": "event_4",
      "plot.foreshadowing.0.beats.1.placementId": "placement_6",
      "plot.foreshadowing.0.beats.1.chapterCardId": "chapter_5",
    },
    `
      plot.foreshadowing.0.beats.1.arcId: Foreshadowing beat planning arc must belong to its planning volume.
      plot.foreshadowing.0.beats.1.volumeId: Foreshadowing beat planning volume must match its concrete chapter.
      plot.foreshadowing.0.beats.1.arcId: Foreshadowing beat planning arc must match its concrete chapter.
      plot.foreshadowing.0.beats.1.volumeId: Foreshadowing beat planning volume must match its concrete event.
      plot.foreshadowing.0.beats.1.arcId: Foreshadowing beat planning arc must match its concrete event.
      plot.foreshadowing.0.beats.1.eventId: Foreshadowing beat event must match its placement event.
      plot.foreshadowing.0.beats.1.chapterCardId: Foreshadowing beat chapter must match its placement chapter.
    `,
  ],
  [
    "a committed beat and its placement",
    { "plot.foreshadowing.0.beats.0.placementId": "placement_5" },
    `
      plot.foreshadowing.0.beats.0.placementId: A committed foreshadowing beat requires its bound placement to be committed.
      plot.foreshadowing.0.beats.0.eventId: A committed foreshadowing beat must carry the same event as its bound placement.
      plot.foreshadowing.0.beats.0.commitId: A committed foreshadowing beat and its bound placement must share one ledger commit.
      plot.foreshadowing.0.beats.0.chapterCardId: Foreshadowing beat chapter must match its placement chapter.
    `,
  ],
  [
    "the files of chapters",
    {
      "chapters.5": smallNovel().chapters[6],
      "chapters.4.characterContinuity": [
        canonicalCharacterContinuity("chapter_5", "character_9", TIME),
      ],
      "plot.chapterCards.4.id": "chapter_8",
    },
    `
      plot.narrativePlacements.4.chapterCardId: Narrative placement must reference an existing chapter card.
      chapters.6.chapterCardId: Duplicate chapter file index: chapter_7
      chapters.4.chapterCardId: Chapter file index must reference an existing chapter card.
      chapters.4.characterContinuity.0.characterId: Chapter character continuity must reference an existing character.
      chapters: Missing three-file index for chapter chapter_8.
      chapters: Missing three-file index for chapter chapter_6.
      chapters.6.body.id: Duplicate long-form file id: file_chapter_7:body
      chapters.6.card.id: Duplicate long-form file id: file_chapter_7:card
      chapters.6.characterState.id: Duplicate long-form file id: file_chapter_7:character-state
      chapters.6.handoff.id: Duplicate long-form file id: file_chapter_7:handoff
      chapters.6.foreshadowingChanges.id: Duplicate long-form file id: file_chapter_7:continuity:foreshadowing-changes
      chapters.6.body.path: Duplicate portable long-form file path: long/chapters/ccdc2da096c2b999991b0f76fd92463b/body.md
      chapters.6.card.path: Duplicate portable long-form file path: long/chapters/ccdc2da096c2b999991b0f76fd92463b/card.md
      chapters.6.characterState.path: Duplicate portable long-form file path: long/chapters/ccdc2da096c2b999991b0f76fd92463b/character-state.md
      chapters.6.handoff.path: Duplicate portable long-form file path: long/chapters/ccdc2da096c2b999991b0f76fd92463b/handoff.md
      chapters.6.foreshadowingChanges.path: Duplicate portable long-form file path: long/continuity/chapters/chapter_7/foreshadowing-changes.md
    `,
  ],
  [
    "files in one place",
    {
      writeReceipts: [
        { id: "file_long-book-line", path: "long/receipts/1.md", updatedAt: TIME },
        { id: "file_receipt", path: "long/RECEIPTS/1.md", updatedAt: TIME },
      ],
      "chapters.6.body.path":
        "long/continuity/chapters/chapter_7/characters/character_1/history.md",
      "chapters.6.characterContinuity": [
        canonicalCharacterContinuity("chapter_7", "character_1", TIME),
      ],
    },
    `
      writeReceipts.0.id: Duplicate long-form file id: file_long-book-line
      writeReceipts.1.path: Duplicate portable long-form file path: long/receipts/1.md
      chapters.6.characterContinuity.0.history.path: Duplicate portable long-form file path: long/continuity/chapters/chapter_7/characters/character_1/history.md
    `,
  ],
  [
    "a body in the place of a continuity file",
    { "chapters.6.body.path": "long/continuity/chapters/chapter_7/foreshadowing-changes.md" },
    `
      chapters.6.foreshadowingChanges.path: Duplicate portable long-form file path: long/continuity/chapters/chapter_7/foreshadowing-changes.md
    `,
  ],
  [
    "a path that differs in letter case and Unicode form alone",
    { "bookLine.path": "long/caf\u00e9.md", "chapters.6.card.path": "long/CAFE\u0301.md" },
    `
      chapters.6.card.path: Duplicate portable long-form file path: long/caf\u00e9.md
    `,
  ],
  [
    "the chapters of commits",
    {
      "ledger.commits.1.sequence": 1,
      "ledger.commits.1.chapterCardIds": ["chapter_1", "chapter_2", "chapter_9", "chapter_4"],
      "chapters.4.commitId": "commit_2",
    },
    `
      ledger.commits.1.sequence: Ledger record sequence must be strictly increasing and stored in order.
      ledger.commits.1.chapterCardIds.0: Duplicate committed chapter: chapter_1
      ledger.commits.1.chapterCardIds.2: Ledger commit must reference an existing chapter card.
      chapters.2.commitId: Chapter record id must match its ledger record.
      chapters.4.commitId: Chapter record id must match its ledger record.
      ledger.committedThroughChapterId: Committed-through chapter must match the highest contiguous recorded chapter.
      ledger.commits.1.placementIds.1: Ledger placement decision must belong to the committed chapter.
      plot.narrativePlacements.2.commitId: A placement in an uncommitted chapter cannot reference a ledger commit.
    `,
  ],
  [
    "two commits of one id",
    {
      "ledger.commits.0.id": "commit_2",
      "ledger.commits.0.recordFile.id": "file_commit_2:ledger",
    },
    `
      ledger.commits.1.recordFile.id: Duplicate long-form file id: file_commit_2:ledger
      ledger.commits.1.id: Duplicate ledger commit id: commit_2
      chapters.0.commitId: Chapter record id must match its ledger record.
      ledger.commits.0.placementIds.0: Ledger placement decision must carry the same commit id.
      ledger.commits.0.foreshadowingBeatIds.0: Ledger beat decision must carry the same commit id.
      plot.narrativePlacements.0.commitId: Every placement in a committed chapter must be decided by that chapter commit.
      plot.narrativePlacements.0.commitId: Placement commit id must reference an indexed ledger commit.
      plot.foreshadowing.0.beats.0.commitId: Every foreshadowing beat in a committed chapter must be decided by that chapter commit.
      plot.foreshadowing.0.beats.0.commitId: Foreshadowing beat commit id must reference an indexed ledger commit.
    `,
  ],
  [
    "what commits decide",
    {
      "ledger.commits.0.placementIds": ["placement_9", "placement_2"],
      "ledger.commits.0.foreshadowingBeatIds": ["beat_9", "beat_3"],
    },
    `
      ledger.commits.0.placementIds.0: Ledger placement decision must reference an existing placement.
      ledger.commits.0.placementIds.1: Ledger placement decision must belong to the committed chapter.
      ledger.commits.0.placementIds.1: Ledger placement decision must carry the same commit id.
      ledger.commits.0.foreshadowingBeatIds.0: Ledger beat decision must reference an existing beat.
      ledger.commits.0.foreshadowingBeatIds.1: Ledger beat decision must resolve to and belong to the committed chapter.
      ledger.commits.0.foreshadowingBeatIds.1: Ledger beat decision must carry the same commit id.
      plot.narrativePlacements.0.commitId: Committed placement must be indexed by its ledger commit.
      plot.foreshadowing.0.beats.0.commitId: Committed foreshadowing beat must be indexed by its ledger commit.
    `,
  ],
  [
    "placements and beats that name the wrong commit",
    {
      "plot.narrativePlacements.1.status": "written",
      "plot.narrativePlacements.1.commitId": null,
      "plot.narrativePlacements.4.status": "missed",
      "plot.narrativePlacements.4.commitId": "commit_9",
      "plot.foreshadowing.0.beats.0.commitId": "commit_9",
      "plot.foreshadowing.0.beats.1.status": "missed",
      "plot.foreshadowing.0.beats.1.commitId": "commit_2",
    },
    `
      ledger.commits.0.foreshadowingBeatIds.0: Ledger beat decision must carry the same commit id.
      ledger.commits.1.placementIds.0: Ledger placement decision must carry the same commit id.
      plot.narrativePlacements.1.commitId: Every placement in a committed chapter must be decided by that chapter commit.
      plot.narrativePlacements.4.commitId: A placement in an uncommitted chapter cannot reference a ledger commit.
      plot.narrativePlacements.4.commitId: Placement commit id must reference an indexed ledger commit.
      plot.foreshadowing.0.beats.0.commitId: Every foreshadowing beat in a committed chapter must be decided by that chapter commit.
      plot.foreshadowing.0.beats.0.commitId: Foreshadowing beat commit id must reference an indexed ledger commit.
      plot.foreshadowing.0.beats.1.commitId: A foreshadowing beat without a committed chapter cannot reference a ledger commit.
      plot.foreshadowing.0.beats.1.commitId: Committed foreshadowing beat must be indexed by its ledger commit.
    `,
  ],
  [
    "what the ledger knows",
    {
      "ledger.projection": {
        throughCommitId: "commit_1",
        facts: [
          fact(1, "plot", "longbook_small"),
          fact(2, "foreshadowing", "beat_1"),
          fact(3, "world", "worlditem_1"),
          { ...fact(4, "character", "character_1"), sourceChapterCardId: "chapter_2" },
          { ...fact(5, "relationship", "character_1"), sourceCommitId: "commit_9" },
          {
            ...fact(6, "world", "world_1"),
            sourceCommitId: "commit_2",
            sourceChapterCardId: "chapter_4",
          },
        ],
        knowledge: [
          { ...SOURCE, factId: "fact_1", audienceType: "reader", audienceId: null, level: "knows" },
          {
            ...SOURCE,
            factId: "fact_1",
            audienceType: "character",
            audienceId: "character_9",
            level: "knows",
          },
        ],
        openLoops: [loop(1, "continuity", "anything_1"), loop(2, "plot", "anything_1")],
        latestHandoff: {
          summary: "天亮前出城",
          mustCarry: [],
          nextChapterConstraints: [],
          openLoops: ["loop_1"],
          chapterCardId: "chapter_2",
          commitId: "commit_1",
        },
      },
    },
    `
      ledger.projection.latestHandoff.chapterCardId: The latest continuity handoff chapter must match its source commit.
      ledger.projection.facts.2.subjectId: Continuity facts must reference an existing object in their domain.
      ledger.projection.facts.3.sourceChapterCardId: Continuity projection entry chapter must match its source commit.
      ledger.projection.facts.4.sourceCommitId: Continuity projection entries must reference an indexed source commit.
      ledger.projection.facts.5.sourceCommitId: Continuity projection entries cannot come from after the projection watermark.
      ledger.projection.knowledge.1.audienceId: Character knowledge must reference an existing character.
      ledger.projection.openLoops.1.subjectId: Continuity open-loop subjects must reference an existing object in their domain.
    `,
  ],
  [
    "a watermark that no commit has",
    { "ledger.projection.throughCommitId": "commit_9" },
    `
      ledger.projection.throughCommitId: Continuity projection watermark must reference an indexed ledger commit.
    `,
  ],
  [
    "the files that categories, characters and story plots own",
    {
      "worldbuilding.0.file.id": "file_world_1:overview",
      "worldbuilding.1.overview.id": "file_world_2:content",
      "worldbuilding.1.items.1.file": smallNovel().chapters[0]?.body,
      "characterFiles.0.coreProfile.id": "file_character_1:relationships",
      "characterFiles.1.relationships.path": "long/characters/relationships.json",
      "plot.storyPlots.0.file.id": "file_storyplot_1:content",
    },
    `
      worldbuilding.0.file.id: Worldbuilding text file id must match its stable category id.
      worldbuilding.1.items.1.file.id: Worldbuilding item file id must match its stable item id.
      worldbuilding.1.overview.id: Worldbuilding overview file id must match its stable category id.
      characterFiles.0.coreProfile.id: Character file id must match its stable character id and role.
      characterFiles.1.relationships.path: This long-form file must use a .md path.
      plot.storyPlots.0.file.id: Story-plot file id must match its stable story-plot id and body role.
      characterFiles.0.relationships.id: Duplicate long-form file id: file_character_1:relationships
      chapters.0.body.id: Duplicate long-form file id: file_chapter_1:body
      chapters.0.body.path: Duplicate portable long-form file path: long/chapters/e4bc689a44a8ba4379e4395599bc0abb/body.md
    `,
  ],
  [
    "items of one category",
    { "worldbuilding.1.items.1": { ...ITEM, title: "又一处" }, "worldbuilding.1.items.0": ITEM },
    `
      worldbuilding.1.items.1.id: Duplicate worldbuilding item id: worlditem_1
      worldbuilding.1.items.1.file.id: Duplicate worldbuilding item file id: file_worlditem_1:content
      worldbuilding.1.items.1.file.path: Duplicate worldbuilding item file path: long/north.md
      worldbuilding.1.items: Duplicate worldbuilding item id: worlditem_1
      worldbuilding.1.items.1.order: Worldbuilding item order must be unique and contiguous from 1.
      worldbuilding.1.items.1.file.id: Duplicate long-form file id: file_worlditem_1:content
      worldbuilding.1.items.1.file.path: Duplicate portable long-form file path: long/north.md
    `,
  ],
  [
    "references within one event, connection or beat",
    {
      "plot.storyEvents.0.arcIds": ["arc_1", "arc_1"],
      "plot.storyEvents.0.characterIds": ["character_1", "character_2", "character_1"],
      "plot.eventConnections": [connection(1, "event_1", "causes", "event_1")],
      "plot.foreshadowing.0.beats.1": { ...BEAT, status: "missed" },
      "plot.foreshadowing.0.beats.2": { ...BEAT, commitId: "commit_1", plannedScope: "卷末" },
    },
    `
      plot.storyEvents.0.arcIds.1: Duplicate arc reference: arc_1
      plot.storyEvents.0.characterIds.2: Duplicate character reference: character_1
      plot.eventConnections.0.targetEventId: Event connections cannot reference the same event twice.
      plot.foreshadowing.0.beats.1.commitId: Only committed or missed execution records may reference a ledger commit.
      plot.foreshadowing.0.beats.1.plannedScope: A foreshadowing beat must reference a planning/execution anchor or a planned scope.
      plot.foreshadowing.0.beats.2.commitId: Only committed or missed execution records may reference a ledger commit.
      plot.foreshadowing.0.beats.2.chapterCardId: A finalized foreshadowing beat must resolve to a concrete chapter.
      plot.foreshadowing.0.beats.2.order: Foreshadowing beats in foreshadow_1 order must be unique and contiguous from 1.
      plot.foreshadowing.0.beats.2.id: Duplicate foreshadowing-beat id: beat_8
    `,
  ],
  [
    "the continuity files of a chapter",
    {
      "chapters.0.body.id": "file_chapter_1:card",
      "chapters.0.foreshadowingChanges": smallNovel().chapters[0]?.card,
      "chapters.0.worldReveals": smallNovel().chapters[0]?.handoff,
      "chapters.0.characterContinuity": [
        canonicalCharacterContinuity("chapter_1", "character_1", TIME),
        {
          ...canonicalCharacterContinuity("chapter_2", "character_2", TIME),
          characterId: "character_1",
        },
      ],
    },
    `
      chapters.0.body.id: Chapter file id must match its stable chapter-card id and role.
      chapters.0.foreshadowingChanges.id: Foreshadowing changes file id must match its stable chapter-card id.
      chapters.0.foreshadowingChanges.path: Foreshadowing changes must use the chapter continuity path.
      chapters.0.worldReveals.id: World reveals file id must match its stable chapter-card id.
      chapters.0.worldReveals.path: World reveals must use the chapter continuity path.
      chapters.0.characterContinuity.1.characterId: Chapter character continuity entries must have unique character ids.
      chapters.0.characterContinuity.1.currentState.id: Character current-state file id must match its chapter and character ids.
      chapters.0.characterContinuity.1.currentState.path: Character current-state must use the chapter continuity path.
      chapters.0.characterContinuity.1.history.id: Character history file id must match its chapter and character ids.
      chapters.0.characterContinuity.1.history.path: Character history must use the chapter continuity path.
      chapters.0.card.id: Duplicate long-form file id: file_chapter_1:card
      chapters.0.foreshadowingChanges.id: Duplicate long-form file id: file_chapter_1:card
      chapters.0.worldReveals.id: Duplicate long-form file id: file_chapter_1:handoff
      chapters.0.foreshadowingChanges.path: Duplicate portable long-form file path: long/chapters/e4bc689a44a8ba4379e4395599bc0abb/card.md
      chapters.0.worldReveals.path: Duplicate portable long-form file path: long/chapters/e4bc689a44a8ba4379e4395599bc0abb/handoff.md
    `,
  ],
  [
    "one commit",
    {
      "ledger.commits.0.recordFile.id": "file_commit_2:ledger",
      "ledger.commits.0.placementIds": ["placement_1", "placement_1"],
      "ledger.commits.0.chapterCardIds": [],
      "ledger.commits.1.chapterCardIds": ["chapter_2", "chapter_3", "chapter_4", "chapter_2"],
    },
    `
      ledger.commits.0.placementIds.1: Duplicate placement decision: placement_1
      ledger.commits.0.recordFile.id: Ledger record file id must match its stable commit id.
      ledger.commits.0.chapterCardIds: A batch ledger index entry requires at least one chapter.
      ledger.commits.0.checkpointChapterCardId: The batch checkpoint and compatibility chapter must be the final batch chapter.
      ledger.commits.1.chapterCardIds: A batch ledger index entry cannot contain a chapter twice.
      ledger.commits.1.checkpointChapterCardId: The batch checkpoint and compatibility chapter must be the final batch chapter.
      ledger.commits.1.recordFile.id: Duplicate long-form file id: file_commit_2:ledger
      ledger.commits.1.chapterCardIds.3: Duplicate committed chapter: chapter_2
      chapters.0.commitId: Chapter record id must match its ledger record.
      ledger.committedThroughChapterId: Committed-through chapter must match the highest contiguous recorded chapter.
      ledger.commits.0.placementIds.0: Ledger placement decision must belong to the committed chapter.
      ledger.commits.0.placementIds.1: Ledger placement decision must belong to the committed chapter.
      ledger.commits.0.foreshadowingBeatIds.0: Ledger beat decision must resolve to and belong to the committed chapter.
      plot.narrativePlacements.0.commitId: A placement in an uncommitted chapter cannot reference a ledger commit.
      plot.foreshadowing.0.beats.0.commitId: A foreshadowing beat without a committed chapter cannot reference a ledger commit.
    `,
  ],
  [
    "what the ledger knows, in itself",
    {
      "ledger.projection": {
        throughCommitId: null,
        facts: [
          { ...fact(1, "world", "world_1"), field: "caf\u00e9" },
          { ...fact(1, "world", "world_1"), field: "cafe\u0301" },
          { ...fact(2, "world", "world_1"), field: "两\n行" },
        ],
        knowledge: [
          { ...KNOWLEDGE, audienceType: "reader", audienceId: "character_1" },
          { ...KNOWLEDGE, audienceType: "character", audienceId: null },
          { ...KNOWLEDGE, audienceType: "character", audienceId: null, factId: "fact_9" },
          { ...KNOWLEDGE, audienceType: "character", audienceId: null },
        ],
        openLoops: [loop(1, "plot", "arc_1"), loop(1, "plot", "arc_1")],
        latestHandoff: {
          summary: "天亮前出城",
          mustCarry: ["玉佩", " 玉佩 "],
          nextChapterConstraints: ["玉佩"],
          openLoops: ["loop_2", "loop_2"],
          chapterCardId: "chapter_4",
          commitId: "commit_2",
        },
      },
    },
    `
      ledger.projection.facts.2.field: Continuity fact fields must use one safe line.
      ledger.projection.facts.1.factId: Duplicate continuity fact id: fact_1
      ledger.projection.facts.1.field: Continuity facts must be unique by domain, subject id and field.
      ledger.projection.knowledge.0.audienceId: Reader knowledge must use a null audience id; character and faction knowledge require one.
      ledger.projection.knowledge.1.audienceId: Reader knowledge must use a null audience id; character and faction knowledge require one.
      ledger.projection.knowledge.1.audienceId: Character knowledge requires a stable character id.
      ledger.projection.knowledge.2.audienceId: Reader knowledge must use a null audience id; character and faction knowledge require one.
      ledger.projection.knowledge.2.audienceId: Character knowledge requires a stable character id.
      ledger.projection.knowledge.3.audienceId: Reader knowledge must use a null audience id; character and faction knowledge require one.
      ledger.projection.knowledge.3.audienceId: Character knowledge requires a stable character id.
      ledger.projection.knowledge.3: Continuity knowledge must be unique by fact and audience.
      ledger.projection.openLoops.1.loopId: Duplicate continuity open-loop id: loop_1
      ledger.projection.latestHandoff.mustCarry.1: Continuity handoff lists cannot contain duplicates.
      ledger.projection.latestHandoff.openLoops.1: Duplicate continuity open-loop reference: loop_2
      ledger.projection.knowledge.2.factId: Continuity knowledge must reference a projected fact.
      ledger.projection.latestHandoff.openLoops.0: The latest continuity handoff must reference a projected open loop.
      ledger.projection.latestHandoff.openLoops.1: The latest continuity handoff must reference a projected open loop.
      ledger.projection.latestHandoff.commitId: The latest handoff commit must match the projection watermark.
    `,
  ],
  [
    "single records, which come before what ties them together",
    {
      "bookLine.id": "file_other",
      "characters.0.aliases": ["阿青", " 阿青 "],
      "plot.volumes.0.title": " ",
      "plot.narrativePlacements.6.commitId": "commit_1",
    },
    `
      characters.0.aliases.1: Duplicate character alias: 阿青
      plot.volumes.0.title: Invalid length: Expected >=1 but received 0
      plot.narrativePlacements.6.commitId: Only committed or missed execution records may reference a ledger commit.
      bookLine.id: Book-line file id must be file_long-book-line.
      plot.narrativePlacements.6.commitId: A placement in an uncommitted chapter cannot reference a ledger commit.
      plot.narrativePlacements.6.commitId: Committed placement must be indexed by its ledger commit.
    `,
  ],
  [
    "a shape that nothing more can be said of",
    { "bookLine.id": "file_other", "plot.volumes.0.order": "1", volumes: [] },
    `
      plot.volumes.0.order: Invalid type: Expected number but received "1"
      volumes: Invalid key: Expected never but received "volumes"
    `,
  ],
];

function fact(n: number, domain: string, subjectId: string) {
  return { factId: `fact_${n}`, domain, subjectId, field: `第${n}条`, value: "是", ...SOURCE };
}

function loop(n: number, kind: string, subjectId: string) {
  const loopId = `loop_${n}`;
  return { loopId, kind, status: "open", detail: "未解", subjectId, factId: null, ...SOURCE };
}

function connection(n: number, sourceEventId: string, type: string, targetEventId: string) {
  return { id: `connection_${n}`, sourceEventId, targetEventId, type, note: "" };
}

describe("the index of a novel", () => {
  it.each(DAMAGES)("lists everything wrong with %s", (_, fields, issues) => {
    const result = safeParse(canonicalLongWorkspaceIndexSchema, damagedNovel(fields));

    expect(issuesOf(result)).toBe(issues.trim().replaceAll(/\n +/g, "\n"));
  });

  it("fills in what older novels left out, and drops what they kept elsewhere", () => {
    const { featureSettings, characterTypes, ...older } = smallNovel();
    const { storyPlots, ...plot } = older.plot;
    const [firstChapter, ...chapters] = older.chapters.map(
      ({ foreshadowingChanges, worldReveals, characterContinuity, bodyStatus, ...files }) => files,
    );
    const characterFiles = older.characterFiles.map((files) => ({
      ...files,
      currentState: files.coreProfile,
      history: null,
    }));

    const novel = parseLongWorkspaceIndex({
      ...older,
      characterFiles,
      plot,
      chapters: [
        { ...firstChapter, body: { ...firstChapter?.body, updatedAt: LATER } },
        ...chapters,
      ],
    });

    const expected = withValueAt(smallNovel(), ["plot", "storyPlots"], []);
    const dated = ["body", "foreshadowingChanges"].reduce(
      (whole, file) => withValueAt(whole, ["chapters", 0, file, "updatedAt"], LATER),
      expected,
    );
    expect(JSON.stringify(novel)).toBe(JSON.stringify(dated));
  });

  it("holds three thousand chapters, and comes out as it went in", () => {
    const novel = generatedNovel();

    expect(JSON.stringify(parseLongWorkspaceIndex(novel))).toBe(JSON.stringify(novel));
  });

  it("is checked once, and after an edit only where it changed", () => {
    const novel = smallNovel();
    expect(parseLongWorkspaceIndex(novel)).toBe(novel);

    const chapterCards = novel.plot.chapterCards.with(2, { ...card(novel, 2), title: " 新章 " });
    const edited = parseLongWorkspaceIndex({ ...novel, plot: { ...novel.plot, chapterCards } });

    expect(card(edited, 2).title).toBe("新章");
    expect(card(edited, 3)).toBe(card(novel, 3));
    expect(edited.chapters).toBe(novel.chapters);
  });

  it.each([
    ["whatever value is wrong", withOddValues],
    ["whatever record is gone, doubled or mistaken for another", withMixedUpRecords],
  ])("is judged alike with and without short cuts, %s", async (_, damages) => {
    const novel = smallNovel();
    const longRoad = await schemaWithoutFastPaths();

    for (const [place, damaged] of damages(novel)) {
      parseLongWorkspaceIndex({ ...novel }); // each is an edit of what has just passed
      const quick = safeParse(canonicalLongWorkspaceIndexSchema, damaged);
      const thorough = safeParse(longRoad, damaged);

      expect(issuesOf(quick), place.join(".")).toBe(issuesOf(thorough));
      if (quick.success && thorough.success) {
        expect(JSON.stringify(quick.output)).toBe(JSON.stringify(thorough.output));
      }
    }
  });
});

type Damaged = readonly [place: (string | number)[], novel: unknown];

function withOddValues(novel: LongWorkspaceIndex): Damaged[] {
  return placesIn(novel).map((place, n) => [
    place,
    withValueAt(novel, place, ODD_VALUES[n % ODD_VALUES.length]),
  ]);
}

/** Every record is valid by itself here: only the cross-record rules can find the fault. */
function withMixedUpRecords(novel: LongWorkspaceIndex): Damaged[] {
  return placesIn(novel).flatMap((place): Damaged[] => {
    const value = place.reduce<unknown>((whole, key) => Object(whole)[key], novel);
    const others = Array.isArray(value)
      ? [value.slice(1), value.slice(0, -1), [...value, ...value.slice(-1)]]
      : typeof value === "number"
        ? [value + 1]
        : typeof value === "string" && /^[a-z]+_\w+$/.test(value)
          ? [`${value}0`]
          : [];
    return others.map((other) => [place, withValueAt(novel, place, other)]);
  });
}

const ODD_VALUES = [
  null,
  "",
  " long/a.md",
  "file_a:body ",
  0,
  "long/../a.md",
  "chapter_1",
  {},
  "file_",
  "2026-01-01T00:00:00Z",
  [],
  "C:/a.md",
  `file_${"a".repeat(160)}`,
];

/** The same schema, loaded with all fast paths and memos switched off. */
async function schemaWithoutFastPaths() {
  vi.resetModules();
  vi.doMock("@/domain/core/schema-fast-path", () => ({
    withFastPath: (schema: unknown) => schema,
    memoizedSchema: (schema: unknown) => schema,
  }));
  vi.doMock("./memoized-rule", () => ({ memoizedRule: (rule: unknown) => rule }));
  vi.doMock("@/domain/novels/files/references", async (importOriginal) => ({
    ...(await importOriginal<typeof import("@/domain/novels/files/references")>()),
    filesPlainlyDiffer: () => false,
  }));
  const { canonicalLongWorkspaceIndexSchema } = await import("./index-validation");
  return canonicalLongWorkspaceIndexSchema;
}

function placesIn(value: unknown): (string | number)[][] {
  if (typeof value !== "object" || value === null) return [[]];
  const inside = Object.entries(value).flatMap(([key, part]) =>
    placesIn(part).map((place) => [key, ...place]),
  );
  return [[], ...inside];
}

function card({ plot }: LongWorkspaceIndex, position: number): LongChapterCard {
  const found = plot.chapterCards[position];
  if (!found) throw new Error(`No chapter card ${position}`);
  return found;
}

function damagedNovel(fields: Readonly<Record<string, unknown>>): unknown {
  return Object.entries(fields).reduce<unknown>(
    (novel, [place, value]) => withValueAt(novel, place.split("."), value),
    smallNovel(),
  );
}

/** Copies only the path to the value, as an edit does. */
function withValueAt(
  whole: unknown,
  [key, ...way]: readonly (string | number)[],
  value: unknown,
): unknown {
  if (key === undefined) return value;
  const copy = Array.isArray(whole) ? [...whole] : { ...Object(whole) };
  copy[key] = withValueAt(copy[key], way, value);
  return copy;
}

function issuesOf(result: ParseResult<LongWorkspaceIndex>): string {
  return result.success ? "" : result.error.message;
}
