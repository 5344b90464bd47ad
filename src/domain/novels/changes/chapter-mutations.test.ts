/*
 * Exercises chapter deletion, the tidying after a plot point is removed, and the binding of
 * chapters to plot points, all on a small fixture novel. The lists given to smallNovel are ledger
 * commits, each naming the chapters it recorded. Changed novels are mostly sent through
 * parseLongWorkspaceIndex as well, so a result must satisfy the index validation besides the
 * assertions.
 */
import { describe, expect, it } from "vitest";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { ledgerProjection, smallNovel } from "../../../../tests/support/works/small-novel";
import { tidyLongDeletedReferences } from "./chapter-deletion";
import {
  chapterCardIdForDocument,
  mutateLongChapter,
  setLongChapterPrimaryArc,
} from "./chapter-mutations";

/**
 * One projection for each possible commit, keyed by its id. A test passes an empty map instead to
 * act as if none could be found.
 */
const PROJECTIONS = new Map([1, 2, 3].map((n) => [`commit_${n}`, ledgerProjection(n)]));

/**
 * Takes the expected title and binding from the novel itself, so the check for a stale dialog
 * passes and the deletion is what gets tested.
 */
function deleteChapter(
  novel: LongWorkspaceIndex,
  chapterCardId: string,
  projections = PROJECTIONS,
) {
  const card = novel.plot.chapterCards.find(({ id }) => id === chapterCardId);
  const plan = mutateLongChapter(
    novel,
    {
      type: "delete-chapter",
      chapterCardId,
      expectedTitle: card?.title ?? "",
      expectedPrimaryArcId: card?.primaryArcId ?? null,
    },
    projections,
  );
  return { index: parseLongWorkspaceIndex(plan.index), deleted: plan.deleteAfterCommit };
}

const commitsOf = (index: LongWorkspaceIndex) => index.chapters.map(({ commitId }) => commitId);
const beatsOf = (index: LongWorkspaceIndex) =>
  index.plot.foreshadowing.flatMap(({ beats }) => beats);

/**
 * Copies the novel with one beat changed; every other beat stays the same object.
 */
function withBeat(novel: LongWorkspaceIndex, id: string, values: Partial<LongForeshadowingBeat>) {
  const foreshadowing = novel.plot.foreshadowing.map((thread) => ({
    ...thread,
    beats: thread.beats.map((beat) => (beat.id === id ? { ...beat, ...values } : beat)),
  }));
  return { ...novel, plot: { ...novel.plot, foreshadowing } };
}

describe("deleting a chapter", () => {
  it("from the middle of a ledger batch frees the others, and keeps their files", () => {
    // Chapter 3 belongs to the second commit, so that one and the third fall, and the first stays
    // with its own projection.
    const { index, deleted } = deleteChapter(smallNovel([[1], [2, 3, 4], [6]]), "chapter_3");

    // Chapters 4 and 5 move up to 3 and 4. Chapters 6 and 7 lie in the second volume and keep
    // their own count.
    expect(index.plot.chapterCards.map(({ id, narrativeOrder }) => [id, narrativeOrder])).toEqual([
      ["chapter_1", 1],
      ["chapter_2", 2],
      ["chapter_4", 3],
      ["chapter_5", 4],
      ["chapter_6", 1],
      ["chapter_7", 2],
    ]);
    // Chapters 2, 4 and 6 were recorded by the dropped commits and are free again, though none of
    // them was deleted.
    expect(commitsOf(index)).toEqual(["commit_1", null, null, null, null, null]);
    expect(index.ledger).toMatchObject({
      committedThroughChapterId: "chapter_1",
      commits: [{ id: "commit_1" }],
      projection: ledgerProjection(1),
    });
    expect(index.plot.narrativePlacements[1]).toMatchObject({ status: "planned", commitId: null });
    // The files of the deleted chapter come first, then the record files of both dropped commits.
    // No file of chapters 2, 4 or 6 may appear.
    expect(deleted.map(({ id }) => id)).toEqual([
      "file_chapter_3:body",
      "file_chapter_3:card",
      "file_chapter_3:character-state",
      "file_chapter_3:handoff",
      "file_chapter_3:continuity:foreshadowing-changes",
      "file_commit_2:ledger",
      "file_commit_3:ledger",
    ]);
  });

  it("that nothing has recorded leaves the ledger alone", () => {
    // Chapter 2 lies between the recorded chapters 1 and 4. With no projections at hand, a commit
    // touched by mistake would empty the ledger and fail the test.
    const novel = smallNovel([[1], [4]]);

    const { index } = deleteChapter(novel, "chapter_2", new Map());

    expect(index.ledger).toEqual(novel.ledger);
    expect(commitsOf(index)).toEqual(["commit_1", null, "commit_2", null, null, null]);
  });

  it("takes the whole ledger along when nobody can tell what it knew before", () => {
    // The first commit is not touched by the deletion, but without its projection it cannot be
    // kept, so the ledger returns to the empty state.
    const { index } = deleteChapter(smallNovel([[1], [2, 3]]), "chapter_2", new Map());

    expect(index.ledger.commits).toEqual([]);
    expect(index.ledger.projection).toEqual(ledgerProjection(0));
    expect(index.plot.foreshadowing[0]?.status).toBe("planned");
  });

  it("keeps a beat that only its placement had tied to the chapter", () => {
    // The second beat does not name the chapter itself. It survives, loses its placement, and is
    // left with the placeholder as its planned scope.
    const { index } = deleteChapter(smallNovel(), "chapter_5");

    expect(beatsOf(index).map(({ id }) => id)).toEqual(["beat_1", "beat_2", "beat_3"]);
    expect(beatsOf(index)[1]).toMatchObject({ placementId: null, plannedScope: "待定" });
    // Deleting chapter 1 does take a beat along, and the two that remain are numbered without a
    // gap.
    expect(
      beatsOf(deleteChapter(smallNovel(), "chapter_1").index).map((beat) => beat.order),
    ).toEqual([1, 2]);
  });
});

describe("removing a plot point", () => {
  it("frees a beat from a volume in which its event is no longer told", () => {
    // The beat is held in the volume by an event whose plot point is about to go.
    const novel = withBeat(smallNovel([]), "beat_2", {
      eventId: "event_5",
      placementId: null,
      volumeId: "volume_1",
    });
    // Cards are unbound by hand here, because the tidying does not touch their primaryArcId.
    const removed = {
      ...novel,
      plot: {
        ...novel.plot,
        arcs: novel.plot.arcs.filter(({ id }) => id !== "arc_2"),
        chapterCards: novel.plot.chapterCards.map((card) =>
          card.primaryArcId === "arc_2" ? { ...card, primaryArcId: null } : card,
        ),
      },
    };

    const tidied = parseLongWorkspaceIndex(tidyLongDeletedReferences(removed));

    expect(beatsOf(tidied)[1]).toMatchObject({ eventId: "event_5", volumeId: null });
    // The event itself remains and merely loses the missing plot point, which is why the beat
    // keeps its eventId but not its volume.
    expect(tidied.plot.storyEvents[4]?.arcIds).toEqual([]);
  });
});

describe("binding a chapter to a plot point", () => {
  // Each row gives a title, the anchors set on the second beat, the plot point to bind to, and the
  // values that should differ afterwards. The beat starts on arc_2, as chapter 5 does.
  it.each<[string, Partial<LongForeshadowingBeat>, string | null, Partial<LongForeshadowingBeat>]>([
    [
      "takes its beats along",
      { volumeId: "volume_1" },
      "arc_1",
      { arcId: "arc_1", volumeId: "volume_1" },
    ],
    ["or to none releases them", {}, null, { arcId: null }],
    [
      "releases a beat whose event is not told there",
      { eventId: "event_5" },
      "arc_1",
      { arcId: null },
    ],
  ])("%s", (_, anchors, arcId, expected) => {
    const novel = parseLongWorkspaceIndex(
      withBeat(smallNovel(), "beat_2", { arcId: "arc_2", ...anchors }),
    );

    const bound = parseLongWorkspaceIndex(setLongChapterPrimaryArc(novel, "chapter_5", arcId));

    // Comparing the whole beat catches a change to a field that the row does not list; the third
    // beat must not change at all.
    expect(beatsOf(bound)[1]).toEqual({ ...beatsOf(novel)[1], ...expected });
    expect(beatsOf(bound)[2]).toEqual(beatsOf(novel)[2]);
  });

  it("that it has already changes nothing", () => {
    const novel = smallNovel();
    // Checks for the same object, not just an equal one, so that callers can tell that nothing
    // changed.
    expect(setLongChapterPrimaryArc(novel, "chapter_5", "arc_2")).toBe(novel);
  });
});

// The second row has a colon inside the chapter id, where only the last colon separates the role.
// In the fourth row the pattern matches, but the id is refused.
it.each([
  ["file_chapter_1:body", "chapter_1"],
  ["file_chapter_a:b:card", "chapter_a:b"],
  ["file_chapter_1:handoff", null],
  ["file_chapter_-:body", null],
  ["file_storyplot_1:body", null],
])("the document %s belongs to the chapter %s", (documentId, chapterId) => {
  expect(chapterCardIdForDocument(documentId)).toBe(chapterId);
});
