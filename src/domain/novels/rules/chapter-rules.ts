import { byId } from "@/domain/core/lists/by-id";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { placesOfChapterFiles } from "@/domain/novels/chapters";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoizedRule } from "./memoized-rule";

type Chapters = Pick<LongWorkspaceIndex, "chapters" | "characters"> &
  Pick<LongPlot, "chapterCards">;

/** Every chapter card has its files, once. */
export const validateChapterFileIndex = memoizedRule(
  ({ chapters, characters, chapterCards }: Chapters, addIssue) => {
    const places = placesOfChapterFiles(chapters);
    const pathOf = (i: number) => ["chapters", i, "chapterCardId"];
    if (places.size < chapters.length) {
      const cardIds = chapters.map(({ chapterCardId }) => chapterCardId);
      validateUniqueValues(cardIds, pathOf, "chapter file index", addIssue);
    }
    const [cards, cast] = [byId(chapterCards), byId(characters)];
    chapters.forEach(({ chapterCardId, characterContinuity }, i) => {
      if (!cards.has(chapterCardId)) {
        addIssue(pathOf(i), "Chapter file index must reference an existing chapter card.");
      }
      characterContinuity.forEach(({ characterId }, j) => {
        if (!cast.has(characterId)) {
          addIssue(
            ["chapters", i, "characterContinuity", j, "characterId"],
            "Chapter character continuity must reference an existing character.",
          );
        }
      });
    });
    for (const { id } of chapterCards) {
      if (!places.has(id)) addIssue(["chapters"], `Missing three-file index for chapter ${id}.`);
    }
  },
);
