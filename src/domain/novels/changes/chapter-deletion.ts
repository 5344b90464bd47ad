/*
 * Removes chapters from a novel's index and repairs what referred to them. removeLongChapters
 * collects the placements and beats of the chapters, has invalidateLongCommits cut the ledger
 * back, and then strips the chapters from the index. Its result still holds references to dropped
 * commits and removed placements, so tidyLongDeletedReferences has to run on that index
 * afterwards. The removed ids travel beside the index, because they can no longer be read from it.
 */
import { byId } from "@/domain/core/lists/by-id";
import {
  type LongForeshadowingBeat,
  longForeshadowingStatusWith,
} from "@/domain/novels/foreshadowing";
import { longLedgerCommitChapterIds } from "@/domain/novels/ledger/commits";
import {
  EMPTY_LONG_CONTINUITY_PROJECTION,
  type LongContinuityProjection,
} from "@/domain/novels/ledger/continuity";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongNarrativePlacement } from "@/domain/novels/plot";
import { withRecordedThrough } from "./chapter-order";
import { changeEach, keepOnly, numberWithin, sortAndNumber, withValues } from "./kept-parts";

/** What the ledger knew right after each of its commits. */
export type LongLedgerProjections = Pick<ReadonlyMap<string, LongContinuityProjection>, "get">;

export interface InvalidatedLongCommits {
  readonly index: LongWorkspaceIndex;
  /**
   * Holds the first commit touched and all that follow it, or the whole ledger when no projection
   * is left to go back to.
   */
  readonly commitIds: ReadonlySet<string>;
  /** Every chapter that one of these commits had recorded. */
  readonly chapterIds: ReadonlySet<string>;
}

export interface RemovedLongChapters {
  /**
   * Kept placements and beats in here may still name a dropped commit, until
   * tidyLongDeletedReferences has run.
   */
  readonly index: LongWorkspaceIndex;
  readonly placementIds: ReadonlySet<string>;
  /**
   * Covers beats that name a removed chapter themselves. A beat tied to it just by a placement is
   * kept and loses that placement in the tidying.
   */
  readonly beatIds: ReadonlySet<string>;
  readonly invalidated: Omit<InvalidatedLongCommits, "index">;
}

/** Removes chapters, with their placements and the commits that depend on them. */
export function removeLongChapters(
  index: LongWorkspaceIndex,
  chapterIds: ReadonlySet<string>,
  projections: LongLedgerProjections,
): RemovedLongChapters {
  // Reading the plot before the invalidation is fine, since that step changes the chapter entries
  // and the ledger but not the plot.
  const { narrativePlacements, foreshadowing } = index.plot;
  const placementIds = idsOf(
    narrativePlacements.filter(({ chapterCardId }) => chapterIds.has(chapterCardId)),
  );
  const beatIds = idsOf(
    foreshadowing.flatMap(({ beats }) =>
      beats.filter(({ chapterCardId }) => chapterCardId !== null && chapterIds.has(chapterCardId)),
    ),
  );

  // The beat ids must be known by now, because a commit can depend on a removed beat without
  // having recorded a removed chapter.
  const { index: invalid, ...invalidated } = invalidateLongCommits(
    index,
    chapterIds,
    beatIds,
    projections,
  );
  const chapterCards = keepOnly(invalid.plot.chapterCards, ({ id }) => !chapterIds.has(id));
  // Numbers run per volume: when the third of five chapters goes, the fourth and fifth become 3
  // and 4, while the next volume keeps its own 1 and 2.
  const plot = withValues(invalid.plot, {
    chapterCards: numberWithin(chapterCards, "narrativeOrder", ({ volumeId }) => volumeId),
    narrativePlacements: keepOnly(narrativePlacements, ({ id }) => !placementIds.has(id)),
    foreshadowing: changeEach(foreshadowing, (thread) =>
      withValues(thread, { beats: keepOnly(thread.beats, ({ id }) => !beatIds.has(id)) }),
    ),
  });
  const chapters = keepOnly(invalid.chapters, (entry) => !chapterIds.has(entry.chapterCardId));
  return { index: withValues(invalid, { plot, chapters }), placementIds, beatIds, invalidated };
}

/**
 * Drops the earliest commit that recorded one of these chapters or beats, and all later ones, since
 * each builds on those before it. Without the projection of the last remaining commit, the whole
 * ledger is dropped.
 */
export function invalidateLongCommits(
  index: LongWorkspaceIndex,
  chapterIds: ReadonlySet<string>,
  beatIds: ReadonlySet<string>,
  projections: LongLedgerProjections,
): InvalidatedLongCommits {
  const { commits } = index.ledger;
  // Finds the earliest match in ledger order. With commits for chapters [1], [2, 3, 4] and [6],
  // removing chapter 3 gives 1.
  const firstTouched = commits.findIndex(
    (commit) =>
      longLedgerCommitChapterIds(commit).some((id) => chapterIds.has(id)) ||
      commit.foreshadowingBeatIds.some((id) => beatIds.has(id)),
  );
  // Nothing recorded is affected, so the caller gets the very same index and no projection is
  // looked up.
  if (firstTouched < 0) return { index, commitIds: new Set(), chapterIds: new Set() };

  // When the first commit is touched this reads position -1, which is undefined, and the ledger
  // ends up empty.
  const lastKept = commits[firstTouched - 1];
  const projection = lastKept && projections.get(lastKept.id);
  // Commits stay only together with the projection that describes them. In the example above
  // commit 1 is kept if its projection is found, otherwise all three are dropped.
  const kept = projection ? commits.slice(0, firstTouched) : [];
  const dropped = commits.slice(kept.length);
  const commitIds = idsOf(dropped);
  // The recorded-through mark is worked out last, from the shortened commit list. Chapters of
  // dropped commits lose their commitId but stay in the index, so they count as unrecorded and may
  // be reordered again.
  return {
    index: withRecordedThrough({
      ...index,
      chapters: changeEach(index.chapters, (entry) =>
        entry.commitId !== null && commitIds.has(entry.commitId)
          ? { ...entry, commitId: null }
          : entry,
      ),
      ledger: {
        ...index.ledger,
        commits: kept,
        projection: projection ?? EMPTY_LONG_CONTINUITY_PROJECTION,
      },
    }),
    commitIds,
    chapterIds: new Set(dropped.flatMap(longLedgerCommitChapterIds)),
  };
}

/** Clears what still points to removed parts of the novel, and closes the gaps in every order. */
export function tidyLongDeletedReferences(index: LongWorkspaceIndex): LongWorkspaceIndex {
  // These lookups hold what still exists; an id without an entry is treated as removed.
  const { plot } = index;
  const arcIds = byId(plot.arcs);
  const characterIds = byId(index.characters);
  const commitIds = byId(index.ledger.commits);

  const storyEvents = changeEach(plot.storyEvents, (event) =>
    withValues(event, {
      arcIds: keepOnly(event.arcIds, (id) => arcIds.has(id)),
      characterIds: keepOnly(event.characterIds, (id) => characterIds.has(id)),
    }),
  );
  const narrativePlacements = changeEach(plot.narrativePlacements, (placement) =>
    withoutMissingCommit(placement, commitIds),
  );
  const foreshadowing = tidyForeshadowing({ ...plot, storyEvents }, commitIds);

  // The recorded-through mark depends on the order of the volumes, so it is computed on the
  // renumbered result. Chapter cards are not numbered here, as removeLongChapters does that
  // itself.
  return withRecordedThrough(
    withValues(index, {
      worldbuilding: sortAndNumber(
        changeEach(index.worldbuilding, (category) =>
          category.format === "list"
            ? withValues(category, { items: sortAndNumber(category.items, "order") })
            : category,
        ),
        "order",
      ),
      characters: numberWithin(index.characters, "order", ({ group }) => group),
      plot: withValues(plot, {
        volumes: sortAndNumber(plot.volumes, "order"),
        arcs: numberWithin(plot.arcs, "order", ({ volumeId }) => volumeId),
        storyPlots: numberWithin(plot.storyPlots, "order", ({ arcId }) => arcId),
        storyEvents: sortAndNumber(storyEvents, "storyOrder"),
        narrativePlacements: numberWithin(
          narrativePlacements,
          "orderInChapter",
          ({ chapterCardId }) => chapterCardId,
        ),
        foreshadowing,
      }),
    }),
  );
}

function tidyForeshadowing(plot: LongPlot, commitIds: ReadonlyMap<string, unknown>) {
  const volumeIds = idsOf(plot.volumes);
  // Serves twice: it gives the volume of an arc, and its keys tell which arcs are left.
  const volumeOfArc = new Map(plot.arcs.map(({ id, volumeId }) => [id, volumeId]));
  const events = byId(plot.storyEvents);
  const placementIds = byId(plot.narrativePlacements);

  const staysInVolume = ({ volumeId, eventId }: LongForeshadowingBeat) => {
    // A beat without an event has nothing that speaks against its volume, so then only the volume
    // itself has to exist.
    const event = eventId === null ? undefined : events.get(eventId);
    // An event can lose the very plot point that tied it to the volume.
    const told = !event || event.arcIds.some((arcId) => volumeOfArc.get(arcId) === volumeId);
    return told && volumeIds.has(volumeId ?? "");
  };
  // A condition that does not hold spreads to nothing, so just the anchors to be cleared are
  // passed on. The check for a remaining anchor has to come last, once the dead ones are null.
  const tidyBeat = (beat: LongForeshadowingBeat) =>
    withAnchor(
      withValues(withoutMissingCommit(beat, commitIds), {
        ...(beat.volumeId && !staysInVolume(beat) && { volumeId: null }),
        ...(beat.arcId && !volumeOfArc.has(beat.arcId) && { arcId: null }),
        ...(beat.placementId && !placementIds.has(beat.placementId) && { placementId: null }),
      }),
    );

  return changeEach(plot.foreshadowing, (thread) => {
    // Beats are tidied before the status is derived, since losing a commit can put a beat back to
    // "planned" and the thread's status must follow.
    const beats = sortAndNumber(changeEach(thread.beats, tidyBeat), "order");
    return withValues(thread, {
      ...(thread.truthEventId && !events.has(thread.truthEventId) && { truthEventId: null }),
      status: longForeshadowingStatusWith(thread, beats),
      beats,
    });
  });
}

/** A placement or beat whose commit was dropped goes back to "planned". */
function withoutMissingCommit<T extends LongForeshadowingBeat | LongNarrativePlacement>(
  record: T,
  commitIds: ReadonlyMap<string, unknown>,
): T {
  // A record without a commit, or with one that remains, comes back as the same object with its
  // status untouched.
  return record.commitId === null || commitIds.has(record.commitId)
    ? record
    : { ...record, commitId: null, status: "planned" };
}

/** A beat without any anchor is kept, for the author to place again. */
function withAnchor(beat: LongForeshadowingBeat): LongForeshadowingBeat {
  const { eventId, placementId, chapterCardId, volumeId, arcId, plannedScope } = beat;
  // Takes the first anchor that is not null. A planned scope with visible text also counts as a
  // place; one of mere spaces does not, and gets the placeholder for "to be decided".
  const anchored = eventId ?? placementId ?? chapterCardId ?? volumeId ?? arcId;
  return anchored || plannedScope.trim() !== "" ? beat : { ...beat, plannedScope: "待定" };
}

function idsOf(records: readonly { readonly id: string }[]): Set<string> {
  return new Set(records.map(({ id }) => id));
}
