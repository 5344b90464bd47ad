import type { DocumentSnapshot, WritingAgentRunRequest } from "@/domain/agent/run-request";
import {
  type WritingAgentRuntimeContext,
  writingAgentRuntimeContextSchema,
} from "@/domain/agent/runtime-context";
import type { AgentResourceDescriptorResult } from "@/domain/catalog/resource-descriptors";
import { parse } from "@/domain/core/schema";
import { renderBookContextDirectory } from "./book-snapshot";
import { joinPresent } from "./lines";
import {
  renderLongCharacterDirectory,
  renderLongPlotNavigation,
  renderLongWorldbuildingDirectory,
} from "./long-directories";
import {
  renderLongActiveChapterLine,
  renderLongCurrentResource,
  renderLongCurrentStageSection,
  renderLongPlotFocus,
} from "./long-focus";
import { renderPendingProposals } from "./pending-proposals";
import { renderMaterialContext, renderResources, skillDescriptionLine } from "./resources";

/** The work's snapshot, the outcome of earlier proposals, and last the author's request. */
export function renderWritingAgentUserMessage(
  runtimeContext: WritingAgentRuntimeContext,
  prompt: string,
  settlements = "",
): string {
  const context = parse(writingAgentRuntimeContextSchema, runtimeContext);
  const { workspaceType, directory } = context;
  if (workspaceType === "long") return renderLongRuntimeUserMessage(context, prompt, settlements);
  if (directory.kind !== "book") {
    throw new Error("Book directory renderer received a long-form snapshot.");
  }
  return [
    "## 本轮作品上下文",
    `作品：${context.title}｜类型：${workspaceType}｜题材：${context.genre}`,
    `结构 revision：${context.structureRevision.value}`,
    `资源绑定 revision：${context.resourceBindingsRevision.value}`,
    "### 本作品 AGENTS.md",
    context.agentsMd,
    "### 轻量目录与当前焦点",
    renderBookContextDirectory(directory, context.activeTarget, workspaceType),
    renderMaterialContext(context.materialResources, workspaceType),
    renderResources("当前可读技能 descriptor", context.skillResources),
    "### 未决提案（未写入事实）",
    renderPendingProposals(context.pendingProposals) || "无。",
    ...(settlements ? [settlements] : []),
    "## 用户本轮请求",
    prompt,
  ].join("\n\n");
}

/** A novel is too large to show: the model gets its directories, and the tools for the rest. */
export function renderLongRuntimeUserMessage(
  context: WritingAgentRuntimeContext,
  prompt: string,
  settlements = "",
): string {
  const { directory, activeTarget } = context;
  if (directory.kind !== "long") {
    throw new Error("Long user message requires a long-form directory snapshot.");
  }
  const agentsMd = context.agentsMd.trim();
  const pending = renderPendingProposals(context.pendingProposals);
  return joinPresent([
    "【本次智能体会话固定上下文】",
    `长篇作品: 《${context.title}》`,
    agentsMd && `【长篇上下文（AGENTS.md）】\n${agentsMd}`,
    "【世界观条目列表（发送时快照）】",
    renderLongWorldbuildingDirectory(directory.worldbuilding),
    "【人物设计列表（发送时快照）】",
    renderLongCharacterDirectory(directory),
    CHARACTER_TYPE_RULE,
    "【长篇结构导航（发送时快照；条目正文与最新内容请通过工具读取）】",
    renderLongPlotNavigation(directory),
    renderLongListScopeGuide(),
    renderLongPlotFocus(directory, activeTarget),
    renderLongCurrentStageSection(directory, activeTarget),
    renderLongActiveChapterLine(directory),
    "当前智能体: 长篇智能体",
    renderLongCurrentResource(directory, activeTarget),
    skillSection(context.skillResources),
    renderMaterialContext(context.materialResources, "long"),
    pending && `【未决提案（未写入事实）】\n${pending}`,
    settlements,
    "【用户消息与上传附件】",
    prompt,
  ]);
}

const CHARACTER_TYPE_RULE =
  "新建人物或调整人物类型，只能使用以上目录中的 type_id。" +
  "移动已有人物使用 edit(id=<人物 id>, meta={type_id:<目标类型 id>}, summary=<说明>)，只改人物信息时不必传 document。" +
  "人物类型的新增、改名和删除只能由用户在结构管理中完成。" +
  "某一类型的完整名单用 list（stage=character, scope_id=<type_id>）查询。";

function renderLongListScopeGuide(): string {
  return [
    "【list 范围规则】",
    "list 必须同时提供 stage 和 scope_id，只返回该范围的二层目录，不能查询阶段的最上层。",
    "合法容器：worldbuilding 用分类 id；character 用人物类型 id；plot 用 book_line、volume_、arc_、chapter_、event_ 或 foreshadow_；draft 用 volume_ 或 arc_；continuity 用 volume_、chapter_ 或 character_。",
    "叶子不要 list，直接 read：worlditem_、storyplot_、connection_、placement_、beat_ 和 character_overview；人物卡和章卡的正文同样用 read。上一次 list 返回的 id 并不都是合法的 scope_id。",
    "continuity 不接受 arc_，也不接受 book_line；查看某一章的连续性使用 list(stage=continuity, scope_id=<chapter_id>)。",
    "切换章卡的主剧情点使用 edit(id=<chapter_id>, meta={primary_arc_id:<同卷 arc_id>}, summary=<说明>)，解除关联传 primary_arc_id:null；只改章卡信息时可省略 document。改绑不会改变章节顺序，并会形成带有关联影响预览的提案。",
  ].join("\n");
}

function skillSection({ items }: AgentResourceDescriptorResult): string {
  const skills = items.filter(({ available }) => available);
  if (skills.length === 0) return "可按需加载的技能: 无";
  return joinPresent([
    "可按需加载的技能：",
    ...skills.flatMap((skill) => [
      `- ${skill.title} [${skill.kind}]（id=${skill.entryId}）`,
      skillDescriptionLine(skill),
    ]),
    "技能正文用 load_skill 加载；name 优先传完整标题，也可以用条目标题的短名或库名，但必须恰好命中一个技能。",
  ]);
}

/** For a run that has no snapshot of a work. */
export function renderFallbackUserMessage(
  { workspace, prompt }: Pick<WritingAgentRunRequest, "workspace" | "prompt">,
  agentsMd: string,
  diagnostics: readonly string[],
  settlements: string,
): string {
  return joinPresent(
    [
      "## 本轮作品上下文",
      workspace ? `类型：${workspace.workspaceType}` : "未绑定作品工作区：本轮没有项目领域工具。",
      "### 本作品 AGENTS.md",
      agentsMd,
      diagnostics.length > 0 && ["### 诊断", ...diagnostics.map((text) => `- ${text}`)].join("\n"),
      settlements,
      "## 用户本轮请求",
      prompt,
    ],
    "\n\n",
  );
}

/** For a run without tools, which could not read the open document by itself. */
export function appendActiveDocument(message: string, document: DocumentSnapshot): string {
  const note = document.truncated
    ? `正文原长 ${document.originalLength} 字，以下内容已截断，只能作为背景参考，不能作为覆盖证据。`
    : "以下是本轮固定的活动文档快照。";
  return [message, "## 活动文档快照", note, document.content].join("\n\n");
}
