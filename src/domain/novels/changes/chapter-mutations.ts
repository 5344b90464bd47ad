/*
 * Turns an author's change to one chapter into a new index and a plan for carrying it out.
 * mutateLongChapter first checks that the chapter is still as the author saw it, then either
 * renames and rebinds it or deletes it. Rebinding goes through setLongChapterPrimaryArc, which is
 * also open to other callers and carries the chapter's beats along. Deleting cuts the ledger,
 * tidies the index and lists the files that become obsolete.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { byId } from "@/domain/core/lists/by-id";
import { parse, safeParse } from "@/domain/core/schema";
import { beatChapters } from "@/domain/novels/beat-chapters";
import { chapterFilesOf } from "@/domain/novels/chapters";
import { LongTitleSchema } from "@/domain/novels/files/long-files";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import { isLongIdOf, LongArcIdSchema, LongChapterCardIdSchema } from "@/domain/novels/long-ids";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import {
  type LongLedgerProjections,
  removeLongChapters,
  tidyLongDeletedReferences,
} from "./chapter-deletion";
import { changeEach, withValues } from "./kept-parts";
import { type LongStructurePlan, planOf } from "./structure-plan";

/** What the author saw of the chapter when they opened the dialog. */
interface ExpectedChapter {
  readonly chapterCardId: string;
  readonly expectedTitle: string;
  /**
   * Null means that the author saw no binding, and it matches only a card that has none.
   */
  readonly expectedPrimaryArcId: string | null;
}

export type LongChapterMutation =
  | (ExpectedChapter & {
      readonly type: "update-chapter";
      /**
       * An update sets both values, so a caller that changes one has to pass the present value of
       * the other.
       */
      readonly title: string;
      readonly primaryArcId: string | null;
    })
  | (ExpectedChapter & { readonly type: "delete-chapter" });

/** Finds the chapter card of an open document: a chapter's body or card, and nothing else. */
export function chapterCardIdForDocument(documentId: string): string | null {
  // The greedy group reaches to the last colon, so "file_chapter_a:b:card" yields "chapter_a:b".
  // Without a match the id is undefined and the answer is null.
  const chapterId = /^file_(chapter_.+):(?:card|body)$/.exec(documentId)?.[1];
  return isLongIdOf("chapter", chapterId) ? chapterId : null;
}

/**
 * Projections matter for deletions alone. If they are left out and the deletion touches a commit,
 * the whole ledger is dropped, so a caller that deletes should pass them.
 */
export function mutateLongChapter(
  index: LongWorkspaceIndex,
  mutation: LongChapterMutation,
  projections: LongLedgerProjections = new Map(),
): LongStructurePlan {
  const chapterId = parse(LongChapterCardIdSchema, mutation.chapterCardId);
  const card = index.plot.chapterCards.find(({ id }) => id === chapterId);
  if (!card) throw new QuillmereError("configuration", "章节已不存在，请刷新后重试。");
  // Compared before anything is changed, for updates and deletions alike, so that a dialog opened
  // earlier cannot overwrite or delete a chapter that has changed since.
  if (
    card.title !== mutation.expectedTitle ||
    card.primaryArcId !== mutation.expectedPrimaryArcId
  ) {
    throw new QuillmereError("busy", "章节标题或剧情点绑定已在其他操作中更新，请重新打开弹窗。");
  }
  return mutation.type === "update-chapter"
    ? planOf(updateChapter(index, chapterId, mutation.title, mutation.primaryArcId))
    : deleteChapter(index, chapterId, projections);
}

function updateChapter(
  index: LongWorkspaceIndex,
  chapterId: string,
  newTitle: string,
  primaryArcId: string | null,
): LongWorkspaceIndex {
  // The schema's own output is stored, not the raw input, and a failure is reported in words meant
  // for the author.
  const title = safeParse(LongTitleSchema, newTitle);
  if (!title.success) throw new QuillmereError("configuration", "标题须为 1–256 字。");
  // The binding may be refused, which then stops the renaming too. If the binding is unchanged the
  // index comes back as it was, and the title is still set.
  return withChapterCard(setLongChapterPrimaryArc(index, chapterId, primaryArcId), chapterId, {
    title: title.output,
  });
}

function deleteChapter(
  index: LongWorkspaceIndex,
  chapterId: string,
  projections: LongLedgerProjections,
): LongStructurePlan {
  const removed = removeLongChapters(index, new Set([chapterId]), projections);
  // Looked up in the index from before the removal, since the new one no longer contains these
  // commits.
  const commits = index.ledger.commits.filter(({ id }) => removed.invalidated.commitIds.has(id));
  // The chapter's files likewise come from the old index. Other chapters of a dropped commit keep
  // their files; of that commit just the record file is listed.
  return planOf(tidyLongDeletedReferences(removed.index), {
    deleteAfterCommit: [
      ...index.chapters
        .filter((files) => files.chapterCardId === chapterId)
        .flatMap(chapterFilesOf),
      ...commits.map(({ recordFile }) => recordFile),
    ],
  });
}

/**
 * Binds a chapter to a plot point of its volume, or to none. The chapter's foreshadowing beats that
 * are planned for a plot point go with it, as far as their events allow. Gives back the same index
 * when the chapter is bound so already.
 */
export function setLongChapterPrimaryArc(
  index: LongWorkspaceIndex,
  chapterCardId: string,
  primaryArcId: string | null,
): LongWorkspaceIndex {
  const chapterId = parse(LongChapterCardIdSchema, chapterCardId);
  const arcId = primaryArcId === null ? null : parse(LongArcIdSchema, primaryArcId);
  const card = index.plot.chapterCards.find(({ id }) => id === chapterId);
  if (!card) throw new QuillmereError("configuration", "章卡已不存在，请刷新后重试。");
  // A plot point must exist and share the chapter's volume; releasing the chapter with null needs
  // neither check.
  if (arcId !== null) {
    const arc = index.plot.arcs.find(({ id }) => id === arcId);
    if (!arc) throw new QuillmereError("configuration", "目标剧情点已不存在，请刷新后重试。");
    if (arc.volumeId !== card.volumeId) {
      throw new QuillmereError("configuration", "目标剧情点必须属于章卡所在分卷。");
    }
  }
  // Comes after the checks, so a plot point that is gone is refused even if the card still names
  // it.
  if (card.primaryArcId === arcId) return index;
  return withBeatsOnArc(withChapterCard(index, chapterId, { primaryArcId: arcId }), card, arcId);
}

function withChapterCard(
  index: LongWorkspaceIndex,
  chapterId: string,
  values: Partial<Pick<LongChapterCard, "title" | "primaryArcId">>,
): LongWorkspaceIndex {
  const chapterCards = changeEach(index.plot.chapterCards, (card) =>
    card.id === chapterId ? { ...card, ...values } : card,
  );
  return withValues(index, { plot: withValues(index.plot, { chapterCards }) });
}

function withBeatsOnArc(
  index: LongWorkspaceIndex,
  { id: chapterId, volumeId }: LongChapterCard,
  arcId: string | null,
): LongWorkspaceIndex {
  const { plot } = index;
  // Finds the chapter a beat belongs to, so a beat that does not name its chapter directly can
  // still follow it.
  const chapterOf = beatChapters(plot);
  const events = byId(plot.storyEvents);
  const arcsOfVolume = new Set(
    plot.arcs.filter((arc) => arc.volumeId === volumeId).map(({ id }) => id),
  );

  const reanchored = (beat: LongForeshadowingBeat): LongForeshadowingBeat => {
    // Beats without a plot point do not gain one here, and beats of other chapters stay as they
    // are.
    if (!beat.arcId || beat.arcId === arcId || chapterOf(beat) !== chapterId) return beat;
    // Undefined if the beat has no event or the event is not found; both tests below then count as
    // passed.
    const eventArcs = beat.eventId === null ? undefined : events.get(beat.eventId)?.arcIds;
    // If the event is told in arc_2 alone and the chapter moves to arc_1, the beat cannot follow
    // and its arcId becomes null.
    const onArc = arcId !== null && (eventArcs?.includes(arcId) ?? true);
    const inVolume = eventArcs?.some((id) => arcsOfVolume.has(id)) ?? true;
    // A volume is rewritten only where the beat had one, and it survives as long as the event is
    // told somewhere in the chapter's volume, even when the plot point is released.
    return {
      ...beat,
      ...(beat.volumeId && { volumeId: inVolume ? volumeId : null }),
      arcId: onArc ? arcId : null,
    };
  };
  const foreshadowing = changeEach(plot.foreshadowing, (thread) =>
    withValues(thread, { beats: changeEach(thread.beats, reanchored) }),
  );
  return withValues(index, { plot: withValues(plot, { foreshadowing }) });
}
