/*
 * Tests the pair of fragments that describes the change between two indexes. A repeatable chain of
 * random edits alters a generated novel, the result of one edit being the start of the next. After
 * an edit that goes through, the fragments are replayed onto one index and must yield the other,
 * in both directions. Further tests pin down what a fragment carries besides the change itself.
 * The helpers at the end supply the edits, the random picks and the replay.
 */
import { describe, expect, it } from "vitest";
import { QuillmereError } from "@/domain/core/app-error";
import { longRecordedChapterIds, withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import {
  applyLongStructureMutation,
  type LongStructureMutation,
} from "@/domain/novels/changes/structure-mutations";
import { nextLongRevision } from "@/domain/novels/changes/structure-plan";
import { longLedgerCommitFileId } from "@/domain/novels/long-files";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalChapterFiles } from "@/domain/novels/long-layout";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { generatedNovel } from "../../../../tests/support/novel";
import { commitRequest, fullReadings } from "../../../../tests/support/novel-changes";
import { LongContinuityRuleError, planLongContinuityCommitV2 } from "./continuity-commit";
import {
  type LongIndexFragment,
  longIndexFragments,
  longIndexFragmentView,
} from "./index-fragments";

/** Three volumes of four chapters; the ledger has recorded the first six, one by one. */
const NOVEL = parseLongWorkspaceIndex(
  generatedNovel({ chapters: 12, volumes: 3, characters: 4, recorded: 6 }),
);

describe("the fragments of a change", () => {
  it("give the other index when replayed, forwards and backwards, after any chain of edits", () => {
    const pick = seededPicks(20_260_101);
    // Collects the edits that went through at least once. The check after the loop fails if one
    // was refused each time, since its fragments would never have been replayed.
    const done = new Set<string>();
    let index = NOVEL;
    for (let step = 1; step <= 250; step += 1) {
      const [name, edit] = pick(Object.entries(EDITS));
      const result = unlessRefused(() => edit(index, pick, step));
      if (!result) continue;
      done.add(name);

      const { before, after } = longIndexFragments(index, result, []);
      // Strings are compared so that the order of keys counts too, which toEqual would ignore.
      const json = JSON.stringify(result);
      expect(JSON.stringify(replayed(before, after, index)), `${name}, forwards`).toBe(json);
      expect(JSON.stringify(replayed(after, before, result)), `${name}, backwards`).toBe(
        JSON.stringify(index),
      );
      // The next edit starts from what a round trip through JSON gives, not from the objects that
      // this edit returned.
      index = parseLongWorkspaceIndex(JSON.parse(json));
    }
    expect([...done].sort()).toEqual(Object.keys(EDITS).sort());
  });

  it("hold what always goes along when nothing has changed", () => {
    const { before, after } = longIndexFragments(NOVEL, NOVEL, []);
    const { schemaVersion, bookId, updatedAt, bookLine, characterOverview } = NOVEL;
    expect(before).toEqual({
      schemaVersion,
      bookId,
      updatedAt,
      bookLine,
      characterOverview,
      ledger: { committedThroughChapterId: "chapter_6" },
    });
    expect(after).toEqual(before);
  });

  it("carry a new or removed entry with the one before it", () => {
    const withoutSecond = {
      ...NOVEL,
      characters: NOVEL.characters.filter(({ id }) => id !== "character_2"),
    };
    // The entry before shows where the other one belongs: replayed backwards, character_2 goes in
    // right after character_1.
    const { before, after } = longIndexFragments(NOVEL, withoutSecond, []);
    expect(before.characters?.map(({ id }) => id)).toEqual(["character_1", "character_2"]);
    expect(after.characters?.map(({ id }) => id)).toEqual(["character_1"]);
  });

  it("carry what a target is shown with", () => {
    const long = { workspaceType: "long" } as const;
    // Both sides are the same index, so entries listed below come from these targets and not from
    // a change.
    const { after } = longIndexFragments(NOVEL, NOVEL, [
      { ...long, kind: "chapter", id: "chapter_9", document: "body" },
      {
        ...long,
        kind: "character",
        id: "character_2",
        document: "history",
        chapterId: "chapter_1",
      },
      { ...long, kind: "beat", id: "beat_8" },
    ]);
    expect(after.plot?.chapterCards?.map(({ id }) => id)).toEqual(["chapter_9"]);
    expect(after.plot?.arcs?.map(({ id }) => id)).toEqual(["arc_7"]);
    expect(after.chapters?.map((files) => files.chapterCardId)).toEqual(["chapter_1", "chapter_9"]);
    expect(after.characters?.map(({ id }) => id)).toEqual(["character_2"]);
    expect(after.characterFiles?.map(({ characterId }) => characterId)).toEqual(["character_2"]);
    expect(after.plot?.foreshadowing?.map(({ id }) => id)).toEqual(["foreshadow_1"]);
    expect(after.plot?.narrativePlacements?.map(({ id }) => id)).toEqual([
      "placement_1",
      "placement_8",
    ]);
  });

  it("can be read like a whole index", () => {
    const { after } = longIndexFragments(NOVEL, NOVEL, []);
    expect(longIndexFragmentView(after)).toMatchObject({
      bookId: NOVEL.bookId,
      characterTypes: [],
      plot: { chapterCards: [], foreshadowing: [] },
      ledger: { committedThroughChapterId: "chapter_6", commits: [], projection: { facts: [] } },
    });
  });
});

type Pick = <T>(choices: readonly T[]) => T;
type Edit = (index: LongWorkspaceIndex, pick: Pick, step: number) => LongWorkspaceIndex;

/**
 * Each edit here has to succeed at least once within the 250 steps. Adding one also shifts the
 * later picks, because the edit itself is drawn from this list.
 */
const EDITS: Readonly<Record<string, Edit>> = {
  "edit a chapter": (index, pick, step) => {
    const card = pick(index.plot.chapterCards);
    const arcs = index.plot.arcs.filter(({ volumeId }) => volumeId === card.volumeId);
    return mutated(index, {
      type: "update-chapter",
      chapterCardId: card.id,
      expectedTitle: card.title,
      expectedPrimaryArcId: card.primaryArcId,
      title: `改 ${step}`,
      primaryArcId: pick([null, ...arcs.map(({ id }) => id)]),
    });
  },
  "delete a chapter": (index, pick) => {
    const card = pick(index.plot.chapterCards);
    return mutated(index, {
      type: "delete-chapter",
      chapterCardId: card.id,
      expectedTitle: card.title,
      expectedPrimaryArcId: card.primaryArcId,
    });
  },
  "swap two chapters": (index, pick) => {
    const volume = pick(index.plot.volumes);
    const bodies = index.plot.chapterCards
      .filter(({ volumeId }) => volumeId === volume.id)
      .sort((a, b) => a.narrativeOrder - b.narrativeOrder)
      .map(({ id }) => `file_${id}:body`);
    // Only the last two change places: a, b, c, d becomes a, b, d, c. A single chapter keeps its
    // place.
    return mutated(index, {
      type: "reorder-chapters",
      expectedDocumentIds: bodies,
      documentIds: [...bodies.slice(0, -2), ...bodies.slice(-2).reverse()],
    });
  },
  "add a chapter with a scene": (index, pick, step) => {
    const { id: volumeId } = pick(index.plot.volumes);
    const { plot } = index;
    const inVolume = plot.chapterCards.filter((card) => card.volumeId === volumeId);
    const cards = [...plot.chapterCards];
    // The card goes first, fourth or last in the array, while narrativeOrder makes it the last of
    // its volume. The stored order therefore need not be the reading order.
    cards.splice(pick([0, 3, cards.length]), 0, {
      id: `chapter_new-${step}`,
      volumeId,
      primaryArcId: null,
      title: `新 ${step}`,
      narrativeOrder: inVolume.length + 1,
    });
    return revised(index, {
      chapters: [
        ...index.chapters,
        { ...canonicalChapterFiles(`chapter_new-${step}`, index.updatedAt), bodyStatus: "written" },
      ],
      plot: { ...withScene(plot, step), chapterCards: cards },
    });
  },
  "commit some chapters": (index, pick, step) => {
    // Once no chapter is open, pick throws and the step counts as refused.
    const open = orderedLongChapters(index).filter(
      ({ id }) => !longRecordedChapterIds(index).has(id),
    );
    const first = open.indexOf(pick(open));
    // Takes up to three neighbours in reading order, fewer near the end: from chapter_11 of
    // twelve, a pick of three gives chapter_11 and chapter_12. The start need not be the first
    // open chapter.
    const chapterCardIds = open.slice(first, first + pick([1, 2, 3])).map(({ id }) => id);
    const commitId = `commit_new-${step}`;
    const request = commitRequest(chapterCardIds, {
      commitId,
      committedAt: nextLongRevision(index.updatedAt, index.updatedAt),
      recordFile: {
        id: longLedgerCommitFileId(commitId),
        path: `long/ledger/${step}.json`,
        updatedAt: index.updatedAt,
      },
    });
    return planLongContinuityCommitV2(index, request, fullReadings(chapterCardIds)).index;
  },
  "add a worldbuilding category": (index, pick, step) =>
    mutated(index, {
      type: "create-worldbuilding",
      title: `设定 ${step}`,
      format: pick(["list", "text"]),
    }),
  "delete a worldbuilding category": (index, pick) =>
    mutated(index, {
      type: "delete-worldbuilding",
      categoryId: pick(index.worldbuilding).id,
    }),
};

/**
 * The placement goes to the start of its list, where the replay finds no entry before it; the
 * event goes to the end.
 */
function withScene(plot: LongPlot, step: number): LongPlot {
  return {
    ...plot,
    storyEvents: [
      ...plot.storyEvents,
      {
        id: `event_new-${step}`,
        title: `事件 ${step}`,
        summary: "",
        timeMode: "unknown",
        timeLabel: "",
        storyOrder: plot.storyEvents.length + 1,
        location: "",
        arcIds: [],
        characterIds: [],
      },
    ],
    narrativePlacements: [
      {
        id: `placement_new-${step}`,
        eventId: `event_new-${step}`,
        chapterCardId: `chapter_new-${step}`,
        orderInChapter: 1,
        mode: "scene",
        disclosure: "hint",
        writingPrompt: "",
        status: "planned",
        commitId: null,
      },
      ...plot.narrativePlacements,
    ],
  };
}

/**
 * Serves changes made without a structure mutation. The new updatedAt is spread in last, so the
 * given changes cannot override it.
 */
function revised(
  index: LongWorkspaceIndex,
  changes: Partial<LongWorkspaceIndex>,
): LongWorkspaceIndex {
  const updatedAt = nextLongRevision(index.updatedAt, index.updatedAt);
  return parseLongWorkspaceIndex(withRecordedThrough({ ...index, ...changes, updatedAt }));
}

function mutated(index: LongWorkspaceIndex, mutation: LongStructureMutation): LongWorkspaceIndex {
  const { commits, projection } = index.ledger;
  return applyLongStructureMutation(index, index.updatedAt, mutation, {
    now: index.updatedAt,
    // Ids follow the revision time and not a clock or counter, so runs repeat exactly. Two ids
    // with the same prefix differ only if updatedAt has moved in between.
    nextId: (prefix) => `${prefix}_${Date.parse(index.updatedAt)}`,
    ledgerProjections: new Map(commits.map(({ id }) => [id, projection])),
  }).index;
}

function unlessRefused<T>(edit: () => T): T | undefined {
  try {
    return edit();
  } catch (failure) {
    // The error that pick throws for an empty list is a QuillmereError as well, so it is skipped
    // like a refusal. Other errors fail the test.
    if (failure instanceof QuillmereError || failure instanceof LongContinuityRuleError) return;
    throw failure;
  }
}

function seededPicks(seed: number): Pick {
  let state = seed;
  return (choices) => {
    // Math.imul keeps 32 bits of the product and >>> 0 makes the sum unsigned, so the state stays
    // between 0 and 2 ** 32 - 1. Divided, it is a fraction below 1: a state of 2 ** 31 with three
    // choices gives 1.5, hence index 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    const choice = choices[Math.floor((state / 2 ** 32) * choices.length)];
    // Compared with undefined because null is a valid choice.
    if (choice === undefined) throw new QuillmereError("configuration", "Nothing to pick from.");
    return choice;
  };
}

/** Carries the change between two fragments over to an index, entry by entry. */
function replayed(
  from: LongIndexFragment,
  to: LongIndexFragment,
  index: LongWorkspaceIndex,
): unknown {
  // Walks the keys of current, which keeps their order. A key in before but not in after is
  // dropped; one in neither is left as it is.
  const fields = (before: object, after: object, current: object): object => {
    const [was, becomes] = [new Map(Object.entries(before)), new Map(Object.entries(after))];
    return Object.fromEntries(
      Object.entries(current)
        .filter(([key]) => becomes.has(key) || !was.has(key))
        .map(([key, value]) => {
          const next = becomes.get(key);
          if (next === undefined) return [key, value];
          if (Array.isArray(value)) return [key, entries(was.get(key) ?? [], next, value)];
          // These two are carried in part and merged field by field. Other objects are replaced
          // whole.
          const isOpen = key === "plot" || key === "ledger";
          return [key, isOpen ? fields(was.get(key) ?? {}, next, value) : next];
        }),
    );
  };
  // The id comes first because a placement also has a chapterCardId, which does not identify it.
  const idOf = (entry: Record<string, string>) =>
    entry.id ?? entry.chapterCardId ?? entry.characterId;
  const entries = (
    before: Record<string, string>[],
    after: Record<string, string>[],
    current: Record<string, string>[],
  ) => {
    // Holds the ids of the whole before side. An entry is gone only if after lacks it as well.
    const removed = new Set(before.map(idOf));
    const changed = new Map(after.map((entry) => [idOf(entry), entry]));
    const result = current
      .filter((entry) => changed.has(idOf(entry)) || !removed.has(idOf(entry)))
      .map((entry) => changed.get(idOf(entry)) ?? entry);
    // Runs in order, so a new entry can follow another new one. With before [1], after [1, 2] and
    // current [1, 3], entry 2 lands behind 1 and gives [1, 2, 3].
    after.forEach((entry, i) => {
      if (removed.has(idOf(entry))) return;
      const previous = after[i - 1];
      // Without a previous entry the place is -1, which puts the new one at the start.
      const place = previous ? result.findIndex((one) => idOf(one) === idOf(previous)) : -1;
      result.splice(place + 1, 0, entry);
    });
    return result;
  };
  return fields(from, to, index);
}
