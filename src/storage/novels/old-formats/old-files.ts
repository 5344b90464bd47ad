/*
 * Lists the files that an old index refers to, in one flat array. The references are the index's
 * own objects, not copies, and repeated ones are kept, so callers can compare by identity and look
 * for duplicates. The uniqueness rules and the append recovery both rely on this list: a file left
 * out would escape the first and be refused by the second.
 */
import type { WorkspaceFileReference } from "@/domain/core/workspace-records";
import type { FirstIndex } from "./version-1-records";
import type { SecondIndex } from "./version-2-records";

/** Every file that an old index of either version names. */
export function collectLongWorkspaceV2FileReferences(
  index: FirstIndex | SecondIndex,
): WorkspaceFileReference[] {
  // Version 1 plots are strict objects without `events` or `foreshadows`, so the `in` tests below
  // add nothing for them.
  const { plot } = index;
  return [
    index.bookLine,
    ...index.worldbuilding.flatMap((category) =>
      category.format === "text"
        ? [category.file]
        : [category.overview, ...category.items.map(({ file }) => file)],
    ),
    index.characterOverview,
    ...index.characterFiles.flatMap((files) => [files.coreProfile, files.relationships]),
    ...plot.storyPlots.map(({ file }) => file),
    ...("events" in plot ? plot.events.map(({ file }) => file) : []),
    ...("foreshadows" in plot ? plot.foreshadows.map(({ overview }) => overview) : []),
    ...index.chapters.flatMap((files) => [files.body, files.card, ...continuityFiles(files)]),
    ...index.ledger.commits.map(({ recordFile }) => recordFile),
  ];
}

/** A chapter's continuity files: all but its body and its card. */
export function continuityFiles(files: FirstIndex["chapters"][number]): WorkspaceFileReference[] {
  // Four files per chapter and two more per character: a chapter that follows two characters has
  // eight.
  return [
    files.characterState,
    files.handoff,
    files.foreshadowingChanges,
    files.worldReveals,
    ...files.characterContinuity.flatMap(({ currentState, history }) => [currentState, history]),
  ];
}
