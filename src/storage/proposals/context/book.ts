/*
 * Describes a book project to the writing agent: which object the open document belongs to, which
 * stage that puts in focus, and what the project contains. bookTargetForDocument turns a document
 * id into a target, and bookDirectory takes that target to choose the stage and mark the active
 * section. All of it is computed from the manifest, without reading a file.
 */
import type { BookDirectorySnapshot } from "@/domain/agent/directory-snapshot";
import type { BookStage } from "@/domain/agent/profiles";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { inOrder } from "@/domain/core/lists/in-order";
import { directoryEntry } from "./entries";

const STAGE_DESCRIPTIONS: Readonly<Record<BookStage, string>> = {
  character: "当前焦点位于人物设计。",
  plot: "当前焦点位于动态剧情阶段。",
  draft: "当前焦点位于正文小节。",
};

/**
 * Anything other than a section or a plot stage counts as character work, including a null target
 * when the open document is not found.
 */
export function bookStage(activeTarget: WritingAgentTarget | null): BookStage {
  if (activeTarget?.kind === "draft_section") return "draft";
  return activeTarget?.kind === "plot_stage" ? "plot" : "character";
}

export function bookDirectory(
  { characterStructure, plotStages, draft }: BookProjectManifest,
  activeTarget: WritingAgentTarget | null,
): BookDirectorySnapshot {
  const stage = bookStage(activeTarget);
  // In text format the characters share one document and there are no items to list, so the
  // directory shows the format with an empty list.
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  // The lists are passed on whole, which is why the omitted counts below are zero. A disabled plot
  // stage is listed too, with its status telling it apart.
  return {
    kind: "book",
    stage,
    stageDescription: STAGE_DESCRIPTIONS[stage],
    draftTitle: draft.title,
    characterFormat: characterStructure.format,
    characters: characters.map((item) => directoryEntry(item)),
    plotStages: inOrder(plotStages).map((item) =>
      directoryEntry(item, item.description, item.enabled ? "enabled" : "disabled"),
    ),
    draftSections: inOrder(draft.sections).map((section) =>
      directoryEntry(section, section.wordCountRequirement, "editable"),
    ),
    activeDraftSectionId: activeTarget?.kind === "draft_section" ? activeTarget.id : null,
    omittedCharacterCount: 0,
    omittedPlotStageCount: 0,
    omittedDraftSectionCount: 0,
  };
}

/**
 * Looks through sections, then plot stages, then characters, and returns null if none has the
 * document. A section owns two documents, so its target also names which one is meant: the id of
 * its characterState gives "character_state".
 */
export function bookTargetForDocument(
  { bookType: workspaceType, draft, plotStages, characterStructure }: BookProjectManifest,
  documentId: string,
): WritingAgentTarget | null {
  for (const { id, body, characterState } of draft.sections) {
    const section = { workspaceType, kind: "draft_section", id } as const;
    if (body.id === documentId) return { ...section, document: "body" };
    if (characterState.id === documentId) return { ...section, document: "character_state" };
  }
  const stage = plotStages.find((item) => item.documentId === documentId);
  if (stage) return { workspaceType, kind: "plot_stage", id: stage.id };
  // The overview has a second valid id, which the tools refuse: both formats use theirs.
  const overview = { workspaceType, kind: "character_overview", id: "character_design" } as const;
  // The format decides which fields exist: text has a single document, which stands for the
  // overview, while a list has an overview document and one for each character.
  if (characterStructure.format === "text") {
    return characterStructure.documentId === documentId ? overview : null;
  }
  if (characterStructure.overviewDocumentId === documentId) return overview;
  const character = characterStructure.items.find((item) => item.documentId === documentId);
  return character ? { workspaceType, kind: "character", id: character.id } : null;
}
