import { LIBRARY_BASE_SYSTEM_PROMPT } from "@/agent/library/prompts";
import {
  SUBAGENT_AUTHORING_OUTPUT_MODE_LABELS,
  type SubagentAuthoringRuntimeContext,
} from "@/domain/teams/authoring";
import { SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH } from "@/domain/teams/members";

export const SUBAGENT_AUTHORING_USER_MESSAGE =
  "请先读取全部选定技能正文，再调用 write_subagent_draft 提交名称、能力说明和系统提示词。";

const OUTPUT_MODE_RULES = {
  write: [
    "用户已确认：该子智能体应通过写入 / 替换工具直接修改工作区文档。",
    "「输出与交接」一节必须明确要求：先读后写、正文只能经工具落盘、交接摘要只说明改了什么与是否已产生待审阅变更，禁止用摘要代替写入。",
  ],
  handoff: [
    "用户已确认：该子智能体只把结论、问题清单或要点交回主智能体，不要直接改文档。",
    "「输出与交接」一节必须明确要求：可读工具可用于核对；不要调用写入 / 替换工具；交接摘要给出主智能体可继续处理的结论与要点，不要整段粘贴文件原文。",
  ],
} as const;

const METHOD = [
  "【技能内容保真】",
  "- 技能的主体内容（方法、步骤、标准、约束和禁忌）必须保持原意与原有措辞，不得概括、扩写、删减、改写或增添。",
  "- 除「输出与交接」一节外，只允许规范格式（标题层级、编号、列表、空行）。",
  "",
  "【systemPrompt 结构】",
  "1. 开头用一两句话说明身份与任务，形如「你是……子智能体，负责……」，只依据技能的标题与用途。",
  "2. 每项选定技能单独成节，标题为“## 技能：技能标题”，内容是该技能自身的内容；按选定顺序排列，不得合并或改写。",
  "3. 最后一节固定为“## 输出与交接”，这是唯一需要改写的部分：汇集技能中关于输出格式、交付物、交接和回复用户的要求，使其符合已确认的产出方式和子智能体的实际职责（它不直接面对用户，结果交回主智能体或写入文档）；技能没有相关内容时，只写产出方式的要求。",
  "",
  "工作流程：",
  "1. 先用 read_authoring_skill 读取全部选定技能（可以重复读取）。",
  "2. 按上述结构组织系统提示词：保留技能原文，只改写「输出与交接」。",
  "3. 把技能完整写入提示词，因为子智能体运行时没有 load_skill。",
  `4. systemPrompt 不得超过 ${SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH} 字。放不下时只压缩重复内容和格式，不得丢弃任何要求，并在最终回复中告诉用户压缩了哪些技能。`,
  "5. 名称要简短，且不与已有子智能体重名；能力说明写给主智能体看，说明何时应当委派。",
  "6. 完成后调用 write_subagent_draft 提交名称、能力说明和系统提示词；可以再次调用以覆盖草稿。",
  "7. 写入成功后，简短告诉用户草稿已就绪，等待在界面中确认。",
];

export function subagentAuthoringSystemPrompt(context: SubagentAuthoringRuntimeContext): string {
  return [
    LIBRARY_BASE_SYSTEM_PROMPT,
    "【当前任务：技能转子智能体】",
    renderSubagentAuthoringSystemPrompt(context),
    "【Quillmere 技能转子智能体工具边界】",
    "只能使用本轮列出的技能读取与草稿写入工具。write_subagent_draft 只更新预览区，不会写入智能体团队；正式加入必须等待用户在界面中确认。",
  ].join("\n\n");
}

/** The part of the system prompt that describes this task. */
function renderSubagentAuthoringSystemPrompt({
  parentAgentId,
  parentAgentLabel,
  outputMode,
  skills,
  existingSubagentNames: names,
}: SubagentAuthoringRuntimeContext): string {
  return [
    "你是 Quillmere 的「技能转子智能体」助手。根据用户选定的技能正文，为当前主智能体生成一份可保存的子智能体草稿。",
    "",
    `【目标主智能体】${parentAgentLabel}（${parentAgentId}）`,
    `【用户确认的产出方式】${SUBAGENT_AUTHORING_OUTPUT_MODE_LABELS[outputMode]}`,
    ...OUTPUT_MODE_RULES[outputMode],
    "",
    "【可选技能】",
    ...skills.map(
      ({ id, libraryTitle, title }, at) => `${at + 1}. id=${id} · ${libraryTitle} · ${title}`,
    ),
    "",
    "【当前同队已有子智能体名称】",
    names.map((name) => `- ${name}`).join("\n") || "（当前主智能体下还没有其它子智能体）",
    "",
    ...METHOD,
  ].join("\n");
}
