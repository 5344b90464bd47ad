import { QuillmereError } from "@/domain/core/app-error";
import {
  assertReorders,
  isReorderingOf,
  type ReorderRequest,
  sameEntries,
} from "@/domain/core/lists/in-order";
import { placesOfChapterFiles } from "@/domain/novels/chapters";
import { commitsByChapter } from "@/domain/novels/ledger/commits";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { changeEach, withValues } from "./kept-parts";

export const RECORDED_CHAPTER_ORDER_MESSAGE =
  "已写入连续性账本的章节位置固定，其他章节也不能越过它们调整顺序。";

/** An agent asked for the order that a volume has already. */
export class UnchangedVolumeChapterOrder extends Error {
  override readonly name = "UnchangedVolumeChapterOrder";

  constructor() {
    super("无需修改：本卷章节顺序未变化。");
  }
}

/** The last chapter up to which the ledger has no gap. */
export function contiguousLongRecordedThrough(index: LongWorkspaceIndex): string | null {
  const covered = commitsByChapter(index.ledger.commits);
  let through: string | null = null;
  for (const { id } of orderedLongChapters(index)) {
    if (!covered.has(id)) break;
    through = id;
  }
  return through;
}

export function withRecordedThrough(index: LongWorkspaceIndex): LongWorkspaceIndex {
  const committedThroughChapterId = contiguousLongRecordedThrough(index);
  return withValues(index, { ledger: withValues(index.ledger, { committedThroughChapterId }) });
}

export function longRecordedChapterIds(index: LongWorkspaceIndex): Set<string> {
  const recorded = index.chapters.filter(({ commitId }) => commitId !== null);
  return new Set(recorded.map(({ chapterCardId }) => chapterCardId));
}

export function longVolumeChapterIds(index: LongWorkspaceIndex, volumeId: string): string[] {
  return volumeChapters(index, volumeId).map(({ id }) => id);
}

function volumeChapters(index: LongWorkspaceIndex, volumeId: string): LongChapterCard[] {
  return index.plot.chapterCards
    .filter((card) => card.volumeId === volumeId)
    .sort((a, b) => a.narrativeOrder - b.narrativeOrder || (a.id < b.id ? -1 : 1));
}

/**
 * Whether an order would touch what the ledger describes.
 *
 * A recorded chapter keeps its exact position. Every other one stays between the same two recorded
 * chapters, where it may move freely.
 */
export function longChapterOrderMovesRecordedChapters(
  recorded: ReadonlySet<string>,
  current: readonly string[],
  proposed: readonly string[],
): boolean {
  if (recorded.size === 0) return false;
  const places = fixedPlaces(recorded, current);
  const proposedPlaces = fixedPlaces(recorded, proposed);
  return current.some((id) => places.get(id) !== proposedPlaces.get(id));
}

/** The position of each recorded chapter, and for the others the count of recorded ones before. */
function fixedPlaces(recorded: ReadonlySet<string>, ids: readonly string[]): Map<string, number> {
  const places = new Map<string, number>();
  let recordedBefore = 0;
  for (const [position, id] of ids.entries()) {
    places.set(id, recorded.has(id) ? position : recordedBefore);
    if (recorded.has(id)) recordedBefore += 1;
  }
  return places;
}

function longVolumeChapterOrderMovesRecordedChapters(
  index: LongWorkspaceIndex,
  volumeId: string,
  proposed: readonly string[],
): boolean {
  return longChapterOrderMovesRecordedChapters(
    longRecordedChapterIds(index),
    longVolumeChapterIds(index, volumeId),
    proposed,
  );
}

/** Puts the chapters of a volume into this order. */
export function setLongVolumeChapterOrder(
  index: LongWorkspaceIndex,
  volumeId: string,
  chapterIds: readonly string[],
): LongWorkspaceIndex {
  if (longVolumeChapterOrderMovesRecordedChapters(index, volumeId, chapterIds)) {
    throw new QuillmereError("configuration", RECORDED_CHAPTER_ORDER_MESSAGE);
  }
  const places = new Map(chapterIds.map((id, position) => [id, position + 1]));
  const chapterCards = changeEach(index.plot.chapterCards, (card) =>
    card.volumeId === volumeId
      ? withValues(card, { narrativeOrder: places.get(card.id) ?? card.narrativeOrder })
      : card,
  );
  return withRecordedThrough(withValues(index, { plot: withValues(index.plot, { chapterCards }) }));
}

/**
 * An agent's order for a volume, which must name every chapter once. Gives back the same index when
 * the volume has that order already. The refusals are written for the agent.
 */
export function applyLongVolumeChapterOrder(
  index: LongWorkspaceIndex,
  volumeId: string,
  chapterIds: readonly string[],
): LongWorkspaceIndex {
  const chapters = volumeChapters(index, volumeId);
  const current = chapters.map(({ id }) => id);
  if (!isReorderingOf(current, chapterIds)) {
    throw new Error(
      `chapter_order 必须完整列出本卷全部 ${current.length} 个章卡 id，且每个只出现一次；当前顺序：${current.join("、")}。`,
    );
  }
  if (sameEntries(current, chapterIds)) return index;

  const recorded = longRecordedChapterIds(index);
  if (longChapterOrderMovesRecordedChapters(recorded, current, chapterIds)) {
    const titles = firstTitles(chapters.filter(({ id }) => recorded.has(id)));
    throw new Error(
      `已写入连续性账本的章节位置固定，其他章节也不能越过它们：${titles}。未归档章节只能在相邻的已归档章节之间调整先后。`,
    );
  }
  return setLongVolumeChapterOrder(index, volumeId, chapterIds);
}

/** Names at most a dozen titles, for a message. */
export function firstTitles(chapters: readonly Pick<LongChapterCard, "title">[]): string {
  const titles = chapters.slice(0, 12).map(({ title }) => title);
  return titles.join("、") + (chapters.length > 12 ? "…" : "");
}

/** Carries out a drag among the bodies, or among the cards, of one volume. */
export function reorderLongChapters(
  index: LongWorkspaceIndex,
  request: ReorderRequest,
): LongWorkspaceIndex {
  const [firstId] = request.expectedDocumentIds;
  const entry = index.chapters.find(({ body, card }) => body.id === firstId || card.id === firstId);
  const card = index.plot.chapterCards.find(({ id }) => id === entry?.chapterCardId);
  if (!entry || !card) throw new QuillmereError("configuration", "正文或章卡已不存在。");

  const role = entry.body.id === firstId ? "body" : "card";
  const places = placesOfChapterFiles(index.chapters);
  const chapterIds = new Map<string, string>();
  for (const id of longVolumeChapterIds(index, card.volumeId)) {
    const documentId = index.chapters[places.get(id) ?? -1]?.[role].id;
    if (documentId === undefined) {
      throw new QuillmereError("storage", "章节文件索引不完整，无法排序。");
    }
    chapterIds.set(documentId, id);
  }
  assertReorders([...chapterIds.keys()], request);
  return setLongVolumeChapterOrder(
    index,
    card.volumeId,
    request.documentIds.flatMap((id) => chapterIds.get(id) ?? []),
  );
}
