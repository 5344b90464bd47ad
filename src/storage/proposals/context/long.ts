/*
 * Condenses the index of a long novel into a directory of limited size for the agent, and finds
 * the target of the open document. longDirectory groups characters and arcs under their parents,
 * caps each group, and shows a window of chapters instead of all of them. Totals and omitted
 * counts accompany the cut lists, so the agent can tell that more exists and ask for it. Both
 * exported functions identify a chapter's document through the same lookup, so the active entry in
 * the window and the active target refer to the same chapter.
 */
import {
  CHAPTER_WINDOW_HEAD,
  CHAPTER_WINDOW_TAIL,
  type ChapterWindowEntry,
  DIRECTORY_GROUP_MAX_ENTRIES,
  DIRECTORY_LIST_MAX_ENTRIES,
  type LongDirectorySnapshot,
} from "@/domain/agent/directory-snapshot";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { byId } from "@/domain/core/lists/by-id";
import { grouped } from "@/domain/core/lists/grouped";
import { inOrder } from "@/domain/core/lists/in-order";
import { type LongChapterFiles, placesOfChapterFiles } from "@/domain/novels/chapters";
import { novelDocument } from "@/domain/novels/documents";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { directoryEntry, type ListedObject } from "./entries";

const workspaceType = "long";

/**
 * The order has no effect on the result as long as document ids are unique; each row links a file
 * field to the name that the target uses.
 */
const CHAPTER_DOCUMENTS = [
  ["body", "body"],
  ["card", "card"],
  ["characterState", "character_state"],
  ["handoff", "handoff"],
  ["foreshadowingChanges", "foreshadowing_changes"],
  ["worldReveals", "world_reveals"],
] as const;

/** A table of contents whose size does not grow with the novel's chapters. */
export function longDirectory(
  index: LongWorkspaceIndex,
  activeDocumentId: string,
): LongDirectorySnapshot {
  const { plot, chapters } = index;
  // Undefined when the open document belongs to no chapter, in which case the window shows the
  // start and end of the novel.
  const activeId = novelDocument(index, activeDocumentId)?.chapter?.chapterCardId;
  const window = chapterWindow(index, activeId);
  // Whatever is not "written" is counted as empty below, so the two counts add up to the number of
  // chapter files.
  const writtenChapterCount = chapters.filter(({ bodyStatus }) => bodyStatus === "written").length;
  const { committedThroughChapterId } = index.ledger;
  // Grouping once avoids a search through all characters for each type. A type without characters
  // finds no group, and `capped` then treats it as an empty list.
  const charactersByType = grouped(index.characters, ({ group }) => group);
  const arcsByVolume = grouped(plot.arcs, ({ volumeId }) => volumeId);
  return {
    kind: "long",
    worldbuilding: inOrder(index.worldbuilding).map((category) => {
      // A text category has no items, so it appears with an empty list and counts of zero.
      const { entries, counts } = capped(category.format === "list" ? category.items : []);
      const { id, title, format } = category;
      return { id, title, format, items: entries, ...counts };
    }),
    characterGroups: inOrder(index.characterTypes).map(({ id, title }) => {
      // Characters have a name where directory entries need a title, so the name is copied over
      // before the list is capped.
      const named = charactersByType.get(id)?.map((one) => ({ ...one, title: one.name }));
      const { entries, counts } = capped(named);
      return { id, title, characters: entries, ...counts };
    }),
    bookLineAvailable: true,
    volumes: inOrder(plot.volumes).map(({ id, title, order }) => {
      const { entries, counts } = capped(arcsByVolume.get(id));
      return { id, title, order, arcs: entries, ...counts };
    }),
    chapterWindow: window,
    writtenChapterCount,
    emptyChapterCount: chapters.length - writtenChapterCount,
    committedChapterCount: chapters.filter(({ commitId }) => commitId !== null).length,
    omittedWorldbuildingCount: 0,
    omittedVolumeCount: 0,
    omittedChapterCount: plot.chapterCards.length - window.length,
    legalListScopes: legalListScopes(index),
    storyPlotCount: plot.storyPlots.length,
    storyEventCount: plot.storyEvents.length,
    foreshadowingCount: plot.foreshadowing.length,
    committedThroughChapterId,
    committedThroughChapterTitle:
      byId(plot.chapterCards).get(committedThroughChapterId ?? "")?.title ?? null,
  };
}

/**
 * Chooses chapters by their place in reading order. Around an active chapter it takes the
 * configured number before and after it; with 2 before and 3 after, place 5 shows places 3 to 8.
 * Without one it takes the first and last chapters. Each place is tested once, so a short novel is
 * shown whole and without duplicates.
 */
function chapterWindow(
  index: LongWorkspaceIndex,
  activeId: string | undefined,
): readonly ChapterWindowEntry[] {
  const cards = orderedLongChapters(index);
  // Gives -1 if no chapter is active. No place equals -1, so no entry is then marked active.
  const active = cards.findIndex(({ id }) => id === activeId);
  const isShown = (place: number) =>
    active === -1
      ? place < CHAPTER_WINDOW_HEAD || place >= cards.length - CHAPTER_WINDOW_TAIL
      : place >= active - CHAPTER_WINDOW_HEAD && place <= active + CHAPTER_WINDOW_TAIL;
  const places = placesOfChapterFiles(index.chapters);
  return cards.flatMap((card, place) => {
    // Filtering happens inside the loop over all cards, so `place` remains the position in the
    // whole novel. Filtering beforehand would make bookPosition count within the window.
    if (!isShown(place)) return [];
    const { id, title, volumeId, primaryArcId, narrativeOrder } = card;
    // A card without chapter files leads to index -1 and so to undefined; the chapter then counts
    // as empty and uncommitted.
    const files = index.chapters[places.get(id) ?? -1];
    const bodyStatus = files?.bodyStatus ?? "empty";
    return {
      ...directoryEntry({ id, title, order: narrativeOrder }, "", bodyStatus),
      volumeId,
      primaryArcId,
      bookPosition: place + 1,
      narrativeOrder,
      bodyStatus,
      committed: Boolean(files?.commitId),
      active: place === active,
    };
  });
}

/**
 * Sorts before cutting, so the entries that stay are the first in order. The counts come from the
 * full list: with a limit of 20, 23 objects give a totalCount of 23 and an omittedCount of 3.
 */
function capped(objects: readonly ListedObject[] = []) {
  const listed = inOrder(objects).slice(0, DIRECTORY_GROUP_MAX_ENTRIES);
  return {
    entries: listed.map((object) => directoryEntry(object)),
    counts: { totalCount: objects.length, omittedCount: objects.length - listed.length },
  };
}

/** Cut to what the record takes. A scope that is left out here can still be listed. */
function legalListScopes(index: LongWorkspaceIndex): readonly string[] {
  const { volumes, arcs, chapterCards, storyEvents, foreshadowing } = index.plot;
  // The order of the keys matters, because the cut takes scopes from the end: the ledger's are
  // lost first and worldbuilding's last. One object can appear under several stages, so a volume
  // "volume_1" gives "plot_design:volume_1", "draft:volume_1" and "continuity_ledger:volume_1".
  const listsByStage: Readonly<Record<string, readonly (readonly { id: string }[])[]>> = {
    worldbuilding: [index.worldbuilding],
    character_design: [index.characterTypes],
    plot_design: [[{ id: "book_line" }], volumes, arcs, chapterCards, storyEvents, foreshadowing],
    draft: [volumes, arcs],
    continuity_ledger: [volumes, chapterCards, index.characters],
  };
  return Object.entries(listsByStage)
    .flatMap(([stage, lists]) => lists.flat().map(({ id }) => `${stage}:${id}`))
    .slice(0, DIRECTORY_LIST_MAX_ENTRIES);
}

/**
 * Tests the single documents before the lists, and returns null for an id that belongs to nothing
 * in the index.
 */
export function longTargetForDocument(
  index: LongWorkspaceIndex,
  documentId: string,
): WritingAgentTarget | null {
  const chapter = novelDocument(index, documentId)?.chapter;
  // The chapter branch returns at once, so a chapter's document is not looked up among the
  // novel-wide ones.
  if (chapter) return chapterTargetForDocument(chapter, documentId);
  if (index.bookLine.id === documentId)
    return { workspaceType, kind: "book_line", id: "book_line" };
  if (index.characterOverview?.id === documentId) {
    return { workspaceType, kind: "character_overview", id: "character_overview" };
  }
  const storyPlot = index.plot.storyPlots.find(({ file }) => file.id === documentId);
  if (storyPlot) return { workspaceType, kind: "story_plot", id: storyPlot.id };
  return worldbuildingTarget(index, documentId) ?? characterTarget(index, documentId);
}

function chapterTargetForDocument(
  chapter: LongChapterFiles,
  documentId: string,
): WritingAgentTarget | null {
  const chapterId = chapter.chapterCardId;
  // The chapter's own files come before the files of its characters. The first match decides both
  // the kind of the target and its document name.
  for (const [file, document] of CHAPTER_DOCUMENTS) {
    if (chapter[file]?.id !== documentId) continue;
    return { workspaceType, kind: "chapter", id: chapterId, document };
  }
  for (const { characterId: id, currentState, history } of chapter.characterContinuity) {
    const character = { workspaceType, kind: "character", id, chapterId } as const;
    // Shares the kind "character" with the novel-wide profile; the chapter id and document name
    // keep the two apart.
    if (currentState.id === documentId) return { ...character, document: "current_state" };
    if (history.id === documentId) return { ...character, document: "history" };
  }
  return null;
}

function worldbuildingTarget(
  { worldbuilding }: LongWorkspaceIndex,
  documentId: string,
): WritingAgentTarget | null {
  for (const category of worldbuilding) {
    const target = { workspaceType, kind: "worldbuilding", id: category.id } as const;
    if (category.format === "text") {
      if (category.file.id === documentId) return { ...target, document: "content" };
      continue;
    }
    if (category.overview?.id === documentId) return { ...target, document: "overview" };
    const item = category.items.find(({ file }) => file.id === documentId);
    // An item has a single file, so its target needs no document name, unlike that of its
    // category.
    if (item) return { workspaceType, kind: "worldbuilding_item", id: item.id };
  }
  return null;
}

function characterTarget(
  { characterFiles }: LongWorkspaceIndex,
  documentId: string,
): WritingAgentTarget | null {
  // Tried last, after worldbuilding has returned null. If neither file matches for any character,
  // the null returned here becomes the result of the whole lookup.
  for (const { characterId: id, coreProfile, relationships } of characterFiles) {
    const character = { workspaceType, kind: "character", id } as const;
    if (coreProfile.id === documentId) return { ...character, document: "core_profile" };
    if (relationships.id === documentId) return { ...character, document: "relationships" };
  }
  return null;
}
