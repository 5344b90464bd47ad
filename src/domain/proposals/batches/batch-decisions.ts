import type { LongTouchpointDecision } from "@/domain/agent/tools/long-vocabulary";
import { once } from "@/domain/core/once";
import { beatChapters } from "@/domain/novels/beat-chapters";
import { changeEach } from "@/domain/novels/changes/kept-parts";
import {
  type LongForeshadowingBeat,
  longForeshadowingStatusWith,
} from "@/domain/novels/foreshadowing";
import type { LongLedgerCommitRecord } from "@/domain/novels/ledger/record";
import type { LongPlot } from "@/domain/novels/long-index";

export interface BatchDecisionRequest {
  readonly commitId: string;
  readonly commitMessage: string;
  readonly chapterCardIds: readonly string[];
  readonly verifiedForeshadowBeatIds: readonly string[];
  readonly foreshadowingDecisions?: readonly LongTouchpointDecision[];
}

export interface BatchDecisions
  extends Pick<
    LongLedgerCommitRecord,
    "placementChanges" | "foreshadowingBeatChanges" | "foreshadowingThreadChanges"
  > {
  readonly plot: LongPlot;
}

/** Settles which planned scenes and foreshadowing beats the chapters of a commit have told. */
export function applyBatchDecisions(plot: LongPlot, request: BatchDecisionRequest): BatchDecisions {
  const { commitId, commitMessage } = request;
  const chapterIds = new Set<string | null>(request.chapterCardIds);
  const committed = { status: "committed", commitId } as const;

  const placementChanges = plot.narrativePlacements
    .filter(({ chapterCardId }) => chapterIds.has(chapterCardId))
    .map(({ id }) => ({ placementId: id, after: committed, note: commitMessage }));
  const narrativePlacements = changeEach(plot.narrativePlacements, (placement) =>
    chapterIds.has(placement.chapterCardId) ? { ...placement, ...committed } : placement,
  );

  const chapterOf = beatChapters(plot);
  const decide = beatDecisions(request);
  const bindToEvent = placedEvents(plot);
  const foreshadowingBeatChanges: BatchDecisions["foreshadowingBeatChanges"][number][] = [];
  const foreshadowingThreadChanges: BatchDecisions["foreshadowingThreadChanges"][number][] = [];
  const foreshadowing = changeEach(plot.foreshadowing, (thread) => {
    const beats = changeEach(thread.beats, (beat) => {
      if (!chapterIds.has(chapterOf(beat))) return beat;
      const { status, note } = decide(beat.id);
      const after = { status, commitId };
      foreshadowingBeatChanges.push({ foreshadowingId: thread.id, beatId: beat.id, after, note });
      const decided = { ...beat, ...after };
      return status === "committed" ? bindToEvent(decided) : decided;
    });
    if (beats === thread.beats) return thread;
    const status = longForeshadowingStatusWith(thread, beats);
    foreshadowingThreadChanges.push({ foreshadowingId: thread.id, after: status });
    return { ...thread, status, beats };
  });

  return {
    plot: { ...plot, narrativePlacements, foreshadowing },
    placementChanges,
    foreshadowingBeatChanges,
    foreshadowingThreadChanges,
  };
}

/** The agent's decision on a beat, or else whether the commit has verified it. */
function beatDecisions(request: BatchDecisionRequest) {
  const verified = new Set(request.verifiedForeshadowBeatIds);
  const decisions = new Map(
    request.foreshadowingDecisions?.map((decision) => [decision.beat_id, decision]),
  );
  return (beatId: string) => {
    const decision = decisions.get(beatId);
    if (decision) return { status: decision.status, note: decision.evidence };
    const status = verified.has(beatId) ? ("committed" as const) : ("missed" as const);
    return { status, note: request.commitMessage };
  };
}

/**
 * A beat may have been planned for a placement alone. Once committed, it takes that placement's
 * event, and drops a planned volume or plot point that the event doesn't belong to.
 */
function placedEvents({ narrativePlacements, storyEvents, arcs }: LongPlot) {
  const eventOfPlacement = once(
    () => new Map(narrativePlacements.map(({ id, eventId }) => [id, eventId])),
  );
  const arcsOfEvent = once(() => new Map(storyEvents.map(({ id, arcIds }) => [id, arcIds])));
  const volumeOfArc = once(() => new Map(arcs.map(({ id, volumeId }) => [id, volumeId])));

  return (beat: LongForeshadowingBeat): LongForeshadowingBeat => {
    if (beat.eventId !== null || beat.placementId === null) return beat;
    const eventId = eventOfPlacement().get(beat.placementId);
    if (eventId === undefined) return beat;
    const arcIds = arcsOfEvent().get(eventId) ?? [];
    const inVolume = arcIds.some((id) => volumeOfArc().get(id) === beat.volumeId);
    return {
      ...beat,
      eventId,
      ...(beat.volumeId && !inVolume && { volumeId: null }),
      ...(beat.arcId && !arcIds.includes(beat.arcId) && { arcId: null }),
    };
  };
}
