import { textStart } from "@/domain/core/text/cut-text";

export const TITLE_SEPARATOR = " · ";
const DISPLAY_TITLE_MAX_LENGTH = 240;
const ENTRY_ID_TAIL_LENGTH = 12;

/** A shortened title ends in part of the entry's id, so that it stays distinct. */
export function resourceDisplayTitle(
  libraryTitle: string,
  entryTitle: string,
  entryId: string,
): string {
  const title = libraryTitle + TITLE_SEPARATOR + entryTitle;
  if (title.length <= DISPLAY_TITLE_MAX_LENGTH) return title;
  const suffix = TITLE_SEPARATOR + entryId.slice(-ENTRY_ID_TAIL_LENGTH);
  return textStart(title, DISPLAY_TITLE_MAX_LENGTH - suffix.length) + suffix;
}

export function bookResourceEntryShortName(displayTitle: string): string {
  const at = displayTitle.lastIndexOf(TITLE_SEPARATOR);
  return (at >= 0 && displayTitle.slice(at + TITLE_SEPARATOR.length).trim()) || displayTitle;
}

/** Empty when the title has no library part. */
export function bookSkillLibraryTitle(displayTitle: string): string {
  return displayTitle.slice(0, Math.max(displayTitle.lastIndexOf(TITLE_SEPARATOR), 0)).trim();
}

/** Tries ever looser tests of a name, and gives the matches of the first that has any. */
export function matchByTiers<T>(
  entries: readonly T[],
  tiers: readonly ((entry: T) => boolean)[],
): readonly T[] {
  for (const tier of tiers) {
    const matches = entries.filter(tier);
    if (matches.length > 0) return matches;
  }
  return [];
}
