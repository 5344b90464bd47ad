/*
 * Selects foreshadowing beats and turns them into list lines. A beat is paired with its thread,
 * because its line takes the id from the beat and the title from the thread. chapterBeatLines
 * finds the beats of one chapter; beatVolumeIds tells which volumes a beat reaches.
 */
import { byId } from "@/domain/core/lists/by-id";
import { beatChapters } from "@/domain/novels/beat-chapters";
import {
  LONG_FORESHADOWING_BEAT_TYPE_LABELS,
  type LongForeshadowing,
  type LongForeshadowingBeat,
} from "@/domain/novels/foreshadowing";
import type { LongPlot } from "@/domain/novels/long-index";
import { LONG_EXECUTION_STATUS_LABELS } from "@/domain/novels/plot";
import { groupLines, itemText } from "./lines";

export interface ThreadBeat {
  readonly thread: LongForeshadowing;
  readonly beat: LongForeshadowingBeat;
}

export function beatsWhere(
  plot: LongPlot,
  isWanted: (beat: LongForeshadowingBeat) => boolean,
): readonly ThreadBeat[] {
  // Beats keep the order of the threads and, within a thread, their stored order; nothing is
  // sorted here.
  return plot.foreshadowing.flatMap((thread) =>
    thread.beats.filter(isWanted).map((beat) => ({ thread, beat })),
  );
}

export function beatText({ thread, beat }: ThreadBeat, ...moreFacts: readonly string[]): string {
  return itemText({ id: beat.id, title: thread.title }, [
    `伏笔线：${thread.id}`,
    LONG_FORESHADOWING_BEAT_TYPE_LABELS[beat.type],
    ...moreFacts,
  ]);
}

export function chapterBeatLines(
  plot: LongPlot,
  chapterId: string,
  unit: string,
): readonly string[] {
  const chapterOf = beatChapters(plot);
  const beats = beatsWhere(plot, (beat) => chapterOf(beat) === chapterId);
  return groupLines(unit, beats, (found) =>
    beatText(found, LONG_EXECUTION_STATUS_LABELS[found.beat.status]),
  );
}

/** The volumes that a beat touches through any of its anchors. */
export function beatVolumeIds(plot: LongPlot, beat: LongForeshadowingBeat): readonly string[] {
  const eventArcIds = byId(plot.storyEvents).get(beat.eventId ?? "")?.arcIds ?? [];
  // An unset or unknown anchor gives undefined, which the filter drops. Two anchors in one volume
  // give its id twice, so test for membership and don't count.
  return [
    beat.volumeId,
    ...[beat.arcId ?? "", ...eventArcIds].map((id) => byId(plot.arcs).get(id)?.volumeId),
    byId(plot.chapterCards).get(beatChapters(plot)(beat) ?? "")?.volumeId,
  ].filter((id) => typeof id === "string");
}
