import { parse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import { withRecordedThrough } from "@/domain/novels/changes/chapter-order";
import { numberWithin, sortAndNumber } from "@/domain/novels/changes/kept-parts";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import {
  LONG_ALIAS_MAX_LENGTH,
  LONG_MAX_ALIASES,
  type LongCharacterFiles,
} from "@/domain/novels/characters";
import {
  canonicalChapterFiles,
  canonicalCharacterContinuity,
} from "@/domain/novels/files/canonical-chapter-files";
import {
  LONG_BOOK_LINE_FILE_ID,
  LONG_CHARACTER_OVERVIEW_FILE_ID,
  LONG_CHARACTER_OVERVIEW_PATH,
  longChapterWorldRevealsFileId,
} from "@/domain/novels/files/long-files";
import {
  canonicalCharacterFiles,
  longChapterContinuityFilePath,
} from "@/domain/novels/files/long-layout";
import {
  worldbuildingContent,
  worldbuildingItem,
  worldbuildingOverview,
} from "@/domain/novels/files/worldbuilding-files";
import { EMPTY_LONG_CONTINUITY_PROJECTION } from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import { type ConvertedCommit, convertedCommits } from "./converted-commits";
import { convertedPlot } from "./converted-plot";
import type { MovedFiles } from "./moved-files";
import type { SecondIndex } from "./version-2-records";

export interface ConvertedNovel {
  readonly index: LongWorkspaceIndex;
  readonly commits: readonly ConvertedCommit[];
}

/** Converts an old index, and moves every file that it references. */
export function convertedNovel(old: SecondIndex, files: MovedFiles): ConvertedNovel {
  const chapters = old.chapters.map((chapter) => chapterFiles(chapter, files));
  const novel = {
    schemaVersion: 1 as const,
    bookId: old.bookId,
    updatedAt: old.updatedAt,
    bookLine: files.move(old.bookLine, {
      id: LONG_BOOK_LINE_FILE_ID,
      path: "long/plot/book-line.md",
    }),
    featureSettings: old.featureSettings,
    characterOverview: files.move(old.characterOverview, {
      id: LONG_CHARACTER_OVERVIEW_FILE_ID,
      path: LONG_CHARACTER_OVERVIEW_PATH,
    }),
    characterTypes: sortAndNumber(old.characterTypes, "order"),
    characters: numberWithin(old.characters, "order", ({ group }) => group).map((character) => ({
      ...character,
      aliases: soundAliases(character.aliases),
    })),
    worldbuilding: sortAndNumber(old.worldbuilding, "order").map((category) =>
      worldbuildingCategory(category, files),
    ),
    characterFiles: old.characterFiles.map((character) => characterFiles(character, files)),
    plot: convertedPlot(old, files),
    chapters,
  };
  const commits = convertedCommits(old.ledger.commits, novel, files);
  const index = withRecordedThrough({
    ...novel,
    ledger: {
      committedThroughChapterId: null,
      commits: commits.map(({ entry }) => entry),
      projection: EMPTY_LONG_CONTINUITY_PROJECTION,
    },
  });
  return { index: parse(canonicalLongWorkspaceIndexSchema, index), commits };
}

/** Earlier versions took repeated aliases, and longer ones. */
function soundAliases(aliases: readonly string[]): readonly string[] {
  const cut = aliases.map((alias) => textStart(alias, LONG_ALIAS_MAX_LENGTH).trim());
  return [...new Set(cut)].slice(0, LONG_MAX_ALIASES);
}

function chapterFiles(old: SecondIndex["chapters"][number], files: MovedFiles): LongChapterFiles {
  const { chapterCardId, bodyStatus, commitId } = old;
  const places = canonicalChapterFiles(chapterCardId, old.body.updatedAt);
  return {
    chapterCardId,
    body: files.move(old.body, places.body),
    card: files.move(old.card, places.card),
    characterState: files.move(old.characterState, places.characterState),
    handoff: files.move(old.handoff, places.handoff),
    foreshadowingChanges: files.move(old.foreshadowingChanges, places.foreshadowingChanges),
    worldReveals: files.move(old.worldReveals, {
      id: longChapterWorldRevealsFileId(chapterCardId),
      path: longChapterContinuityFilePath(chapterCardId, "world-reveals.md"),
    }),
    characterContinuity: old.characterContinuity.map(({ characterId, currentState, history }) => {
      const time = currentState.updatedAt;
      const places = canonicalCharacterContinuity(chapterCardId, characterId, time);
      return {
        characterId,
        currentState: files.move(currentState, places.currentState),
        history: files.move(history, places.history),
      };
    }),
    bodyStatus,
    commitId,
  };
}

function worldbuildingCategory(
  old: SecondIndex["worldbuilding"][number],
  files: MovedFiles,
): LongWorldbuildingCategory {
  const { id } = old;
  if (old.format === "text") {
    const place = worldbuildingContent(id, old.file.updatedAt);
    return { ...old, file: files.move(old.file, place) };
  }
  return {
    ...old,
    overview: files.move(old.overview, worldbuildingOverview(id, old.overview.updatedAt)),
    items: sortAndNumber(old.items, "order").map((item) => ({
      ...item,
      file: files.move(item.file, worldbuildingItem(id, item.id, item.file.updatedAt)),
    })),
  };
}

function characterFiles(
  { characterId, coreProfile, relationships }: SecondIndex["characterFiles"][number],
  files: MovedFiles,
): LongCharacterFiles {
  const places = canonicalCharacterFiles(characterId, coreProfile.updatedAt);
  return {
    characterId,
    coreProfile: files.move(coreProfile, places.coreProfile),
    relationships: files.move(relationships, places.relationships),
  };
}
