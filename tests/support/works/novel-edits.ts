/*
 * Makes random structure plans for a long novel, in two tables of named edits that share one
 * signature. An author edit builds a mutation, which byAuthor hands to applyLongStructureMutation;
 * an agent edit builds the changed index or a commit request itself and ends in planOf. Both take
 * their chances from the Choose they are given, so the same index, seed and order of draws lead to
 * the same edit. When a needed list is empty the chooser throws, and the edit gives no plan.
 */
import { QuillmereError } from "@/domain/core/app-error";
import {
  longRecordedChapterIds,
  longVolumeChapterIds,
  withRecordedThrough,
} from "@/domain/novels/changes/chapter-order";
import {
  applyLongStructureMutation,
  type LongStructureMutation,
} from "@/domain/novels/changes/structure-mutations";
import {
  type LongStructurePlan,
  nextLongRevision,
  planOf,
} from "@/domain/novels/changes/structure-plan";
import { buildLongWorldbuildingSyncPlan } from "@/domain/novels/changes/worldbuilding-sync";
import { canonicalChapterFiles } from "@/domain/novels/files/canonical-chapter-files";
import { longLedgerCommitFileId } from "@/domain/novels/files/long-files";
import { longReference } from "@/domain/novels/files/long-layout";
import { LONG_FORESHADOWING_BEAT_TYPES } from "@/domain/novels/foreshadowing";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import {
  longBatchTouchpoints,
  planLongContinuityCommitV2,
} from "@/domain/proposals/batches/continuity-commit";
import { commitRequest, fullReadings } from "./novel-changes";
import { beat, smallNovel } from "./small-novel";

/** Picks one of some choices. Where there is none, the edit is refused. */
export type Choose = <T>(choices: readonly T[]) => T;

/** One random edit of a novel. The step number makes new ids and titles unique. */
export type NovelEdit = (
  index: LongWorkspaceIndex,
  choose: Choose,
  step: number,
) => LongStructurePlan;

/** The same choices for the same seed. */
export function seededChoices(seed: number): Choose {
  // Held by the returned closure and moved on by each draw, so one chooser passed through many
  // edits continues a single sequence.
  let state = seed;
  return (choices) => {
    // Math.imul keeps 32 bits of the product and >>> 0 makes the sum unsigned, so the state stays
    // from 0 to 2 ** 32 - 1 and the quotient stays below 1. Seed 0 gives 1,013,904,223 first,
    // about 0.236 of the range: index 0 of four choices, index 1 of five.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    const choice = choices[Math.floor((state / 2 ** 32) * choices.length)];
    // An empty list arrives here with index 0. Null passes as a real choice, which "edit a
    // chapter" needs in order to clear an arc.
    if (choice === undefined) throw new QuillmereError("configuration", "Nothing to choose from.");
    return choice;
  };
}

const DIRECTIONS = ["up", "down"] as const;
const FORMATS = ["list", "text"] as const;

/** What the author does in the drawer and the structure dialogs. */
export const AUTHOR_EDITS: Readonly<Record<string, NovelEdit>> = {
  "edit a chapter": byAuthor((index, choose, step) => ({
    type: "update-chapter",
    ...asSeen(index, choose),
    title: `改 ${step}`,
    primaryArcId: choose([null, ...index.plot.arcs.map(({ id }) => id)]),
  })),
  "delete a chapter": byAuthor((index, choose) => ({
    type: "delete-chapter",
    ...asSeen(index, choose),
  })),
  "drag a chapter": byAuthor((index, choose) => {
    // A volume without chapters may be drawn; the edit is then refused when the dragged body is
    // chosen.
    const chapterIds = longVolumeChapterIds(index, choose(index.plot.volumes).id);
    const bodies = chapterIds.map((id) => `file_${id}:body`);
    const dragged = choose(bodies);
    const others = bodies.filter((id) => id !== dragged);
    // The keys of the full list, 0 to n - 1, are just the n places among the n - 1 others. With a,
    // b, c, dragging a to place 2 gives b, c, a; a body may also land where it was.
    const documentIds = others.toSpliced(choose([...bodies.keys()]), 0, dragged);
    return { type: "reorder-chapters", expectedDocumentIds: bodies, documentIds };
  }),
  "add a category": byAuthor((_, choose, step) => ({
    type: "create-worldbuilding",
    title: `设定 ${step}`,
    format: choose(FORMATS),
  })),
  "edit a category": byAuthor((index, choose, step) => ({
    type: "update-worldbuilding",
    categoryId: choose(index.worldbuilding).id,
    title: `设定 ${step}`,
    format: choose(FORMATS),
  })),
  "move a category": byAuthor((index, choose) => ({
    type: "move-worldbuilding",
    categoryId: choose(index.worldbuilding).id,
    direction: choose(DIRECTIONS),
  })),
  "delete a category": byAuthor((index, choose) => ({
    type: "delete-worldbuilding",
    categoryId: choose(index.worldbuilding).id,
  })),
  "load another novel's world": (index) =>
    buildLongWorldbuildingSyncPlan(index, index.updatedAt, smallNovel(), contextOf(index)).plan,
  "add a character type": byAuthor((_index, _choose, step) => ({
    type: "create-character-type",
    title: `类型 ${step}`,
  })),
  "move a character type": byAuthor((index, choose) => ({
    type: "move-character-type",
    characterTypeId: choose(index.characterTypes).id,
    direction: choose(DIRECTIONS),
  })),
  "delete a character type": byAuthor((index, choose) => ({
    type: "delete-character-type",
    characterTypeId: choose(index.characterTypes).id,
    replacementTypeId: choose(index.characterTypes).id,
  })),
  "choose a layout": byAuthor((_, choose) => ({
    type: "update-feature-setting",
    setting: "plotItemLayout",
    layout: choose(["top-tabs", "left-tree"]),
  })),
};

/** What only an agent does. Its plans name no files. */
export const AGENT_EDITS: Readonly<Record<string, NovelEdit>> = {
  "add a chapter with a scene": (index, choose, step) => {
    const { plot, chapters, updatedAt } = index;
    // The volume comes from the drawn arc, so a volume without arcs gets no chapter from this
    // edit.
    const { id: arcId, volumeId } = choose(plot.arcs);
    const id = `chapter_new-${step}`;
    // The new card is numbered after the chapters its volume already has, so no other card has to
    // be renumbered.
    const narrativeOrder = longVolumeChapterIds(index, volumeId).length + 1;
    const card = { id, volumeId, primaryArcId: null, title: `新 ${step}`, narrativeOrder };
    // The place in the array is drawn apart from narrativeOrder, so array order and reading order
    // can differ. toSpliced clamps the start, so Infinity, or 3 in a shorter list, means the end.
    const chapterCards = plot.chapterCards.toSpliced(choose([0, 3, Infinity]), 0, card);
    return byAgent(index, {
      chapters: [...chapters, { ...canonicalChapterFiles(id, updatedAt), bodyStatus: "written" }],
      plot: { ...withScene(plot, step, id, choose([[], [arcId]])), chapterCards },
    });
  },
  "plan a beat": (index, choose, step) => {
    const { plot } = index;
    const thread = choose(plot.foreshadowing);
    const planned = beat(step + 100, {
      type: choose(LONG_FORESHADOWING_BEAT_TYPES),
      order: thread.beats.length + 1,
      ...anchorsOf(index, choose),
    });
    // The thread is found by identity, which works because it was drawn from this same array. The
    // other threads are passed on as the same objects.
    const foreshadowing = plot.foreshadowing.map((one) =>
      one === thread ? { ...one, beats: [...one.beats, planned] } : one,
    );
    return byAgent(index, { plot: { ...plot, foreshadowing } });
  },
  "commit some chapters": (index, choose, step) => {
    const recorded = longRecordedChapterIds(index);
    const open = orderedLongChapters(index).flatMap(({ id }) => (recorded.has(id) ? [] : id));
    // Any unrecorded chapter may start the batch, not just the earliest, so earlier ones can be
    // left open. If all are recorded, the draw refuses the edit.
    const first = choose([...open.keys()]);
    // The slice stops at the end of the list: with four open chapters, starting at index 3 and
    // asking for three yields one.
    const chapterIds = open.slice(first, first + choose([1, 2, 3]));
    const commitId = `commit_new-${step}`;
    const committedAt = nextLongRevision(index.updatedAt, index.updatedAt);
    const path = `long/ledger/${step}.json`;
    const request = commitRequest(chapterIds, {
      commitId,
      committedAt,
      recordFile: longReference(longLedgerCommitFileId(commitId), path, committedAt),
      foreshadowingDecisions: longBatchTouchpoints(index, chapterIds).map((touchpoint) => ({
        foreshadowing_id: touchpoint.thread.id,
        beat_id: touchpoint.beat.id,
        status: choose(["committed", "missed"]),
        evidence: "第二段",
      })),
    });
    return planOf(planLongContinuityCommitV2(index, request, fullReadings(chapterIds)).index);
  },
};

/**
 * Wraps a function that only describes a mutation into a full edit. The mutation is built from the
 * same index whose updatedAt is passed along, so both speak of one revision.
 */
function byAuthor(
  mutation: (...chance: Parameters<NovelEdit>) => LongStructureMutation,
): NovelEdit {
  return (index, choose, step) =>
    applyLongStructureMutation(
      index,
      index.updatedAt,
      mutation(index, choose, step),
      contextOf(index),
    );
}

/**
 * Each edit gets its own context with a clock standing still at updatedAt. All commits map to the
 * ledger's present projection, since the index holds no earlier ones.
 */
function contextOf({ updatedAt, ledger }: LongWorkspaceIndex) {
  let made = 0;
  return {
    now: updatedAt,
    // The counter separates ids within an edit and the timestamp separates edits, provided
    // updatedAt moves between them. At 2026-01-01T08:00:00.000Z the first id ends in
    // 1767254400000-1.
    nextId: (prefix: string) => `${prefix}_${Date.parse(updatedAt)}-${++made}`,
    ledgerProjections: new Map(ledger.commits.map(({ id }) => [id, ledger.projection])),
  };
}

/**
 * The expected title and arc are read from the very card being edited, so they agree with the
 * index at this point.
 */
function asSeen({ plot }: LongWorkspaceIndex, choose: Choose) {
  const { id, title, primaryArcId } = choose(plot.chapterCards);
  return { chapterCardId: id, expectedTitle: title, expectedPrimaryArcId: primaryArcId };
}

function byAgent(index: LongWorkspaceIndex, changes: Partial<LongWorkspaceIndex>) {
  const updatedAt = nextLongRevision(index.updatedAt, index.updatedAt);
  // The spread replaces top-level fields whole, so a changed plot must be complete. The new
  // updatedAt comes last and wins, and the merged index goes through the parser before it is
  // planned.
  return planOf(parseLongWorkspaceIndex(withRecordedThrough({ ...index, ...changes, updatedAt })));
}

function withScene(
  plot: LongPlot,
  step: number,
  chapterCardId: string,
  arcIds: readonly string[],
): LongPlot {
  const eventId = `event_new-${step}`;
  const event = {
    id: eventId,
    title: `事件 ${step}`,
    summary: "",
    timeMode: "unknown",
    timeLabel: "",
    storyOrder: plot.storyEvents.length + 1,
    location: "",
    arcIds,
    characterIds: [],
  } as const;
  // With a null commitId the scene counts as open, so a later "plan a beat" can hang on it. It can
  // take place 1 because its chapter is new.
  const placement = {
    id: `placement_new-${step}`,
    eventId,
    chapterCardId,
    orderInChapter: 1,
    mode: "scene",
    disclosure: "hint",
    writingPrompt: "",
    status: "planned",
    commitId: null,
  } as const;
  return {
    ...plot,
    storyEvents: [...plot.storyEvents, event],
    narrativePlacements: [placement, ...plot.narrativePlacements],
  };
}

/** Any way in which a beat may hang on a scene that is not recorded yet. */
function anchorsOf({ plot }: LongWorkspaceIndex, choose: Choose) {
  const open = plot.narrativePlacements.filter(({ commitId }) => commitId === null);
  const { id: placementId, chapterCardId, eventId } = choose(open);
  // Filtering gives choose a list of at most one card, so a placement whose card is absent is
  // refused instead of being destructured from undefined.
  const { volumeId, primaryArcId } = choose(
    plot.chapterCards.filter((c) => c.id === chapterCardId),
  );
  const ofVolume = plot.arcs.filter((arc) => arc.volumeId === volumeId);
  // The two draws set different keys, so neither overwrites the other. The list is built before
  // the draw: for a card with no primary arc in a volume with no arcs, the inner choose refuses
  // the edit even if another option would have been taken.
  return {
    ...choose([{ placementId }, { chapterCardId }, { placementId, chapterCardId }]),
    ...choose([
      {},
      { eventId },
      { volumeId },
      { volumeId, arcId: primaryArcId ?? choose(ofVolume).id },
    ]),
  };
}
