import { grouped } from "@/domain/core/lists/grouped";
import { textStart } from "@/domain/core/text/cut-text";
import { numberWithin, sortAndNumber } from "@/domain/novels/changes/kept-parts";
import {
  LONG_SHORT_TEXT_MAX_LENGTH,
  LONG_TEXT_MAX_LENGTH,
  longStoryPlotBodyFileId,
} from "@/domain/novels/files/long-files";
import { longBodyDirectory } from "@/domain/novels/files/long-layout";
import {
  deriveLongForeshadowingStatusFromCommittedBeats,
  type LongForeshadowing,
} from "@/domain/novels/foreshadowing";
import type { LongPlot } from "@/domain/novels/long-index";
import type {
  LongEventConnection,
  LongEventConnectionType,
  LongNarrativePlacement,
  LongStoryEvent,
} from "@/domain/novels/plot";
import { type LedgerDecisions, ledgerDecisions } from "./ledger-decisions";
import type { MovedFiles } from "./moved-files";
import type { OldConnection, SecondIndex } from "./version-2-records";

/**
 * Old orders had gaps, and chapters were counted through the whole book. What today's rules refuse is
 * cut or dropped, since one planning note must not cost the author the novel; the copy keeps it all.
 */
export function convertedPlot({ plot, ledger }: SecondIndex, files: MovedFiles): LongPlot {
  const decisions = ledgerDecisions(ledger.commits);
  return {
    volumes: sortAndNumber(plot.volumes, "order"),
    arcs: numberWithin(plot.arcs, "order", ({ volumeId }) => volumeId),
    chapterCards: numberWithin(plot.chapterCards, "narrativeOrder", ({ volumeId }) => volumeId),
    storyEvents: storyEvents(plot, files),
    storyPlots: numberWithin(plot.storyPlots, "order", ({ arcId }) => arcId).map((storyPlot) => ({
      ...storyPlot,
      file: files.move(storyPlot.file, {
        id: longStoryPlotBodyFileId(storyPlot.id),
        path: `${longBodyDirectory("story-plots", storyPlot.id)}/body.md`,
      }),
    })),
    eventConnections: soundConnections(plot.connections.map(eventConnection)),
    narrativePlacements: narrativePlacements(plot, decisions),
    foreshadowing: foreshadowing(plot, decisions, files),
  };
}

type OldPlot = SecondIndex["plot"];

/** An event's text had a file of its own. */
function storyEvents({ events, storyPlots }: OldPlot, files: MovedFiles): LongStoryEvent[] {
  const arcOfStoryPlot = new Map(storyPlots.map(({ id, arcId }) => [id, arcId]));
  return events.map(({ id, title, summary, file, storyPlotId }, i) => {
    const arcId = arcOfStoryPlot.get(storyPlotId);
    return {
      id,
      title,
      summary: textStart(
        [summary, files.textOf(file)].filter((text) => text !== "").join("\n\n"),
        LONG_TEXT_MAX_LENGTH,
      ),
      timeMode: "unknown",
      timeLabel: "",
      storyOrder: i + 1,
      location: "",
      arcIds: arcId === undefined ? [] : [arcId],
      characterIds: [],
    };
  });
}

const CONNECTION_TYPES: Readonly<Record<OldConnection["kind"], LongEventConnectionType>> = {
  causal: "causes",
  temporal: "before",
  reveal: "enables",
  parallel: "same_time",
  contrast: "overlaps",
};

function eventConnection(old: OldConnection): LongEventConnection {
  const note = old.kind === "contrast" ? `对照：${old.summary}` : old.summary;
  return {
    id: old.id,
    sourceEventId: old.fromEventId,
    targetEventId: old.toEventId,
    type: CONNECTION_TYPES[old.kind],
    note: textStart(note, LONG_SHORT_TEXT_MAX_LENGTH),
  };
}

/** Without those that repeat another, and without each "before" that closes a cycle. */
function soundConnections(
  connections: readonly LongEventConnection[],
): readonly LongEventConnection[] {
  const seen = new Set<string>();
  const followers = new Map<string, string[]>();
  return connections.filter(({ type, sourceEventId, targetEventId }) => {
    const key = [sourceEventId, targetEventId, type].join();
    if (seen.has(key)) return false;
    seen.add(key);
    if (type !== "before") return true;
    if (leadsTo(followers, targetEventId, sourceEventId)) return false;
    followers.set(sourceEventId, [...(followers.get(sourceEventId) ?? []), targetEventId]);
    return true;
  });
}

function leadsTo(
  followers: ReadonlyMap<string, readonly string[]>,
  from: string,
  to: string,
): boolean {
  const reached = new Set([from]);
  for (const event of reached) for (const next of followers.get(event) ?? []) reached.add(next);
  return reached.has(to);
}

function narrativePlacements(
  { placements }: OldPlot,
  decisions: LedgerDecisions,
): readonly LongNarrativePlacement[] {
  const converted = placements.map(
    (placement): LongNarrativePlacement => ({
      id: placement.id,
      eventId: placement.eventId,
      chapterCardId: placement.chapterCardId,
      orderInChapter: placement.order,
      mode: "scene",
      disclosure: "full",
      writingPrompt: textStart(placement.purpose, LONG_SHORT_TEXT_MAX_LENGTH),
      ...decisions.onPlacement(placement),
    }),
  );
  return numberWithin(converted, "orderInChapter", ({ chapterCardId }) => chapterCardId);
}

function foreshadowing(
  { foreshadows, foreshadowBeats }: OldPlot,
  decisions: LedgerDecisions,
  files: MovedFiles,
): LongForeshadowing[] {
  const beatsOf = grouped(foreshadowBeats, ({ foreshadowId }) => foreshadowId);
  return foreshadows.map(({ id, title, status, overview }) => {
    const beats = sortAndNumber(beatsOf.get(id) ?? [], "order").map((beat) => ({
      id: beat.id,
      type: beat.kind,
      order: beat.order,
      eventId: beat.eventId,
      placementId: null,
      plannedScope: "",
      note: textStart(beat.summary, LONG_SHORT_TEXT_MAX_LENGTH),
      ...decisions.onBeat(beat),
    }));
    return {
      id,
      title,
      coreQuestion: textStart(files.textOf(overview), LONG_TEXT_MAX_LENGTH),
      truthEventId: null,
      expectedReaderEffect: "",
      status:
        status === "abandoned" ? status : deriveLongForeshadowingStatusFromCommittedBeats(beats),
      beats,
    };
  });
}
