/*
 * Looks up a chapter's file record and adds or removes its optional parts without changing the
 * input. The functions on a single chapter return a new record, or the same one when there is
 * nothing to do, and withChapterFiles then puts that record back into the index. Until that last
 * step the index still holds the old record.
 */
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import { canonicalCharacterContinuity } from "@/domain/novels/files/canonical-chapter-files";
import { longChapterWorldRevealsFileId } from "@/domain/novels/files/long-files";
import { longChapterContinuityFilePath, longReference } from "@/domain/novels/files/long-layout";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

// A chapter gets its world reveals and its characters' continuity files only when they are needed.

export function findChapterFiles(
  { chapters }: LongWorkspaceIndex,
  chapterId: string,
): LongChapterFiles | undefined {
  return chapters.find(({ chapterCardId }) => chapterCardId === chapterId);
}

/**
 * Replaces by chapterCardId and hands back the other records as they are. A chapter that the index
 * does not hold is not added.
 */
export function withChapterFiles(
  index: LongWorkspaceIndex,
  changed: LongChapterFiles,
): LongWorkspaceIndex {
  const chapters = changeEach(index.chapters, (files) =>
    files.chapterCardId === changed.chapterCardId ? changed : files,
  );
  return withValues(index, { chapters });
}

export function hasCharacterContinuity(chapter: LongChapterFiles, characterId: string): boolean {
  return chapter.characterContinuity.some((files) => files.characterId === characterId);
}

/** The same chapter when it has the file already. */
export function withWorldReveals(chapter: LongChapterFiles, time: string): LongChapterFiles {
  // An existing reference keeps its own time; the time passed in is used only for a new one.
  if (chapter.worldReveals) return chapter;
  const { chapterCardId: id } = chapter;
  const path = longChapterContinuityFilePath(id, "world-reveals.md");
  return { ...chapter, worldReveals: longReference(longChapterWorldRevealsFileId(id), path, time) };
}

/** The same chapter when it has the character's files already. */
export function withCharacterContinuity(
  chapter: LongChapterFiles,
  characterId: string,
  time: string,
): LongChapterFiles {
  // Keeps a character to one entry per chapter, since the append below does not look for
  // duplicates.
  if (hasCharacterContinuity(chapter, characterId)) return chapter;
  const files = canonicalCharacterContinuity(chapter.chapterCardId, characterId, time);
  return { ...chapter, characterContinuity: [...chapter.characterContinuity, files] };
}

/**
 * Returns the same chapter when the character has no entry, so a caller can apply it without
 * asking first.
 */
export function withoutCharacterContinuity(
  chapter: LongChapterFiles,
  characterId: string,
): LongChapterFiles {
  if (!hasCharacterContinuity(chapter, characterId)) return chapter;
  const others = chapter.characterContinuity.filter((files) => files.characterId !== characterId);
  return { ...chapter, characterContinuity: others };
}
