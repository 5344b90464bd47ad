import type { LongChapterCharacterContinuity, LongChapterFiles } from "@/domain/novels/chapters";
import {
  longChapterBodyFileId,
  longChapterCardFileId,
  longChapterCharacterCurrentStateFileId,
  longChapterCharacterHistoryFileId,
  longChapterCharacterStateFileId,
  longChapterHandoffFileId,
} from "./long-files";
import {
  canonicalForeshadowingChanges,
  longChapterCharacterContinuityFilePath,
  longChapterFilePath,
  longReference,
  longStorageKey,
} from "./long-layout";

/** What a new chapter starts with: nothing written, nothing recorded. */
export function canonicalChapterFiles(chapterCardId: string, time: string): LongChapterFiles {
  const directory = longStorageKey(chapterCardId);
  const file = (id: string, name: string) =>
    longReference(id, longChapterFilePath(directory, name), time);
  return {
    chapterCardId,
    body: file(longChapterBodyFileId(chapterCardId), "body.md"),
    card: file(longChapterCardFileId(chapterCardId), "card.md"),
    characterState: file(longChapterCharacterStateFileId(chapterCardId), "character-state.md"),
    handoff: file(longChapterHandoffFileId(chapterCardId), "handoff.md"),
    foreshadowingChanges: canonicalForeshadowingChanges(chapterCardId, time),
    worldReveals: null,
    characterContinuity: [],
    bodyStatus: "empty",
    commitId: null,
  };
}

export function canonicalCharacterContinuity(
  chapterCardId: string,
  characterId: string,
  time: string,
): LongChapterCharacterContinuity {
  const file = (id: string, name: string) =>
    longReference(
      id,
      longChapterCharacterContinuityFilePath(chapterCardId, characterId, name),
      time,
    );
  return {
    characterId,
    currentState: file(
      longChapterCharacterCurrentStateFileId(chapterCardId, characterId),
      "current-state.md",
    ),
    history: file(longChapterCharacterHistoryFileId(chapterCardId, characterId), "history.md"),
  };
}
