// The constraints of the run, which stand in a member's prompt whatever its own text says.
import type { SubagentAgentMode } from "@/agent/team/modes";
import { SCRIPT_SCREENPLAY_FORMAT_REQUIREMENTS_V1 } from "@/agent/writing/prompts/book-profiles";
import {
  activeSection,
  type BookPromptSnapshot,
  bookPromptSnapshotFromDirectory,
  currentStageId,
  entryLabel,
  entryList,
  plotStageList,
  renderBookUserSnapshot,
  sectionUnit,
} from "@/agent/writing/prompts/book-snapshot";
import { joinPresent } from "@/agent/writing/prompts/lines";
import {
  renderLongCharacterDirectory,
  renderLongPlotNavigation,
  renderLongWorldbuildingDirectory,
} from "@/agent/writing/prompts/long-directories";
import { buildWritingAgentPromptLayers } from "@/agent/writing/prompts/system-prompt";
import type { BookToolEntry, BookToolState } from "@/agent/writing/tools/book/state";
import type { ToolRunContext } from "@/agent/writing/tools/execution";
import type {
  BookDirectorySnapshot,
  DirectorySnapshotEntry,
} from "@/domain/agent/directory-snapshot";
import type { WorkspaceType } from "@/domain/core/workspace-records";

/**
 * Input for the writing modes. "pure-bare" is excluded because equipMember finishes such a member
 * before it asks for requirements.
 */
export interface SubagentRequirementsInput {
  readonly spec: ToolRunContext;
  readonly mode: Exclude<SubagentAgentMode, "pure-bare">;
  readonly live?: BookToolState | undefined;
  readonly webToolNames?: string | undefined;
}

/**
 * The reduced input for a read-only text, which needs neither the tool list nor the approval mode.
 */
export interface ReadOnlyRequirementsInput {
  readonly workspaceType: WorkspaceType;
  readonly book?: BookPromptSnapshot | undefined;
  readonly webToolNames?: string | undefined;
}

/**
 * Chooses between two texts. A standard member gets the writing agent's own prompt layers with the
 * approval contract; other modes get a read-only boundary. The novel directory ends both.
 */
export function writingSubagentRequirements(input: SubagentRequirementsInput): string {
  const { spec, mode, webToolNames } = input;
  // A spec without a workspace type is worded as "short", but bookOf still checks the original
  // field and gives no book for it.
  const workspaceType = spec.workspaceType ?? "short";
  const book = bookOf(input);
  const novel = novelDirectory(spec);
  if (mode !== "standard") {
    const requirements = readOnlySubagentRequirements({ workspaceType, book, webToolNames });
    return joinPresent([requirements, novel]);
  }
  // spec.toolNames is already the child's own list, without the tools reserved for the parent, so
  // the layers are built for what the child has.
  const layers = buildWritingAgentPromptLayers({
    agentId: workspaceType,
    tools: spec.toolNames,
    approvalMode: spec.runSettings.approvalMode,
    bookRuntime: book,
  });
  // Parts that don't apply come out as "", undefined or false, and joinPresent leaves them out.
  // The sequence puts the contract after the book it applies to.
  return joinPresent([
    layers.runtimeWorkspaceRequirements ?? "",
    book && renderBookUserSnapshot(book),
    layers.approvalContract,
    layers.finalHardRequirements ?? "",
    workspaceType === "long" &&
      "这是长篇主智能体委派的单层子任务。只能使用继承的长篇查询/提案工具和当前 bookId。交回结果时列出已提交的修改。",
    `当前作品：${spec.projectId}；只能操作本次绑定的作品。`,
    novel,
  ]);
}

/** The main agent's own directory, whose size doesn't grow with the chapters. */
function novelDirectory({ runtimeContext }: ToolRunContext): string | undefined {
  const directory = runtimeContext?.directory;
  // Short works and scripts have a directory of kind "book" and get it through bookOf, so a member
  // never receives both.
  if (directory?.kind !== "long") return undefined;
  return [
    "【长篇目录（发送时快照；未列出的内容与本轮新建的对象用 list 查询）】",
    "【世界观】",
    renderLongWorldbuildingDirectory(directory.worldbuilding),
    "【人物】",
    renderLongCharacterDirectory(directory),
    "【剧情与章节】",
    renderLongPlotNavigation(directory),
  ].join("\n");
}

/**
 * Tells a reader which tools it has and that it must not claim to have changed anything. Novels
 * need a single sentence, because writingSubagentRequirements adds their directory; other works
 * get directory, position and boundary, plus format rules for scripts.
 */
function readOnlySubagentRequirements(input: ReadOnlyRequirementsInput): string {
  const { workspaceType, book, webToolNames } = input;
  // The clause brings its own leading semicolon, so it slots into the middle of either sentence,
  // and that sentence stays whole when the clause is empty.
  const web = webToolNames
    ? `；工具清单列有 web_search 时，也可用 ${webToolNames} 查证公开资料`
    : "";
  if (workspaceType === "long") {
    return `这是长篇主智能体委派的单层只读子任务。只能使用 read、list 读取当前 bookId 的作品，以及 query_linked_material_entries 读取素材${web}；没有任何写入工具，不能修改作品，也不得声称已修改或已提交连续性账本。`;
  }
  const isScript = workspaceType === "script";
  // Without a book the text starts at the tool boundary. The empty strings become the blank lines
  // between sections.
  return [
    ...(book ? [...directoryLines(book), "", ...positionLines(book), ""] : []),
    "【Quillmere 当前工具边界（只读）】",
    `本任务只使用 read 读取${isScript ? "剧本" : "短篇"}作品、query_linked_material_entries 读取素材${web}；没有 create、edit、delete，不能修改作品，也不得声称已经修改。`,
    "read 一次读全目标，不分页。kind=draft_section 必须同时给出 document=body 或 character_state。kind=draft、id=draft、include_all_sections=true 可读取全部正文，不传 document 时默认 body；合计超过五万字时按工具提示优先分小节精读。",
    ...(isScript ? SCREENPLAY_LINES : []),
  ].join("\n");
}

/**
 * Opens with an empty string so that the rules are set apart from the line before. They apply to
 * readers too, since script text they hand back is bound by the same format.
 */
const SCREENPLAY_LINES = [
  "",
  "【剧本正文格式硬约束（交付给主智能体的剧本正文片段同样适用）】",
  SCRIPT_SCREENPLAY_FORMAT_REQUIREMENTS_V1.trim(),
];

/**
 * Gives the book that the prompt describes, or undefined for a novel, an unknown workspace type or
 * a missing directory. The callers then leave the book parts out.
 */
function bookOf({ spec, live }: SubagentRequirementsInput): BookPromptSnapshot | undefined {
  const { workspaceType, runtimeContext, activeTarget } = spec;
  const directory = runtimeContext?.directory;
  if (directory?.kind !== "book" || !workspaceType || workspaceType === "long") return undefined;
  // With live state, objects that the run created before this child started are listed too;
  // without it the snapshot stands alone.
  const current = live ? liveBookDirectory(directory, live) : directory;
  return bookPromptSnapshotFromDirectory(current, activeTarget, workspaceType);
}

/** The directory from the run's start, with what the run has created, renamed and deleted since. */
export function liveBookDirectory(
  directory: BookDirectorySnapshot,
  live: Pick<BookToolState, "characters" | "plotStages" | "draftSections">,
): BookDirectorySnapshot {
  // Looks among the live sections, so an active section that has since been deleted ends up as
  // null and no position is claimed for it.
  const active = live.draftSections.find(({ id }) => id === directory.activeDraftSectionId);
  return {
    ...directory,
    characters: liveEntries(directory.characters, live.characters, "available"),
    plotStages: liveEntries(directory.plotStages, live.plotStages, "enabled"),
    draftSections: liveEntries(directory.draftSections, live.draftSections, "editable"),
    activeDraftSectionId: active?.id ?? null,
  };
}

/**
 * Starts from the live list, so an entry known at the start but deleted since drops out, and the
 * result follows the live sequence.
 */
function liveEntries(
  known: readonly DirectorySnapshotEntry[],
  live: readonly BookToolEntry[],
  statusOfNew: string,
): readonly DirectorySnapshotEntry[] {
  const knownById = new Map(known.map((entry) => [entry.id, entry]));
  // The title comes after the spread so that a rename beats the recorded title. An unknown id
  // counts as new and takes its order from its place: the third live entry gets order 3.
  return live.map(({ id, title }, place) => ({
    ...(knownById.get(id) ?? { id, order: place + 1, description: "", status: statusOfNew }),
    title,
  }));
}

/**
 * Pairs each kind of object with the `kind` and id that read expects, so that the member can
 * address it without guessing. Characters differ by format: a list has one id per card, while the
 * text style has just the shared overview.
 */
function directoryLines(book: BookPromptSnapshot): readonly string[] {
  return [
    "【当前作品对象目录】",
    "使用目录中的稳定 id 读取，不要把人名或标题当作 id。目录包含本轮新建对象，不代表提案已经落盘。",
    "人物概览：kind=character_overview，id=character_design",
    ...(book.characterFormat === "list"
      ? [
          "独立人物卡使用 kind=character 与人物条目索引中的 id。",
          `人物条目索引：${entryList(book.characters)}`,
        ]
      : ["人物为文本样式：全部人物写在人物总稿（kind=character_overview，id=character_design）。"]),
    "",
    "【当前剧情结构配置（顺序即执行顺序）】",
    "剧情结构使用 kind=plot_stage 与对应 id。",
    plotStageList(book),
    "",
    "正文目录：kind=draft，id=draft",
    "各小节使用 kind=draft_section 与对应 id；读取正文指定 document=body，读取人物状态指定 document=character_state。",
    draftSectionList(book),
  ];
}

/**
 * A section's description serves as its length requirement. The first section, without one, reads
 * "1. 新集 (section_3)；字数要求：未设置"; a book with no sections gives "无".
 */
function draftSectionList({ draftSections }: BookPromptSnapshot): string {
  const lines = draftSections.map(
    (section, place) =>
      `${place + 1}. ${entryLabel(section)}；字数要求：${section.description || "未设置"}`,
  );
  return lines.join("\n") || "无";
}

/**
 * States where the work stands, with the id beside each title because reads go by id.
 */
function positionLines(book: BookPromptSnapshot): readonly string[] {
  const stageId = currentStageId(book);
  // A stage id that isn't among the plot stages stands in for its own title, giving "draft
  // (draft)" for the draft stage.
  const stageTitle = book.plotStages.find(({ id }) => id === stageId)?.title ?? stageId;
  const section = activeSection(book);
  return [
    "【当前作品位置】",
    `当前阶段：${stageTitle} (${stageId})`,
    `当前${sectionUnit(book)}：${section ? entryLabel(section) : "未选择"}`,
  ];
}
