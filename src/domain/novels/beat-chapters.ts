import { byId } from "@/domain/core/lists/by-id";
import type { LongForeshadowingBeat } from "./foreshadowing";
import type { LongPlot } from "./long-index";

/** Finds the chapter of a foreshadowing beat: its own, or else the one that its placement is in. */
export function beatChapters({ narrativePlacements }: Pick<LongPlot, "narrativePlacements">) {
  return ({ chapterCardId, placementId }: LongForeshadowingBeat): string | null =>
    chapterCardId ?? byId(narrativePlacements).get(placementId ?? "")?.chapterCardId ?? null;
}
