import type { LongChapterMutation } from "@/domain/novels/changes/chapter-mutations";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";

/** What the author has made of a chapter in its dialog, beside what was there when it opened. */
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

/** What has to be saved; null when nothing was changed, or the title can't stay like that. */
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

/** A chapter that was changed elsewhere since the dialog opened is left as it is. */
function expectedChapter({ card: { id, title, primaryArcId } }: ChapterDraft) {
  return { chapterCardId: id, expectedTitle: title, expectedPrimaryArcId: primaryArcId };
}

/** The plot points of the chapter's own volume, after the choice of none. */
export function plotPointOptions({ snapshot, card }: ChapterDraft) {
  const ofVolume = snapshot.plotPoints.filter(({ volumeId }) => volumeId === card.volumeId);
  return [
    { value: "", label: NO_PLOT_POINT },
    ...ofVolume
      .toSorted((a, b) => a.order - b.order)
      .map(({ id, title }) => ({ value: id, label: title })),
  ];
}
