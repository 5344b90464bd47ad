/*
 * Turns the directory of a short story or script into Chinese prompt text. The directory is first
 * narrowed to a snapshot, from which two separate texts are rendered: a compact directory for the
 * user message, which names what the user has open, and the plot stages with the rules of the
 * current stage for the system prompt. Both use the same helpers for stage ids and the section
 * unit, so the two messages speak of the work in the same terms. The functions are pure and keep
 * no state.
 */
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
  // The fields are copied by name instead of spread, so whatever else the directory holds stays
  // out of the snapshot. A new field has to be added both to the Pick above and here.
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
  // Matched by id alone, whatever the kind of the active target. With no active target the id is
  // undefined, no character matches, and the line about the current character drops out below.
  const character = snapshot.characters.find(({ id }) => id === snapshot.activeTarget?.id);
  const stages = snapshot.plotStages.map((stage) => `${stage.title} (${markedStageId(stage)})`);
  const omittedNote = omitted > 0 ? `；另有 ${omitted} 项未列入本轮快照` : "";
  // joinPresent drops the entries that come out false or undefined, so a work without draft
  // sections or an open character gets no blank lines in their place.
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

/**
 * The layer of the system prompt with the plot stages and the rules of the stage in focus. It names
 * no open document, character or section: those change from prompt to prompt, and all that follows
 * a change is new to the provider's cache. The user message has them.
 */
export function renderBookRuntimeSystemRequirements(snapshot: BookPromptSnapshot): string {
  // A plain join, unlike the other lists here: joinPresent would drop the empty string that
  // separates the plot stages from the stage rules.
  return [
    "【当前剧情结构配置（顺序即执行顺序）】",
    plotStageList(snapshot),
    "",
    ...STAGE_LINES[snapshot.stage](snapshot),
  ].join("\n");
}

/**
 * Keyed by the snapshot's stage, so a new stage needs an entry here. The functions stand further
 * down, which works because function declarations are hoisted.
 */
const STAGE_LINES = { character: characterLines, plot: plotLines, draft: draftLines };

const CROSS_STAGE_RULE =
  "用户需要时，可以直接读写其他阶段；创建、修改或删除仍遵循当前的写入审批方式。";

export function plotStageList({
  plotStages,
  omittedPlotStageCount: omitted,
}: BookPromptSnapshot): string {
  if (plotStages.length === 0) return "无。";
  // Each stage takes two lines, its number with title and id, then its description. Numbers start
  // at 1 and follow array order, which the heading in the system prompt declares to be the order
  // of execution. An empty description becomes 未提供.
  return joinPresent([
    ...plotStages.flatMap((stage, place) => [
      `${place + 1}. ${stage.title}（${markedStageId(stage)}）`,
      `   阶段边界与交付标准：${stage.description || "未提供"}`,
    ]),
    omitted > 0 && `另有 ${omitted} 项剧情结构未列入本轮快照。`,
  ]);
}

/**
 * The two formats need opposite instructions: in a list each character is an entry of its own,
 * while in the text format all of them share one document and creating entries is forbidden. Any
 * format other than "list" gets the text rules.
 */
function characterLines({ characterFormat }: BookPromptSnapshot): readonly string[] {
  const isList = characterFormat === "list";
  const formatLines = isList
    ? [
        "每个人物都用 create（kind=character）建立自己的条目；delete（kind=character）会删除指定的人物条目及其文件。概览（kind=character_overview，id=character_design）只做索引，完整人设写进各自的人物卡。",
      ]
    : [
        "所有人物都写在同一份总稿里（kind=character_overview，id=character_design）。创建人物，就是用 edit 把每个人的设定写进这份文本；delete 只会清空总稿，人物结构仍然保留。不要创建人物条目，也不要把总稿拆成多张人物卡。",
      ];
  return [
    "【当前阶段：人物】",
    `人物结构：${isList ? "条目样式" : "文本样式"}`,
    ...formatLines,
    CROSS_STAGE_RULE,
  ];
}

/**
 * Needs no snapshot, since the stage ids it tells the model to use are already listed by
 * plotStageList above these lines.
 */
function plotLines(): readonly string[] {
  return [
    "【当前阶段：剧情】",
    "已有的剧情结构用 kind=plot_stage 加稳定阶段 id 定位；create（kind=plot_stage）会新增一项全局结构定义，须提供 meta.title 和 meta.description，并可同时用 content 写入它在当前作品中的正文。",
    "delete（kind=plot_stage）只清空指定阶段的正文，绝不会删除或改动剧情结构及其标题、说明和顺序。",
    "用户需要时，可以直接读写人物或正文阶段。",
  ];
}

/**
 * The unit is woven into each rule, so a script reads 剧集 where a story reads 小节; the tool
 * arguments such as kind=draft_section stay the same for both.
 */
function draftLines(snapshot: BookPromptSnapshot): readonly string[] {
  const unit = sectionUnit(snapshot);
  return [
    "【当前阶段：正文】",
    `每个${unit}都有两份独立文件：document=body 是正文，document=character_state 是人物状态。读取、写入或修改其中任何一份都必须指明 document；只改标题时可以省略。`,
    `delete（kind=draft_section）会删除整个${unit}，body 和 character_state 两份文件一并删除，不接受 document；正文至少保留一个${unit}。`,
    `通读全稿使用 read（kind=draft，id=draft，include_all_sections=true），不传 document 时读取正文；全稿超过五万字时，宜按${unit}逐个精读。`,
    CROSS_STAGE_RULE,
  ];
}

/**
 * The characters and the draft have fixed ids. For the plot, an open plot stage wins, then the
 * first listed one, then the literal "plot". With stages a and b and a character open, the result
 * is a; with b open it is b.
 */
export function currentStageId({ stage, activeTarget, plotStages }: BookPromptSnapshot): string {
  if (stage === "character") return "character_design";
  if (stage === "draft") return "draft";
  return activeTarget?.kind === "plot_stage" ? activeTarget.id : (plotStages[0]?.id ?? "plot");
}

export function sectionUnit({ workspaceType }: BookPromptSnapshot): string {
  return workspaceType === "script" ? "剧集" : "小节";
}

/**
 * Undefined when the active id matches no listed section; the user message then leaves out the
 * line about the current section.
 */
export function activeSection(snapshot: BookPromptSnapshot): DirectorySnapshotEntry | undefined {
  return snapshot.draftSections.find(({ id }) => id === snapshot.activeDraftSectionId);
}

/**
 * A disabled stage stays in the lists with a mark after its id, so the numbering and order still
 * show it and the model can see that it is closed.
 */
function markedStageId({ id, status }: DirectorySnapshotEntry): string {
  return status === "disabled" ? `${id}｜已关闭` : id;
}

export function entryLabel({ title, id }: DirectorySnapshotEntry): string {
  return `${title} (${id})`;
}

function sectionLabel(section: DirectorySnapshotEntry): string {
  // For draft sections the entry's description carries the required word count, hence the new
  // name. Without one, the label falls back to the plain title and id.
  const { title, id, description: wordCount } = section;
  return wordCount ? `${title} (${id}，字数要求：${wordCount})` : entryLabel(section);
}

export function entryList(entries: readonly DirectorySnapshotEntry[]): string {
  return entries.map(entryLabel).join("、") || "无";
}
