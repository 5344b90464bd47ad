import { byId } from "@/domain/core/lists/by-id";
import { grouped } from "@/domain/core/lists/grouped";
import { isReorderingOf, sameEntries } from "@/domain/core/lists/in-order";
import { cutText } from "@/domain/core/text/cut-text";
import { beatChapters } from "@/domain/novels/beat-chapters";
import { firstTitles } from "@/domain/novels/changes/chapter-order";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChapterCard } from "@/domain/novels/plot";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { IMPACT_WARNING_MAX_LENGTH } from "@/domain/proposals/changes";
import type { AffectedLongTarget } from "./impact-preview";

// A target's title is limited to 256 units, including these words around the thread's title.
const THREAD_TITLE_MAX_LENGTH = 256 - "伏笔“”的触点".length;

/** One warning for each volume whose chapters change places. */
export function longChapterOrderWarnings(
  base: LongWorkspaceIndex,
  result: LongWorkspaceIndex,
): string[] {
  const chaptersBefore = chaptersByVolume(base);
  const chaptersAfter = chaptersByVolume(result);
  return result.plot.volumes.flatMap(({ id, title }) => {
    const before = chaptersBefore.get(id) ?? [];
    const after = chaptersAfter.get(id) ?? [];
    return isReordered(idsOf(before), idsOf(after))
      ? [orderWarning(title, firstTitles(before), firstTitles(after))]
      : [];
  });
}

function chaptersByVolume(index: LongWorkspaceIndex) {
  return grouped(orderedLongChapters(index), ({ volumeId }) => volumeId);
}

function idsOf(chapters: readonly LongChapterCard[]): string[] {
  return chapters.map(({ id }) => id);
}

function isReordered(before: readonly string[], after: readonly string[]): boolean {
  return isReorderingOf(before, after) && !sameEntries(before, after);
}

function orderWarning(volumeTitle: string, before: string, after: string): string {
  const warning = (most: number) =>
    `「${volumeTitle}」章节顺序：${cutText(before, most)} → ${cutText(after, most)}。`;
  const whole = warning(IMPACT_WARNING_MAX_LENGTH);
  return whole.length <= IMPACT_WARNING_MAX_LENGTH ? whole : warning(800);
}

export interface ChapterBindingImpact {
  readonly warnings: readonly string[];
  readonly affectedTargets: readonly AffectedLongTarget[];
  readonly summary?: string;
}

/** What it means that chapters were bound to other plot points: their foreshadowing follows. */
export function longChapterBindingImpact(
  base: LongWorkspaceIndex,
  result: LongWorkspaceIndex,
): ChapterBindingImpact {
  const arcTitles = new Map(
    [...base.plot.arcs, ...result.plot.arcs].map((arc) => [arc.id, arc.title]),
  );
  const arcLabel = (id: string | null) =>
    id === null ? "未关联剧情点" : (arcTitles.get(id) ?? "剧情点");

  const cardsBefore = byId(base.plot.chapterCards);
  const rebound = new Set<string>();
  const warnings: string[] = [];
  const phrases: string[] = [];
  for (const { id, title, primaryArcId } of result.plot.chapterCards) {
    const before = cardsBefore.get(id);
    if (!before || before.primaryArcId === primaryArcId) continue;
    const [from, to] = [arcLabel(before.primaryArcId), arcLabel(primaryArcId)];
    rebound.add(id);
    warnings.push(`章卡“${title}”的主剧情点：${from} → ${to}。`);
    if (primaryArcId === null) phrases.push(`解除章卡「${title}」与剧情点「${from}」的关联`);
    else if (before.primaryArcId === null) phrases.push(`将章卡「${title}」关联到剧情点「${to}」`);
    else phrases.push(`将章卡「${title}」从「${from}」改绑到「${to}」`);
  }
  if (rebound.size === 0) return { warnings, affectedTargets: [] };

  const affectedTargets = reanchoredBeats(base, result, rebound);
  const count = affectedTargets.length;
  if (count > 0) {
    warnings.push(`${count} 个关联伏笔触点的剧情锚点会同步校正。`);
    phrases.push(`同步调整 ${count} 处伏笔关联`);
  }
  return { warnings, affectedTargets, summary: `${phrases.join("，")}。` };
}

function reanchoredBeats(
  base: LongWorkspaceIndex,
  result: LongWorkspaceIndex,
  chapterIds: ReadonlySet<string>,
): AffectedLongTarget[] {
  const beatsBefore = new Map(
    base.plot.foreshadowing.flatMap(({ beats }) => beats.map((beat) => [beat.id, beat])),
  );
  const chapterOf = beatChapters(result.plot);
  return result.plot.foreshadowing.flatMap(({ title, beats }) =>
    beats
      .filter((beat) => {
        const before = beatsBefore.get(beat.id);
        const chapterId = chapterOf(beat);
        return (
          before !== undefined &&
          chapterId !== null &&
          chapterIds.has(chapterId) &&
          (!sameAnchor(before.arcId, beat.arcId) || !sameAnchor(before.volumeId, beat.volumeId))
        );
      })
      .map(({ id }) => ({
        target: { workspaceType: "long", kind: "beat", id },
        title: `伏笔“${cutText(title, THREAD_TITLE_MAX_LENGTH)}”的触点`,
        effect: "update",
      })),
  );
}

/** An absent anchor equals a null one. */
function sameAnchor(a: string | null | undefined, b: string | null | undefined): boolean {
  return (a ?? null) === (b ?? null);
}
