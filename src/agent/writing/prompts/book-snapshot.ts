import type {
  BookDirectorySnapshot,
  DirectorySnapshotEntry,
} from "@/domain/agent/directory-snapshot";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { BookType } from "@/domain/core/workspace-records";
import { joinPresent } from "./lines";

/** What the prompts say of the structure of a short story or script. */
export interface BookPromptSnapshot
  extends Pick<
    BookDirectorySnapshot,
    | "characterFormat"
    | "stage"
    | "plotStages"
    | "omittedPlotStageCount"
    | "characters"
    | "draftSections"
    | "activeDraftSectionId"
  > {
  readonly workspaceType: BookType;
  readonly activeTarget: WritingAgentTarget | null;
}

export function bookPromptSnapshotFromDirectory(
  directory: BookDirectorySnapshot,
  activeTarget: WritingAgentTarget | null,
  workspaceType: BookType,
): BookPromptSnapshot {
  return {
    workspaceType,
    characterFormat: directory.characterFormat,
    stage: directory.stage,
    plotStages: directory.plotStages,
    omittedPlotStageCount: directory.omittedPlotStageCount,
    characters: directory.characters,
    draftSections: directory.draftSections,
    activeDraftSectionId: directory.activeDraftSectionId,
    activeTarget,
  };
}

export function renderBookContextDirectory(
  directory: BookDirectorySnapshot,
  activeTarget: WritingAgentTarget | null,
  workspaceType: BookType,
): string {
  return renderBookUserSnapshot(
    bookPromptSnapshotFromDirectory(directory, activeTarget, workspaceType),
  );
}

/** The compact directory in the user message. */
export function renderBookUserSnapshot(snapshot: BookPromptSnapshot): string {
  const { draftSections, omittedPlotStageCount: omitted } = snapshot;
  const unit = sectionUnit(snapshot);
  const active = activeSection(snapshot);
  const character = snapshot.characters.find(({ id }) => id === snapshot.activeTarget?.id);
  const stages = snapshot.plotStages.map((stage) => `${stage.title} (${markedStageId(stage)})`);
  const omittedNote = omitted > 0 ? `；另有 ${omitted} 项未列入本轮快照` : "";
  return joinPresent([
    `当前阶段: ${currentStageId(snapshot)}`,
    `剧情结构顺序: ${stages.join(" → ") || "无"}${omittedNote}`,
    snapshot.characterFormat === "list"
      ? `人物结构: 条目样式；人物条目索引: ${entryList(snapshot.characters)}`
      : "人物结构: 文本样式（所有人物写在同一份总稿，kind=character_overview、id=character_design）",
    draftSections.length > 0 &&
      `正文目录${unit}（由早到晚）: ${draftSections.map(sectionLabel).join("、")}`,
    character && `当前用户正在操作的人物: ${character.title}（id=${character.id}）`,
    active && `当前用户正在操作的${unit}: ${active.title}（section_id=${active.id}）`,
  ]);
}

export function currentStageId({ stage, activeTarget, plotStages }: BookPromptSnapshot): string {
  if (stage === "character") return "character_design";
  if (stage === "draft") return "draft";
  return activeTarget?.kind === "plot_stage" ? activeTarget.id : (plotStages[0]?.id ?? "plot");
}

export function sectionUnit({ workspaceType }: BookPromptSnapshot): string {
  return workspaceType === "script" ? "剧集" : "小节";
}

export function activeSection(snapshot: BookPromptSnapshot): DirectorySnapshotEntry | undefined {
  return snapshot.draftSections.find(({ id }) => id === snapshot.activeDraftSectionId);
}

export function markedStageId({ id, status }: DirectorySnapshotEntry): string {
  return status === "disabled" ? `${id}｜已关闭` : id;
}

export function entryLabel({ title, id }: DirectorySnapshotEntry): string {
  return `${title} (${id})`;
}

function sectionLabel(section: DirectorySnapshotEntry): string {
  const { title, id, description: wordCount } = section;
  return wordCount ? `${title} (${id}，字数要求：${wordCount})` : entryLabel(section);
}

export function entryList(entries: readonly DirectorySnapshotEntry[]): string {
  return entries.map(entryLabel).join("、") || "无";
}
