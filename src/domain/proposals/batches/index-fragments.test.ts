/*
 * Checks what the fragments of a change contain: the fixed parts, changed entries with their
 * neighbour, and the surroundings of a target. The last test reads a fragment through the view
 * that fills in the lists it lacks.
 */
import { describe, expect, it } from "vitest";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { longIndexFragments, longIndexFragmentView } from "./index-fragments";

/** Three volumes of four chapters; the ledger has recorded the first six, one by one. */
const NOVEL = parseLongWorkspaceIndex(
  generatedNovel({ chapters: 12, volumes: 3, characters: 4, recorded: 6 }),
);

describe("the fragments of a change", () => {
  it("hold what always goes along when nothing has changed", () => {
    // With the same index on both sides and no targets, nothing but the fixed parts can appear.
    const { before, after } = longIndexFragments(NOVEL, NOVEL, []);
    const { schemaVersion, bookId, updatedAt, bookLine, characterOverview } = NOVEL;
    // The ledger shrinks to the id of the last recorded chapter, here the sixth; its commits stay
    // out.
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
    const { before, after } = longIndexFragments(NOVEL, withoutSecond, []);
    // The removed character appears only before the change, while its predecessor is on both sides
    // and so marks the place it was taken from.
    expect(before.characters?.map(({ id }) => id)).toEqual(["character_1", "character_2"]);
    expect(after.characters?.map(({ id }) => id)).toEqual(["character_1"]);
  });

  it("carry what a target is shown with", () => {
    const long = { workspaceType: "long" } as const;
    // Both sides are the same index, so whatever appears beyond the fixed parts comes from these
    // three targets.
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
    expect(after.plot?.chapterCards?.map(({ id }) => id)).toEqual(["chapter_8", "chapter_9"]);
    expect(after.plot?.arcs?.map(({ id }) => id)).toEqual(["arc_7"]);
    // Chapter 1 comes from the `chapterId` of the character's history. That asks for the chapter's
    // files only, which is why chapter 1 is missing from the cards above.
    expect(after.chapters?.map((files) => files.chapterCardId)).toEqual(["chapter_1", "chapter_9"]);
    expect(after.characters?.map(({ id }) => id)).toEqual(["character_2"]);
    expect(after.characterFiles?.map(({ characterId }) => characterId)).toEqual(["character_2"]);
    expect(after.plot?.foreshadowing?.map(({ id }) => id)).toEqual(["foreshadow_1"]);
    // One beat brings the placements of its whole thread, so `placement_1` comes along with
    // `placement_8`.
    expect(after.plot?.narrativePlacements?.map(({ id }) => id)).toEqual([
      "placement_1",
      "placement_8",
    ]);
  });

  it("can be read like a whole index", () => {
    const { after } = longIndexFragments(NOVEL, NOVEL, []);
    // Missing lists read as empty ones, so code written for a whole index can loop over them
    // without checks.
    expect(longIndexFragmentView(after)).toMatchObject({
      bookId: NOVEL.bookId,
      characterTypes: [],
      plot: { chapterCards: [], foreshadowing: [] },
      ledger: { committedThroughChapterId: "chapter_6", commits: [], projection: { facts: [] } },
    });
  });
});
