import { longObjects } from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { hasCharacterContinuity } from "./chapter-files";

/** The chapters and beats whose ledger commits rest on something. */
export interface LedgerDependents {
  readonly chapterIds: readonly string[];
  readonly beatIds: readonly string[];
}

/** What the ledger can no longer vouch for once this target has changed. */
export function ledgerDependentsOf(
  index: LongWorkspaceIndex,
  { kind, id }: LongTarget,
): LedgerDependents {
  const { plot } = index;
  const isTarget = (object: { readonly id: string }) => object.id === id;
  switch (kind) {
    case "chapter":
      return chapters([id]);
    case "beat":
      return beats([id]);
    case "foreshadow":
      return beats(idsOf(plot.foreshadowing.find(isTarget)?.beats ?? []));
    case "event":
      return eventDependents(index, new Set([id]));
    case "placement": {
      const placement = plot.narrativePlacements.find(isTarget);
      if (!placement) return chapters([]);
      const { beatIds } = eventDependents(index, new Set([placement.eventId]));
      return { chapterIds: [placement.chapterCardId], beatIds };
    }
    case "story_plot": {
      const arcId = plot.storyPlots.find(isTarget)?.arcId ?? "";
      const events = plot.storyEvents.filter(({ arcIds }) => arcIds.includes(arcId));
      return eventDependents(index, new Set(idsOf(events)));
    }
    case "arc":
      return chapters(idsOf(plot.chapterCards.filter(({ primaryArcId }) => primaryArcId === id)));
    case "volume":
      return chapters(idsOf(plot.chapterCards.filter(({ volumeId }) => volumeId === id)));
    case "connection": {
      const connection = plot.eventConnections.find(isTarget);
      if (!connection) return chapters([]);
      return eventDependents(index, new Set([connection.sourceEventId, connection.targetEventId]));
    }
    case "character": {
      const named = isNamed(index, id);
      return chapters(
        index.chapters
          .filter((chapter) => named || hasCharacterContinuity(chapter, id))
          .map(({ chapterCardId }) => chapterCardId),
      );
    }
    default:
      // A ledger that names an entry of the world refuses its deletion.
      return chapters([]);
  }
}

/** Whether the ledger knows something of this character. Only commits of an older form add to that. */
function isNamed({ ledger }: LongWorkspaceIndex, characterId: string): boolean {
  const { facts, knowledge, openLoops } = ledger.projection;
  return (
    [...facts, ...openLoops].some(({ subjectId }) => subjectId === characterId) ||
    knowledge.some(({ audienceId }) => audienceId === characterId)
  );
}

/** The chapters that tell these events, and the beats that are anchored to them. */
export function eventDependents(
  index: LongWorkspaceIndex,
  eventIds: ReadonlySet<string | null>,
): LedgerDependents {
  const isOfEvents = ({ eventId }: { readonly eventId: string | null }) => eventIds.has(eventId);
  return {
    chapterIds: index.plot.narrativePlacements
      .filter(isOfEvents)
      .map(({ chapterCardId }) => chapterCardId),
    beatIds: idsOf(longObjects(index, "beat").filter(isOfEvents)),
  };
}

export function idsOf(objects: readonly { readonly id: string }[]): string[] {
  return objects.map(({ id }) => id);
}

function chapters(chapterIds: readonly string[]): LedgerDependents {
  return { chapterIds, beatIds: [] };
}

function beats(beatIds: readonly string[]): LedgerDependents {
  return { chapterIds: [], beatIds };
}
