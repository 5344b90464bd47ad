import { byId } from "@/domain/core/lists/by-id";
import { seenBefore, validateUniqueValues } from "@/domain/core/lists/distinct";
import type { ReportIssue } from "@/domain/core/schema";
import {
  deriveLongForeshadowingStatusFromCommittedBeats,
  type LongForeshadowing,
  type LongForeshadowingBeat,
} from "@/domain/novels/foreshadowing";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import type {
  LongArc,
  LongChapterCard,
  LongNarrativePlacement,
  LongStoryEvent,
  LongVolume,
} from "@/domain/novels/plot";
import { hasBeforeCycle } from "./event-cycles";
import { validateIds, validateOrder, validateOrderWithin } from "./list-rules";
import { memoizedRule } from "./memoized-rule";

/** The records of a plot by their ids. */
interface PlotTables {
  readonly volumes: ReadonlyMap<string, LongVolume>;
  readonly arcs: ReadonlyMap<string, LongArc>;
  readonly chapterCards: ReadonlyMap<string, LongChapterCard>;
  readonly events: ReadonlyMap<string, LongStoryEvent>;
  readonly placements: ReadonlyMap<string, LongNarrativePlacement>;
}

function plotTables(plot: LongPlot): PlotTables {
  return {
    volumes: byId(plot.volumes),
    arcs: byId(plot.arcs),
    chapterCards: byId(plot.chapterCards),
    events: byId(plot.storyEvents),
    placements: byId(plot.narrativePlacements),
  };
}

/** The rules that tie the records of a plot to each other and to the characters. */
export function validatePlot(
  { plot, characters }: LongWorkspaceIndex,
  addIssue: ReportIssue,
): void {
  const { storyEvents, eventConnections, arcs, narrativePlacements, chapterCards } = plot;
  const tables = plotTables(plot);
  validateOutline(plot, tables, addIssue);
  validateStory({ storyEvents, eventConnections, arcs, characters }, addIssue);
  validatePlacements({ narrativePlacements, storyEvents, chapterCards }, addIssue);

  validateIds(plot.foreshadowing, ["plot", "foreshadowing"], "foreshadowing id", addIssue);
  const beatIds = new Set<string>();
  plot.foreshadowing.forEach((thread, t) => {
    validateThread(thread, t, tables, addIssue);
    thread.beats.forEach((beat, b) => {
      if (seenBefore(beatIds, beat.id)) {
        addIssue(
          ["plot", "foreshadowing", t, "beats", b, "id"],
          `Duplicate foreshadowing-beat id: ${beat.id}`,
        );
      }
      validateBeat(beat, tables, (field, message) => {
        addIssue(["plot", "foreshadowing", t, "beats", b, field], message);
      });
    });
  });
}

/** Volumes, their arcs and chapter cards, and the story plots of the arcs. */
function validateOutline(plot: LongPlot, tables: PlotTables, addIssue: ReportIssue): void {
  const { volumes, arcs } = tables;
  validateIds(plot.volumes, ["plot", "volumes"], "volume id", addIssue);
  validateOrder(plot.volumes, "order", ["plot", "volumes"], "Volume", addIssue);

  validateIds(plot.arcs, ["plot", "arcs"], "arc id", addIssue);
  plot.arcs.forEach(({ volumeId }, i) => {
    if (!volumes.has(volumeId)) {
      addIssue(["plot", "arcs", i, "volumeId"], "Arc must reference an existing volume.");
    }
  });
  validateOrderWithin(plot.arcs, "volumeId", "order", ["plot", "arcs"], "Arc group", addIssue);

  validateIds(plot.chapterCards, ["plot", "chapterCards"], "chapter-card id", addIssue);
  plot.chapterCards.forEach(({ volumeId, primaryArcId }, i) => {
    if (!volumes.has(volumeId)) {
      addIssue(
        ["plot", "chapterCards", i, "volumeId"],
        "Chapter card must reference an existing volume.",
      );
    }
    if (primaryArcId === null) return;
    const arc = arcs.get(primaryArcId);
    if (arc?.volumeId !== volumeId) {
      addIssue(
        ["plot", "chapterCards", i, "primaryArcId"],
        arc
          ? "Chapter card and primary arc must belong to the same volume."
          : "Chapter card must reference an existing primary arc.",
      );
    }
  });
  validateOrderWithin(
    plot.chapterCards,
    "volumeId",
    "narrativeOrder",
    ["plot", "chapterCards"],
    "Chapter narrative order in",
    addIssue,
  );

  validateIds(plot.storyPlots, ["plot", "storyPlots"], "story-plot id", addIssue);
  plot.storyPlots.forEach(({ arcId }, i) => {
    if (!arcs.has(arcId)) {
      addIssue(["plot", "storyPlots", i, "arcId"], "Story plot must reference an existing arc.");
    }
  });
  validateOrderWithin(
    plot.storyPlots,
    "arcId",
    "order",
    ["plot", "storyPlots"],
    "Story-plot group",
    addIssue,
  );
}

type Story = Pick<LongPlot, "storyEvents" | "eventConnections" | "arcs"> &
  Pick<LongWorkspaceIndex, "characters">;

/** What really happens, and in which sequence. */
const validateStory = memoizedRule((story: Story, addIssue) => {
  const { storyEvents, eventConnections } = story;
  const [arcs, characters] = [byId(story.arcs), byId(story.characters)];
  const events = byId(storyEvents);
  validateIds(storyEvents, ["plot", "storyEvents"], "story-event id", addIssue);
  validateOrder(storyEvents, "storyOrder", ["plot", "storyEvents"], "Story event", addIssue);
  storyEvents.forEach((event, i) => {
    event.arcIds.forEach((id, j) => {
      if (!arcs.has(id)) {
        addIssue(
          ["plot", "storyEvents", i, "arcIds", j],
          "Story event must reference an existing arc.",
        );
      }
    });
    event.characterIds.forEach((id, j) => {
      if (!characters.has(id)) {
        addIssue(
          ["plot", "storyEvents", i, "characterIds", j],
          "Story event must reference an existing character.",
        );
      }
    });
  });

  const place = ["plot", "eventConnections"];
  validateIds(eventConnections, place, "event-connection id", addIssue);
  validateUniqueValues(
    eventConnections.map((c) => [c.sourceEventId, c.targetEventId, c.type].join("\0")),
    (i) => [...place, i],
    "event connection",
    addIssue,
  );
  eventConnections.forEach(({ sourceEventId, targetEventId }, i) => {
    if (!events.has(sourceEventId)) {
      addIssue(
        [...place, i, "sourceEventId"],
        "Event connection source must reference an existing event.",
      );
    }
    if (!events.has(targetEventId)) {
      addIssue(
        [...place, i, "targetEventId"],
        "Event connection target must reference an existing event.",
      );
    }
  });
  const eventIds = storyEvents.map(({ id }) => id);
  if (hasBeforeCycle(eventIds, eventConnections)) {
    addIssue(place, "Before-event connections cannot form a cycle.");
  }
});

type PlacementRuleInput = Pick<LongPlot, "narrativePlacements" | "storyEvents" | "chapterCards">;

const validatePlacements = memoizedRule((plot: PlacementRuleInput, addIssue) => {
  const { narrativePlacements } = plot;
  const [events, chapterCards] = [byId(plot.storyEvents), byId(plot.chapterCards)];
  const place = ["plot", "narrativePlacements"];
  validateIds(narrativePlacements, place, "narrative-placement id", addIssue);
  narrativePlacements.forEach(({ eventId, chapterCardId }, i) => {
    if (!events.has(eventId)) {
      addIssue([...place, i, "eventId"], "Narrative placement must reference an existing event.");
    }
    if (!chapterCards.has(chapterCardId)) {
      addIssue(
        [...place, i, "chapterCardId"],
        "Narrative placement must reference an existing chapter card.",
      );
    }
  });
  validateOrderWithin(
    narrativePlacements,
    "chapterCardId",
    "orderInChapter",
    place,
    "Narrative placement order in",
    addIssue,
  );
});

function validateThread(
  { id, status, truthEventId, beats }: LongForeshadowing,
  t: number,
  { events }: PlotTables,
  addIssue: ReportIssue,
): void {
  const place = ["plot", "foreshadowing", t];
  const derived = deriveLongForeshadowingStatusFromCommittedBeats(beats);
  if (status !== "abandoned" && status !== derived) {
    addIssue(
      [...place, "status"],
      `Foreshadowing status must be ${derived}, derived from its committed beats, unless it is explicitly abandoned.`,
    );
  }
  if (truthEventId !== null && !events.has(truthEventId)) {
    addIssue([...place, "truthEventId"], "Foreshadowing truth must reference an existing event.");
  }
  validateOrder(beats, "order", [...place, "beats"], `Foreshadowing beats in ${id}`, addIssue);
}

/** What a beat is planned for and what it is bound to must exist and agree. */
function validateBeat(
  beat: LongForeshadowingBeat,
  tables: PlotTables,
  addIssue: (field: keyof LongForeshadowingBeat, message: string) => void,
): void {
  const volume = named(tables.volumes, beat.volumeId);
  const arc = named(tables.arcs, beat.arcId);
  const event = named(tables.events, beat.eventId);
  const placement = named(tables.placements, beat.placementId);
  const chapter = named(tables.chapterCards, beat.chapterCardId ?? placement?.chapterCardId);

  if (beat.volumeId && !volume) {
    addIssue("volumeId", "Foreshadowing beat must reference an existing planning volume.");
  }
  if (beat.arcId && !arc) {
    addIssue("arcId", "Foreshadowing beat must reference an existing planning arc.");
  }
  if (volume && arc && arc.volumeId !== volume.id) {
    addIssue("arcId", "Foreshadowing beat planning arc must belong to its planning volume.");
  }
  if (beat.eventId && !event) {
    addIssue("eventId", "Foreshadowing beat must reference an existing event.");
  }
  if (beat.placementId && !placement) {
    addIssue("placementId", "Foreshadowing beat must reference an existing placement.");
  }
  if (beat.chapterCardId && !chapter) {
    addIssue("chapterCardId", "Foreshadowing beat must reference an existing chapter card.");
  }

  if (volume && chapter && chapter.volumeId !== volume.id) {
    addIssue("volumeId", "Foreshadowing beat planning volume must match its concrete chapter.");
  }
  if (arc && chapter?.primaryArcId && chapter.primaryArcId !== arc.id) {
    addIssue("arcId", "Foreshadowing beat planning arc must match its concrete chapter.");
  }
  if (volume && event?.arcIds.every((id) => tables.arcs.get(id)?.volumeId !== volume.id)) {
    addIssue("volumeId", "Foreshadowing beat planning volume must match its concrete event.");
  }
  if (arc && event && !event.arcIds.includes(arc.id)) {
    addIssue("arcId", "Foreshadowing beat planning arc must match its concrete event.");
  }

  if (!placement) return;
  if (beat.eventId && beat.eventId !== placement.eventId) {
    addIssue("eventId", "Foreshadowing beat event must match its placement event.");
  }
  if (beat.status === "committed") {
    if (placement.status !== "committed") {
      addIssue(
        "placementId",
        "A committed foreshadowing beat requires its bound placement to be committed.",
      );
    }
    if (beat.eventId !== placement.eventId) {
      addIssue(
        "eventId",
        "A committed foreshadowing beat must carry the same event as its bound placement.",
      );
    }
    if (beat.commitId !== placement.commitId) {
      addIssue(
        "commitId",
        "A committed foreshadowing beat and its bound placement must share one ledger commit.",
      );
    }
  }
  if (beat.chapterCardId && beat.chapterCardId !== placement.chapterCardId) {
    addIssue("chapterCardId", "Foreshadowing beat chapter must match its placement chapter.");
  }
}

function named<T>(table: ReadonlyMap<string, T>, id: string | null | undefined): T | undefined {
  return id ? table.get(id) : undefined;
}
