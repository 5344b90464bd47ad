/*
 * Checks that the records of a version 2 index fit together once their shape is known. One entry
 * function runs the groups of rules in turn: references first, then bundles, story, commits and
 * recorded chapters, and at the end distinct ids and sibling orders. The groups share only the
 * index, which they read without changing it, and the addIssue callback, so no group depends on
 * the result of an earlier one. Lookups are therefore written to cope with unknown ids, which may
 * already have been reported elsewhere.
 */
import { areDistinct } from "@/domain/core/lists/distinct";
import { grouped } from "@/domain/core/lists/grouped";
import type { ReportIssue } from "@/domain/core/schema";
import {
  hasSoundHandoff,
  idsOf,
  nameEachOnce,
  validateDistinctIds,
  validateOutline,
} from "./shared-rules";
import type { OldCommit, OldPlacement, SecondIndex } from "./version-2-records";

/** The cross-reference rules of a version 2 index. */
export function validateSecondIndex(index: SecondIndex, addIssue: ReportIssue): void {
  const { characterTypes, characters, plot, ledger } = index;
  const typeIds = idsOf(characterTypes);
  characters.forEach(({ group }, i) => {
    if (!typeIds.has(group)) addIssue(["characters", i, "group"], "Unknown character type.");
  });
  validateOutline(plot, addIssue);
  validateFileBundles(index, addIssue);
  validateStory(plot, addIssue);
  validateCommits(index, addIssue);
  validateRecordedChapters(index, addIssue);

  const story = [plot.events, plot.connections, plot.placements].flat();
  const foreshadowing = [plot.foreshadows, plot.foreshadowBeats].flat();
  const storyIds = [...story, ...foreshadowing].map(({ id }) => id);
  // A commit carries two ids, its own and its batch's, and both join the story records' ids in the
  // check for duplicates.
  const commitIds = ledger.commits.flatMap(({ id, batchId }) => [id, batchId]);
  validateDistinctIds(index, [...storyIds, ...commitIds], addIssue);
  validateOrders(plot, addIssue);
}

/** Every character and every chapter has its files, once. */
function validateFileBundles(
  { characters, characterFiles, plot, chapters }: SecondIndex,
  addIssue: ReportIssue,
): void {
  const charactersWithFiles = characterFiles.map(({ characterId }) => characterId);
  if (!nameEachOnce(charactersWithFiles, characters)) {
    addIssue(["characterFiles"], "Each character needs exactly one file bundle.");
  }
  const chaptersWithFiles = chapters.map(({ chapterCardId }) => chapterCardId);
  if (!nameEachOnce(chaptersWithFiles, plot.chapterCards)) {
    addIssue(["chapters"], "Each chapter card needs exactly one file bundle.");
  }
  const characterIds = idsOf(characters);
  chapters.forEach(({ characterContinuity }, i) => {
    characterContinuity.forEach(({ characterId }, j) => {
      if (characterIds.has(characterId)) return;
      addIssue(["chapters", i, "characterContinuity", j], "Unknown character.");
    });
  });
}

function validateStory(plot: SecondIndex["plot"], addIssue: ReportIssue): void {
  const storyPlotIds = idsOf(plot.storyPlots);
  const eventIds = idsOf(plot.events);
  const cardIds = idsOf(plot.chapterCards);
  const foreshadowIds = idsOf(plot.foreshadows);
  plot.events.forEach(({ storyPlotId }, i) => {
    if (!storyPlotIds.has(storyPlotId)) {
      addIssue(["plot", "events", i, "storyPlotId"], "Unknown story plot.");
    }
  });
  plot.connections.forEach(({ fromEventId, toEventId }, i) => {
    // One issue covers both endpoints, so its path stops at the connection and doesn't say which
    // end is unknown.
    if (!eventIds.has(fromEventId) || !eventIds.has(toEventId)) {
      addIssue(["plot", "connections", i], "Unknown event endpoint.");
    }
  });
  plot.placements.forEach(({ eventId, chapterCardId }, i) => {
    if (!eventIds.has(eventId) || !cardIds.has(chapterCardId)) {
      addIssue(["plot", "placements", i], "Unknown placement reference.");
    }
  });
  plot.foreshadowBeats.forEach(({ foreshadowId, eventId, chapterCardId }, i) => {
    // Null counts as sound here because the record schema already refuses a beat in which both
    // references are null. A beat with event_1 and no chapter passes if its foreshadow and event_1
    // exist.
    const isSound =
      foreshadowIds.has(foreshadowId) &&
      (eventId === null || eventIds.has(eventId)) &&
      (chapterCardId === null || cardIds.has(chapterCardId));
    if (!isSound) addIssue(["plot", "foreshadowBeats", i], "Unknown foreshadow beat reference.");
  });
}

function validateCommits({ plot, ledger }: SecondIndex, addIssue: ReportIssue): void {
  const { commits } = ledger;
  // Flattening the chapter lists compares them across commits as well as within one, so a chapter
  // can belong to one commit at most. The four lists share a single issue.
  const valuesThatDiffer = [
    commits.map(({ id }) => id),
    commits.map(({ batchId }) => batchId),
    commits.map(({ sequence }) => sequence),
    commits.flatMap(({ chapterCardIds }) => chapterCardIds),
  ];
  if (!valuesThatDiffer.every(areDistinct)) {
    const message = "Ledger ids, batches, chapters and sequence must be unique and ordered.";
    addIssue(["ledger", "commits"], message);
  }

  // The order values may have gaps, so places are compared instead: orders 10, 20 and 30 become
  // places 0, 1 and 2. toSorted makes a copy and leaves the cards in their stored order.
  const inBookOrder = plot.chapterCards.toSorted((a, b) => a.narrativeOrder - b.narrativeOrder);
  const placeInBook = new Map(inBookOrder.map(({ id }, place) => [id, place]));
  const touches = beatsTouching(plot);
  commits.forEach((commit, j) => {
    const places = commit.chapterCardIds.map((id) => placeInBook.get(id));
    const first = places[0];
    // Chapters must follow one another in the order listed: places 1, 2, 3 pass, while 1, 3 and 2,
    // 1 fail. An unknown card has no place, and undefined never equals a number, so it is refused
    // here too.
    if (first === undefined || places.some((place, i) => place !== first + i)) {
      const path = ["ledger", "commits", j, "chapterCardIds"];
      addIssue(path, "Commit chapters must be contiguous.");
    }
    if (!commit.verifiedForeshadowBeatIds.every(touches(commit))) {
      const path = ["ledger", "commits", j, "verifiedForeshadowBeatIds"];
      addIssue(path, "Verified beat must already touch the batch.");
    }
  });
}

/** A beat touches a commit by its own chapter, or by a chapter in which its event is placed. */
function beatsTouching({ placements, foreshadowBeats }: SecondIndex["plot"]) {
  // The two lookups are built once per plot, the set of chapters once per commit, and only the
  // innermost function runs for each beat id.
  const beats = new Map(foreshadowBeats.map((beat) => [beat.id, beat]));
  const placementsOfEvent = grouped<string | null, OldPlacement>(
    placements,
    ({ eventId }) => eventId,
  );
  return ({ chapterCardIds }: OldCommit) => {
    const batch = new Set<string | null>(chapterCardIds);
    return (beatId: string): boolean => {
      const beat = beats.get(beatId);
      if (!beat) return false;
      // A beat without an event looks up null and finds nothing, since each placement has an event
      // id.
      const told = placementsOfEvent.get(beat.eventId) ?? [];
      // A null chapter never matches, because the set holds card ids only. A beat with event_4 and
      // no chapter touches a commit of chapter_1 and chapter_2 if event_4 is placed in chapter_2.
      return [beat, ...told].some(({ chapterCardId }) => batch.has(chapterCardId));
    };
  };
}

/** The chapters' commit ids and the ledger's last chapter must agree with the commits. */
function validateRecordedChapters(index: SecondIndex, addIssue: ReportIssue): void {
  const { commits, committedThroughChapterId } = index.ledger;
  const chaptersOfCommit = new Map(
    commits.map(({ id, chapterCardIds }) => [id, new Set(chapterCardIds)]),
  );
  const recorded = new Set(commits.flatMap(({ chapterCardIds }) => chapterCardIds));
  index.chapters.forEach(({ chapterCardId, commitId, bodyStatus }, i) => {
    // Without a commit id a chapter may have any body status, but no commit may list it. The
    // return keeps the checks below for chapters that name a commit.
    if (commitId === null) {
      if (!recorded.has(chapterCardId)) return;
      addIssue(["chapters", i, "commitId"], "Committed chapter is missing its commit id.");
      return;
    }
    // An unknown commit id gives undefined, which is refused in the same way as a commit that
    // leaves this chapter out.
    if (!chaptersOfCommit.get(commitId)?.has(chapterCardId)) {
      addIssue(["chapters", i, "commitId"], "Chapter commit does not include this chapter.");
    }
    if (bodyStatus !== "written") {
      addIssue(["chapters", i, "bodyStatus"], "Committed chapter body must be written.");
    }
  });

  // The latest commit is the one with the highest sequence, wherever it stands in the list. With
  // no commits, the committed-through chapter has to be null.
  const latest = commits.toSorted((a, b) => b.sequence - a.sequence)[0];
  if (committedThroughChapterId !== (latest?.checkpointChapterId ?? null)) {
    const message = "Committed-through chapter must be the latest checkpoint.";
    addIssue(["ledger", "committedThroughChapterId"], message);
  }
  if (!hasSoundHandoff(index)) {
    const message = "Latest handoff must be a chapter handoff file.";
    addIssue(["ledger", "projection", "latestHandoff"], message);
  }
}

function validateOrders(plot: SecondIndex["plot"], addIssue: ReportIssue): void {
  if (!areDistinct(plot.chapterCards.map(({ narrativeOrder }) => narrativeOrder))) {
    addIssue(["plot", "chapterCards"], "Chapter narrative order must be unique.");
  }
  // Where order counts within a parent, the parent's id is part of the key: "arc_1 2" and "arc_2
  // 2" don't clash. Volumes, connections and foreshadows are compared by order alone, across the
  // whole plot.
  const placesAmongSiblings = [
    plot.volumes.map(({ order }) => order),
    plot.arcs.map(({ volumeId, order }) => `${volumeId} ${order}`),
    plot.storyPlots.map(({ arcId, order }) => `${arcId} ${order}`),
    plot.events.map(({ storyPlotId, order }) => `${storyPlotId} ${order}`),
    plot.connections.map(({ order }) => order),
    plot.placements.map(({ eventId, order }) => `${eventId} ${order}`),
    plot.foreshadows.map(({ order }) => order),
    plot.foreshadowBeats.map(({ foreshadowId, order }) => `${foreshadowId} ${order}`),
  ];
  if (!placesAmongSiblings.every(areDistinct)) {
    addIssue(["plot"], "Sibling order values must be unique.");
  }
}
