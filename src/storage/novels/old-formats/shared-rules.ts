/*
 * Checks what a schema for single records can't see: whether ids point to existing records,
 * whether they are unique and whether lists match. The `validate` functions report each problem
 * through `addIssue` and go on, so one pass can find several. The other helpers only answer a
 * question and leave the reporting to their caller.
 */
import { areDistinct } from "@/domain/core/lists/distinct";
import type { ReportIssue } from "@/domain/core/schema";
import { collectLongWorkspaceV2FileReferences } from "./old-files";
import type { FirstIndex } from "./version-1-records";
import type { SecondIndex } from "./version-2-records";

/** The rules that both versions of the old index have in the same words. */
export function validateOutline(
  { volumes, arcs, storyPlots, chapterCards }: FirstIndex["plot"],
  addIssue: ReportIssue,
): void {
  const volumeIds = idsOf(volumes);
  // Serves two purposes: its keys are the known arcs, and its values tell which volume a card's
  // arc lies in.
  const volumeOfArc = new Map(arcs.map(({ id, volumeId }) => [id, volumeId]));
  arcs.forEach(({ volumeId }, i) => {
    if (!volumeIds.has(volumeId)) addIssue(["plot", "arcs", i, "volumeId"], "Unknown volume.");
  });
  storyPlots.forEach(({ arcId }, i) => {
    if (!volumeOfArc.has(arcId)) addIssue(["plot", "storyPlots", i, "arcId"], "Unknown arc.");
  });
  chapterCards.forEach(({ volumeId, primaryArcId }, i) => {
    // A card without an arc passes. An unknown arc gives undefined, which equals no volume id, and
    // an arc of volume 1 is refused for a card in volume 2.
    const isInVolume = primaryArcId === null || volumeOfArc.get(primaryArcId) === volumeId;
    if (!volumeIds.has(volumeId) || !isInVolume) {
      addIssue(["plot", "chapterCards", i], "Invalid chapter volume or arc.");
    }
  });
}

/** `otherIds` are the ids of the records that differ between the two versions. */
export function validateDistinctIds(
  index: FirstIndex | SecondIndex,
  otherIds: readonly string[],
  addIssue: ReportIssue,
): void {
  const { worldbuilding, characterTypes, characters, plot } = index;
  const items = worldbuilding.flatMap((category) =>
    category.format === "list" ? category.items : [],
  );
  const entities = [
    ...[worldbuilding, items, characterTypes, characters].flat(),
    ...[plot.volumes, plot.arcs, plot.storyPlots, plot.chapterCards].flat(),
  ];
  // All kinds of records share one list, so an id may not be repeated across kinds either.
  if (!areDistinct([...entities.map(({ id }) => id), ...otherIds])) {
    addIssue([], "Entity ids must be unique.");
  }
  const files = collectLongWorkspaceV2FileReferences(index);
  // Ids and paths are checked apart: two ids for one path would be as wrong as one id for two
  // paths.
  if (!areDistinct(files.map(({ id }) => id))) addIssue([], "File ids must be unique.");
  if (!areDistinct(files.map(({ path }) => path))) addIssue([], "File paths must be unique.");
}

export function idsOf(entries: readonly { readonly id: string }[]): ReadonlySet<string> {
  return new Set(entries.map(({ id }) => id));
}

/** Whether the ids match these entries one to one. */
export function nameEachOnce(
  names: readonly string[],
  entries: readonly { readonly id: string }[],
): boolean {
  const ids = idsOf(entries);
  // All three conditions are needed. For entries a and b, the names a, a have the right length and
  // are known, but b is left out; only the distinct test catches that.
  return names.length === entries.length && areDistinct(names) && names.every((id) => ids.has(id));
}

export function hasSoundHandoff({ chapters, ledger }: FirstIndex | SecondIndex): boolean {
  // The ledger may have no latest handoff. If it has one, a chapter must own it by id and path;
  // the modification times are not compared.
  const latest = ledger.projection.latestHandoff;
  return (
    latest === null ||
    chapters.some(({ handoff }) => handoff.id === latest.id && handoff.path === latest.path)
  );
}
