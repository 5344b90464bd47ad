/*
 * Finds the object in a long novel that a document belongs to and describes it as a target for the
 * agent. Documents of a chapter are recognised first through the novel's document lookup; the rest
 * are searched for in the book line, character overview, story plots, worldbuilding and
 * characters, in that order. The result is null when no place claims the id.
 */
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import { novelDocument } from "@/domain/novels/documents";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

const workspaceType = "long";

/**
 * Pairs the field of a chapter's files with the document name used in targets. The names differ in
 * spelling, so neither can be derived by a plain copy.
 */
const CHAPTER_DOCUMENTS = [
  ["body", "body"],
  ["card", "card"],
  ["characterState", "character_state"],
  ["handoff", "handoff"],
  ["foreshadowingChanges", "foreshadowing_changes"],
  ["worldReveals", "world_reveals"],
] as const;

export function longTargetForDocument(
  index: LongWorkspaceIndex,
  documentId: string,
): WritingAgentTarget | null {
  const chapter = novelDocument(index, documentId)?.chapter;
  // Once the document belongs to a chapter, the answer of the chapter search is final, even if it
  // is null.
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
  for (const [file, document] of CHAPTER_DOCUMENTS) {
    // A chapter may lack some of these files, and a missing one simply does not match.
    if (chapter[file]?.id !== documentId) continue;
    return { workspaceType, kind: "chapter", id: chapterId, document };
  }
  for (const { characterId: id, currentState, history } of chapter.characterContinuity) {
    // The chapter id is part of the target because a character's state and history are kept per
    // chapter; the character id alone would not say which one is meant.
    const character = { workspaceType, kind: "character", id, chapterId } as const;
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
      // A text category has one file and neither overview nor items, so the search moves on to the
      // next category.
      continue;
    }
    if (category.overview?.id === documentId) return { ...target, document: "overview" };
    const item = category.items.find(({ file }) => file.id === documentId);
    if (item) return { workspaceType, kind: "worldbuilding_item", id: item.id };
  }
  return null;
}

function characterTarget(
  { characterFiles }: LongWorkspaceIndex,
  documentId: string,
): WritingAgentTarget | null {
  // These two documents belong to the character across the whole novel, so their targets carry no
  // chapter id.
  for (const { characterId: id, coreProfile, relationships } of characterFiles) {
    const character = { workspaceType, kind: "character", id } as const;
    if (coreProfile.id === documentId) return { ...character, document: "core_profile" };
    if (relationships.id === documentId) return { ...character, document: "relationships" };
  }
  return null;
}
