import type { LongChapterMutation } from "@/domain/novels/changes/chapter-mutations";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";

/** The edited values of the chapter dialog, with the snapshot from when it opened. */
export interface ChapterDraft {
  readonly snapshot: LongStructureSnapshot;
  readonly card: LongStructureSnapshot["chapterCards"][number];
  readonly title: string;
  readonly primaryArcId: string | null;
}

export type ChapterDraftPatch = Partial<Pick<ChapterDraft, "title" | "primaryArcId">>;

export const MAX_CHAPTER_TITLE_LENGTH = 256;
export const NO_PLOT_POINT = "未关联剧情点";

/** Null when the novel has no such chapter any more. */
export function openChapterDraft(
  snapshot: LongStructureSnapshot,
  chapterId: string,
): ChapterDraft | null {
  const card = snapshot.chapterCards.find(({ id }) => id === chapterId);
  return card ? { snapshot, card, title: card.title, primaryArcId: card.primaryArcId } : null;
}

/** The mutation to save; null when nothing changed or the title is invalid. */
export function chapterUpdate(draft: ChapterDraft): LongChapterMutation | null {
  const { card, primaryArcId } = draft;
  const title = draft.title.trim();
  if (title === "" || title.length > MAX_CHAPTER_TITLE_LENGTH) return null;
  if (title === card.title && primaryArcId === card.primaryArcId) return null;
  return { type: "update-chapter", ...expectedChapter(draft), title, primaryArcId };
}

export function chapterDeletion(draft: ChapterDraft): LongChapterMutation {
  return { type: "delete-chapter", ...expectedChapter(draft) };
}

/** The values that storage compares, so that a concurrent change is not overwritten. */
function expectedChapter({ card: { id, title, primaryArcId } }: ChapterDraft) {
  return { chapterCardId: id, expectedTitle: title, expectedPrimaryArcId: primaryArcId };
}

/** The "none" option, then the plot points of the chapter's volume. */
export function plotPointOptions({ snapshot, card }: ChapterDraft) {
  const ofVolume = snapshot.plotPoints.filter(({ volumeId }) => volumeId === card.volumeId);
  return [
    { value: "", label: NO_PLOT_POINT },
    ...ofVolume
      .toSorted((a, b) => a.order - b.order)
      .map(({ id, title }) => ({ value: id, label: title })),
  ];
}
