import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { LongCharacterFiles } from "@/domain/novels/characters";
import {
  type LongWorkspaceFileReference,
  longChapterForeshadowingChangesFileId,
  longCharacterCoreProfileFileId,
  longCharacterRelationshipsFileId,
} from "./long-files";

/** Names an id's folder: safe on every file system, and short however long the id. */
export function longStorageKey(id: string): string {
  return sha256Hex(utf8Encode(id)).slice(0, 32);
}

export function longBodyDirectory(area: string, id: string): string {
  return `long/${area}/${longStorageKey(id)}`;
}

export function longReference(
  id: string,
  path: string,
  updatedAt: string,
): LongWorkspaceFileReference {
  return { id, path, updatedAt };
}

export function longWorldbuildingContentPath(categoryId: string): string {
  return `long/worldbuilding/${categoryId}/content.md`;
}

export function longWorldbuildingOverviewContentPath(categoryId: string): string {
  return `long/worldbuilding/${categoryId}/overview.md`;
}

export function longWorldbuildingItemContentPath(categoryId: string, itemId: string): string {
  return `long/worldbuilding/${categoryId}/items/${itemId}.md`;
}

function longCharacterFilePath(directory: string, name: string): string {
  return `long/characters/${directory}/${name}`;
}

export const CHAPTER_FOLDER = "long/chapters/";

export function longChapterFilePath(directory: string, name: string): string {
  return `${CHAPTER_FOLDER}${directory}/${name}`;
}

export const CHAPTER_CONTINUITY_FOLDER = "long/continuity/chapters/";

export function longChapterContinuityFilePath(chapterId: string, name: string): string {
  return `${CHAPTER_CONTINUITY_FOLDER}${chapterId}/${name}`;
}

export function longChapterCharacterContinuityFilePath(
  chapterId: string,
  characterId: string,
  name: string,
): string {
  return `${CHAPTER_CONTINUITY_FOLDER}${chapterId}/characters/${characterId}/${name}`;
}

export function longStoryPlotFilePath(storyPlotId: string, name = "body.md"): string {
  return `long/story-plots/${storyPlotId}/${name}`;
}

export function canonicalForeshadowingChanges(
  chapterCardId: string,
  time: string,
): LongWorkspaceFileReference {
  return longReference(
    longChapterForeshadowingChangesFileId(chapterCardId),
    longChapterContinuityFilePath(chapterCardId, "foreshadowing-changes.md"),
    time,
  );
}

export function canonicalCharacterFiles(characterId: string, time: string): LongCharacterFiles {
  const directory = longStorageKey(characterId);
  const file = (id: string, name: string) =>
    longReference(id, longCharacterFilePath(directory, name), time);
  return {
    characterId,
    coreProfile: file(longCharacterCoreProfileFileId(characterId), "core-profile.md"),
    relationships: file(longCharacterRelationshipsFileId(characterId), "relationships.md"),
  };
}
