import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { IssuePath } from "@/domain/core/schema";
import type { LongForeshadowing, LongForeshadowingBeat } from "@/domain/novels/foreshadowing";

interface PlacedBeat {
  readonly beat: LongForeshadowingBeat;
  /** Where it stands in the index. */
  readonly place: IssuePath;
}

/** The beats of all threads by id; the first one if two share an id. */
export const beatsById = memoizeWeakly(
  (threads: readonly LongForeshadowing[]): ReadonlyMap<string, PlacedBeat> => {
    const beats = new Map<string, PlacedBeat>();
    threads.forEach((thread, t) => {
      thread.beats.forEach((beat, b) => {
        const place = ["plot", "foreshadowing", t, "beats", b];
        if (!beats.has(beat.id)) beats.set(beat.id, { beat, place });
      });
    });
    return beats;
  },
);
