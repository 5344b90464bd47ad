/*
 * Brings a directory snapshot up to date with a run's live lists: the live lists decide which
 * entries exist, in what sequence and under which titles, while the snapshot supplies the other
 * fields of the ids it knows.
 */
import type { BookToolEntry, BookToolState } from "@/agent/writing/tools/book/state";
import type {
  BookDirectorySnapshot,
  DirectorySnapshotEntry,
} from "@/domain/agent/directory-snapshot";

/** The directory from the run's start, with what the run has created, renamed and deleted since. */
export function liveBookDirectory(
  directory: BookDirectorySnapshot,
  live: Pick<BookToolState, "characters" | "plotStages" | "draftSections">,
): BookDirectorySnapshot {
  // If the run has deleted the active section, the lookup fails and the id becomes null instead of
  // naming a missing entry.
  const active = live.draftSections.find(({ id }) => id === directory.activeDraftSectionId);
  return {
    ...directory,
    characters: liveEntries(directory.characters, live.characters, "available"),
    plotStages: liveEntries(directory.plotStages, live.plotStages, "enabled"),
    draftSections: liveEntries(directory.draftSections, live.draftSections, "editable"),
    activeDraftSectionId: active?.id ?? null,
  };
}

function liveEntries(
  known: readonly DirectorySnapshotEntry[],
  live: readonly BookToolEntry[],
  statusOfNew: string,
): readonly DirectorySnapshotEntry[] {
  const knownById = new Map(known.map((entry) => [entry.id, entry]));
  // With a and b known and a, b, c live, a and b keep their recorded fields under their live
  // titles, and c gets order 3, an empty description and the given status.
  return live.map(({ id, title }, place) => ({
    ...(knownById.get(id) ?? { id, order: place + 1, description: "", status: statusOfNew }),
    title,
  }));
}
