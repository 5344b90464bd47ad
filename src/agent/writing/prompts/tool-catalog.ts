/*
 * Holds the texts that present the writing tools: a label for each tool, a description for the
 * model, and the contract on how the objects of a work are addressed. Novels use constant texts,
 * while short stories and scripts share one set of templates filled in from BOOK_NOUNS, the
 * character format and the screenplay rules. The exported functions pick the text by workspace
 * type and keep no state. Templates are joined without separators, so each piece has to carry its
 * own punctuation.
 */
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import type { BookType, WorkspaceType } from "@/domain/core/workspace-records";
import {
  ASK_USER_QUESTION_TOOL_DESCRIPTION,
  LOAD_SKILL_TOOL_DESCRIPTION,
  MATERIAL_QUERY_TOOL_DESCRIPTION,
  WRITING_CONTENT_COUNT_DESCRIPTION,
  WRITING_DRAFT_SECTION_RENAME_GUIDANCE,
  WRITING_EDIT_CONTENT_GUIDANCE,
  WRITING_READ_CONTENT_COUNT_DESCRIPTION,
} from "./tool-texts";

export interface ToolDescriptionOptions {
  /** How a short story or script keeps its characters; "text" when absent. */
  readonly characterFormat?: "text" | "list" | undefined;
}

/**
 * Requires a text for each tool name, so a new name fails to compile until the label and
 * description tables cover it.
 */
type ToolTexts = Readonly<Record<WritingAgentToolName, string>>;

export function writingAgentToolLabel(type: WorkspaceType, tool: WritingAgentToolName): string {
  return TOOL_LABELS[type][tool];
}

export function writingAgentToolDescription(
  type: WorkspaceType,
  tool: WritingAgentToolName,
  options: ToolDescriptionOptions = {},
): string {
  // The whole record for a short story or script is built on each call, since its texts depend on
  // the type and the character format, and one entry is taken from it.
  if (type !== "long") return bookToolDescriptions(type, options)[tool];
  // LONG_TOOL_DESCRIPTIONS leaves load_skill out. Testing for it first narrows the name to the
  // keys that the table has.
  return tool === "load_skill" ? LOAD_SKILL_TOOL_DESCRIPTION : LONG_TOOL_DESCRIPTIONS[tool];
}

/** How the objects of a work are addressed. */
export function writingAgentTargetContract(type: WorkspaceType): string {
  // Returning here also narrows type to the two book types that BOOK_NOUNS has as keys.
  if (type === "long") return LONG_TARGET_CONTRACT;
  const { unit, whole } = BOOK_NOUNS[type];
  // The pieces join into a single line, which keeps the contract one line of the runtime tool
  // contract. The document rule recurs for the body and the character state because a section id
  // alone does not say which of the two is meant.
  return [
    "所有作品对象都用稳定业务 id 定位，不要猜文件路径、标题对应的 id，或不存在的固定剧情阶段。",
    "人物结构以本轮快照为准：文本样式只有一份总稿，使用 kind=character_overview、id=character_design，所有人物写在同一份文本里；条目样式才有独立人物卡，概览仍用 character_overview，人物卡使用 kind=character 和稳定人物 id。",
    `剧情阶段使用 kind=plot_stage 和当前快照列出的稳定阶段 id。正文总目录使用 kind=draft、id=draft；具体${unit}使用 kind=draft_section 和稳定小节 id。`,
    "读取、写入或修改小节正文/人物状态时必须同时给出 document=body 或 character_state，不得省略。",
    "read 一次返回目标的完整文本，没有预览或分页模式。不要把未读内容当成事实；修改任何已有非空文本前必须先完整 read。",
    `读取单个${unit}必须给出 kind=draft_section、稳定小节 id 和 document=body 或 character_state。`,
    `kind=draft、id=draft 且不传 include_all_sections 时只返回正文目录。读取${whole}时可使用 kind=draft、id=draft、include_all_sections=true，不传 document 时默认 body；作品较长时应先根据目录选择相关${unit}，再逐个精读。`,
  ].join("");
}

/**
 * The contract speaks of unit and whole, the tool descriptions of chapter. For a script, creating
 * a draft_section therefore says 剧集, while reading one says 剧集或段落.
 */
const BOOK_NOUNS = {
  short: { chapter: "章节", unit: "小节", whole: "整本正文" },
  script: { chapter: "剧集", unit: "剧集或段落", whole: "整部剧本" },
} as const;

/**
 * Must stand before TOOL_LABELS, which spreads it while the module loads.
 */
const LONG_TOOL_LABELS: ToolTexts = {
  read: "读取对象正文",
  create: "新建对象",
  edit: "修改对象",
  delete: "删除对象",
  list: "列出范围细节",
  query_linked_material_entries: "查询关联素材条目",
  load_skill: "加载技能",
  propose_continuity_commit: "保存连续性记录",
  ask_user_question: "询问用户",
};

/**
 * The spread comes first so that the four labels after it win. The other five tools keep the
 * novel's label in each type.
 */
const TOOL_LABELS: Readonly<Record<WorkspaceType, ToolTexts>> = {
  long: LONG_TOOL_LABELS,
  short: {
    ...LONG_TOOL_LABELS,
    read: "读取短篇对象",
    create: "创建短篇对象",
    edit: "修改短篇对象",
    delete: "删除短篇对象",
  },
  script: {
    ...LONG_TOOL_LABELS,
    read: "读取剧本对象",
    create: "创建剧本对象",
    edit: "修改剧本对象",
    delete: "删除剧本对象",
  },
};

/**
 * The two formats call for different tools. In the list format a character is a new object made
 * with create; in the text format it is more text in the one overview, so the create description
 * sends the model to edit.
 */
const CHARACTER_CREATION = {
  list: "当前人物为条目样式：kind=character 为单个人物创建独立条目，并可同时写入该人物卡正文；概览只做索引，不要把多人设定写进概览。",
  text: "当前人物为文本样式：不要用 kind=character 创建独立条目。创建人物就是把所有人设写入同一份 character_overview（id=character_design），使用 edit。",
} as const;

/**
 * The empty first entry makes the block open with a line break, so that the rules start on their
 * own line after the tool's description. There is none at the end, so the count text that follows
 * continues the last line.
 */
const SCREENPLAY_WRITE_BLOCK = [
  "",
  "当 document=body 时，剧本正文必须遵守以下不可编辑格式约束：",
  "剧本正文必须严格遵守以下格式：",
  "- 场景标题使用“序号. 内景/外景 地点 - 时间”；每次更换地点或时间都必须新开场次。",
  "- 动作和画面描述独立成行并以“△”开头，只写镜头能够呈现的内容。",
  "- 对白先写角色名；表演提示放在角色名后的括号中。",
  "- OS 表示画面内人物的内心声音；VO 表示人物不在画面内，或来自电话、广播等外部声音。",
  "- 闪回、梦境等时空转换必须使用清晰且成对的开始/结束标记。",
  "- 通过 edit 写入 document=body 时，不得使用 Markdown 表格、分析标题或格式讲解，只能写可直接进入成稿的剧本正文。",
  "写入 body 的 content 或 replacements[].new_text 不得包含 Markdown 表格、分析标题或格式讲解。",
].join("\n");

/**
 * Builds the descriptions for a short story or script. An absent or undefined characterFormat
 * becomes text, which selects the wording about the single overview.
 */
function bookToolDescriptions(
  type: BookType,
  { characterFormat = "text" }: ToolDescriptionOptions,
): ToolTexts {
  const { chapter } = BOOK_NOUNS[type];
  // For a short story this is the empty text, which adds nothing when the pieces of create and
  // edit are joined. A script gets the full format rules in both, since either tool can write a
  // body.
  const screenplay = type === "script" ? SCREENPLAY_WRITE_BLOCK : "";
  // The record must name each tool, so list and propose_continuity_commit get a sentence saying
  // that they are not used here. The profile check in buildRuntimeToolContract rejects list for a
  // short story before its text is asked for.
  return {
    read:
      "按稳定业务 id 一次读全人物概览、人物条目、剧情结构或正文小节，没有分页和预览模式。" +
      "kind=workspace、id=workspace 获取实时人物、剧情结构和正文小节目录，包含本轮新建对象；不知道目标 id 时先读此目录，不要用人名或标题代替 id。" +
      "kind=draft_section 必须同时给出 document=body 或 character_state。" +
      "kind=draft、id=draft 读取正文目录及各小节的正文、人物状态字数；再设置 include_all_sections=true 可一次返回全部小节及合计字数，不传 document 时默认 body。" +
      "全部正文超过五万字时会给出分步精读建议，但仍完整返回。" +
      "修改任何已有正文前必须先 read 完整读取。" +
      WRITING_READ_CONTENT_COUNT_DESCRIPTION,
    create: [
      `一次新建一个对象。${CHARACTER_CREATION[characterFormat]} `,
      "kind=plot_stage 创建一项全局剧情结构，并同时携带该结构在当前作品中的正文；",
      `kind=draft_section 创建${chapter}，可同时写入 body 与 character_state。`,
      "meta 只放该 kind 需要的结构字段，id 与排序由系统生成。",
      screenplay,
      WRITING_CONTENT_COUNT_DESCRIPTION,
    ].join(""),
    edit: [
      "修改一个已有对象。",
      WRITING_DRAFT_SECTION_RENAME_GUIDANCE,
      "建议显式提供 kind；提供稳定小节 id 和 document，或提供已知小节 id 和 meta.title 时可省略 kind，按 draft_section 定位。",
      WRITING_EDIT_CONTENT_GUIDANCE,
      "kind=draft_section 修改正文或人物状态时必须同时给出 document=body 或 character_state。",
      "meta 用于人物改名/移动、剧情结构标题与说明修改、正文小节改名。",
      "content、replacements、meta 只能选择一种。",
      screenplay,
      WRITING_CONTENT_COUNT_DESCRIPTION,
    ].join(""),
    delete: [
      "删除一个已有对象。",
      "人物文本样式只能用 kind=character_overview 清空总稿，不删除人物结构；人物条目样式只能用 kind=character 删除指定人物条目及其文件。",
      "kind=plot_stage 只清空该阶段正文，绝不删除或修改剧情结构。",
      `kind=draft_section 删除整个${chapter}，正文与人物状态两个文件会一并删除，不能只删其中一份；正文至少保留一个${chapter}。`,
      "本轮待创建对象必须先完成或撤销创建提案。",
    ].join(""),
    list: "短篇与剧本不使用长篇 list 工具。",
    query_linked_material_entries: MATERIAL_QUERY_TOOL_DESCRIPTION,
    load_skill: LOAD_SKILL_TOOL_DESCRIPTION,
    propose_continuity_commit: "短篇与剧本不使用连续性提交。",
    ask_user_question: ASK_USER_QUESTION_TOOL_DESCRIPTION,
  };
}

/**
 * Unlike the book contract it names no kinds: the model works from the ids in the directory, and
 * gives document for characters and chapter cards, which hold several documents each.
 */
const LONG_TARGET_CONTRACT =
  "长篇目标只能使用目录给出的稳定业务 ID；人物和章卡多文档目标必须显式提供 document。" +
  "list 必须同时提供 stage 与该 stage 允许的 scope_id，只返回该范围的二层目录，不能查询阶段最上层。" +
  "叶子不要 list，直接 read。修改任何已有非空文本前必须先完整 read。";

/**
 * The texts carry rules that span several tools. Character current_state and history are read-only
 * without chapter_id, so edit demands it; delete takes the two as a pair for one chapter. Deleting
 * a plot point or volume also removes the bodies of its chapters, so the text has the model first
 * rebind the chapters to keep through edit, with meta.primary_arc_id, where null only unlinks.
 * Chapters cannot move to another volume, so there the loss has to be explained to the user.
 */
const LONG_TOOL_DESCRIPTIONS: Omit<ToolTexts, "load_skill"> = {
  list:
    "列出一个已知容器的二层结构，不分页也不搜索。" +
    "必须同时提供 stage 与该 stage 允许的 scope_id；不能查询阶段最上层，也不能把叶子 id 再拿来 list。" +
    "plot 允许 book_line、volume_、arc_、chapter_、event_、foreshadow_；draft 仅 volume_、arc_；continuity 仅 volume_、chapter_、character_，不要传 arc_。" +
    "storyplot_、connection_、placement_、beat_ 等叶子用 read。" +
    "返回稳定业务 id、标题与关系，不返回正文。",
  read:
    "按稳定业务 id 一次读全目标的正文与精简信息，没有预览模式。" +
    "人物和章卡必须同时给出 document。" +
    "人物 current_state/history 默认映射最新已提交账本；可传 chapter_id 精确读取指定章。" +
    "修改任何已有正文之前必须先用本工具完整读取。" +
    WRITING_READ_CONTENT_COUNT_DESCRIPTION,
  create:
    "一次新建一个对象：kind 决定类型，meta 只放必要的标题与关系字段，content 是该对象的正文，创建时即可直接写入。" +
    "创建 worldbuilding_item 时，meta.category_id 与 meta.title 都必须提供；即使 content 已含同名 Markdown 标题，也不能省略 meta.title。" +
    "剧情点的 content 写入该剧情点的概要，不要为此再新建故事情节；故事情节用 kind=story_plot，只写该剧情点下的场景链。" +
    "排序与 id 由系统生成，不要自己指定。" +
    "世界观分类与人物类型这类容器不能新建，请提示用户在界面上操作。" +
    "连续性文件同样在 create 时携带正文：continuity_world_reveals 的 content 即世界观揭露；continuity_character 必须提供 meta.character_id 与 meta.document=current_state|history，content 写入该文档。" +
    WRITING_CONTENT_COUNT_DESCRIPTION,
  edit:
    "修改一个已有对象。" +
    WRITING_EDIT_CONTENT_GUIDANCE +
    "人物 current_state/history 必须传 chapter_id 才能修改指定章文件，不传时是只读的最新账本映射。" +
    "meta 用于改标题或关系字段；人物 meta 支持 name、aliases、type_id，type_id 将人物移到已有类型末尾。" +
    "章卡 meta 支持 title、primary_arc_id，primary_arc_id 切换同卷主剧情点，null 解除关联并保持章卡顺序。" +
    "分卷 meta 支持 title、chapter_order，chapter_order 按新顺序列出本卷全部章卡 id 来调整章节先后，已写入连续性账本的章节位置固定。" +
    "仅修改人物或章卡 meta 时可省略 document。" +
    "文档对象的 meta 修改要单独调用。" +
    WRITING_CONTENT_COUNT_DESCRIPTION,
  delete:
    "删除一个具体对象。" +
    "不传 document 时删除对象本身；传 document 时只能删除可选的连续性文件：章卡 world_reveals，或人物 current_state/history 配合 chapter_id 按人物成对删除该章连续性文件。" +
    "世界观分类、人物类型这类容器不能删除。" +
    "删除剧情点或分卷会连同其中各章的正文一起删除：要保留的章节先用 edit 的 meta.primary_arc_id 改绑到同卷其他剧情点，传 null 则解除关联；分卷里的章节无法移到别的卷，先向用户说明会失去哪些正文。" +
    "关联影响会显示在审批卡上，由用户确认后解除引用或删除从属内容。",
  propose_continuity_commit:
    "将同一本书中按叙事顺序连续、已有正文且尚未记录的一批章节登记为一个连续性批次。" +
    "chapter_card_ids 按顺序传入；仅一章时也可用 chapter_card_id 或当前章。" +
    "批次只读取全部正文作为证据，并只绑定末章的章末状态、接续包、人物状态/历史、世界观揭露与整批伏笔变化。" +
    "必须逐项提交整批伏笔总览候选触点的结果和正文证据；没有候选时传空数组。",
  ask_user_question: ASK_USER_QUESTION_TOOL_DESCRIPTION,
  query_linked_material_entries: MATERIAL_QUERY_TOOL_DESCRIPTION,
};
