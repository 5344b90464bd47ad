import { grouped } from "@/domain/core/lists/grouped";
import { numberWithin, sortAndNumber } from "@/domain/novels/changes/kept-parts";
import { longStoryPlotBodyFileId } from "@/domain/novels/files/long-files";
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

/** Old orders had gaps, and chapters were counted through the whole book. */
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
    eventConnections: plot.connections.map(eventConnection),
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
      summary: [summary, files.textOf(file)].filter((text) => text !== "").join("\n\n"),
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
  return {
    id: old.id,
    sourceEventId: old.fromEventId,
    targetEventId: old.toEventId,
    type: CONNECTION_TYPES[old.kind],
    note: old.kind === "contrast" ? `对照：${old.summary}` : old.summary,
  };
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
      writingPrompt: placement.purpose,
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
      note: beat.summary,
      ...decisions.onBeat(beat),
    }));
    return {
      id,
      title,
      coreQuestion: files.textOf(overview),
      truthEventId: null,
      expectedReaderEffect: "",
      status:
        status === "abandoned" ? status : deriveLongForeshadowingStatusFromCommittedBeats(beats),
      beats,
    };
  });
}
