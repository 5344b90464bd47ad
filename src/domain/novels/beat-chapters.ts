import type { LongForeshadowingBeat } from "./foreshadowing";
import type { LongPlot } from "./long-index";

/** Finds the chapter of a foreshadowing beat: its own, or else the one that its placement is in. */
export function beatChapters({ narrativePlacements }: Pick<LongPlot, "narrativePlacements">) {
  const chapterOfPlacement = new Map(
    narrativePlacements.map(({ id, chapterCardId }) => [id, chapterCardId]),
  );
  return ({ chapterCardId, placementId }: LongForeshadowingBeat): string | null =>
    chapterCardId ?? (placementId === null ? null : (chapterOfPlacement.get(placementId) ?? null));
}
