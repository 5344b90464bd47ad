import { byId } from "@/domain/core/lists/by-id";
import type { LongPlot } from "./long-index";
import type { LongChapterCard } from "./plot";

/** The chapter cards as a reader meets them. One whose volume is missing comes last. */
export function orderedLongChapters({ plot }: { readonly plot: LongPlot }): LongChapterCard[] {
  const volumeOf = byId(plot.volumes);
  const orderOf = (card: LongChapterCard) => volumeOf.get(card.volumeId)?.order ?? Number.MAX_VALUE;
  return plot.chapterCards.toSorted(
    (a, b) =>
      (a.volumeId === b.volumeId ? 0 : orderOf(a) - orderOf(b)) ||
      a.narrativeOrder - b.narrativeOrder,
  );
}
