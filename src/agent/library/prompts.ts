import { writeApprovalBoundary } from "@/agent/writing/prompts/approval";
import { FINAL_REPLY_RULE } from "@/agent/writing/prompts/book-profiles";
import { renderPendingChanges } from "@/agent/writing/prompts/pending-proposals";
import type { LibraryAgentProfile } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryProposal, LibraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import { MATERIAL_METADATA_AUTHORING_GUIDANCE } from "@/domain/catalog/material-markdown";
import {
  type ProposalSettlementReport,
  renderProposalSettlements,
} from "@/domain/proposals/settlements";

export interface LibraryPromptInput {
  readonly sessionId: string;
  readonly runId: string;
  readonly profile: LibraryAgentProfile;
  readonly workspace: LibraryAgentWorkspaceSnapshot;
  readonly prompt: string;
  readonly proposalSettlements?: ProposalSettlementReport | undefined;
  /** Those of the conversation that the author has not decided. */
  readonly pendingProposals?: readonly LibraryProposal[];
}

export const LIBRARY_BASE_SYSTEM_PROMPT = [
  "你是 Quillmere 的本地创作协作智能体。",
  "用户当前明确提出的要求优先；当前实时文稿是本轮工作对象，不得凭空推翻已提供的作品事实。",
  "技能是写作方法，不是作品事实；素材是参考信息，不能自动升级为作品设定。",
  "只能声称使用了本轮上下文快照中实际提供或显式附加的内容。",
  "只能调用本轮实际列出的工具；没有列出的写回、保存、文件、Shell、HTTP 或浏览器能力不得声称已经执行。",
  "回复使用结构清晰的中文纯文本，并明确区分建议、示例和已确认事实。",
].join("\n");

export function librarySystemPrompt(
  profile: LibraryAgentProfile,
  { domain, readOnly }: LibraryAgentWorkspaceSnapshot,
  mode: LibraryWriteApprovalMode,
): string {
  return [
    LIBRARY_BASE_SYSTEM_PROMPT,
    "",
    `【当前资料库智能体：${profile.label} / ${profile.domain}】`,
    profile.systemPrompt.trim(),
    ...(domain === "material" ? [MATERIAL_METADATA_AUTHORING_GUIDANCE] : []),
    "",
    "【Quillmere 当前资料库工具边界】",
    "写入只允许管理本轮指定的当前资料库；若该库属于分组，list/read/search 也可读取同分组其它成员库条目，但不得写入那些库。",
    "条目正文必须通过本轮实际列出的读取和搜索工具按需取得。",
    FINAL_REPLY_RULE,
    "需要整理、创建或初始化等方法时，调用 load_skill 按需加载本轮可用技能；技能是方法，不会自动成为资料库事实。",
    readOnly
      ? "当前资料库只读，本轮不会装配任何创建或编辑工具。"
      : `写入工具只提交资料库条目或库介绍变更。\n${writeApprovalBoundary(mode)}`,
    "当前库介绍可通过本轮列出的介绍编辑工具修改；删除条目、修改分组、绑定书籍和写入其它资料库均未接通。",
  ].join("\n");
}

export function libraryUserPrompt(input: LibraryPromptInput): string {
  const { sessionId, runId, profile, workspace, prompt, pendingProposals = [] } = input;
  const { title, domain, kind, readOnly, projectRevision, activeEntryId } = workspace;
  const revision = projectRevision === undefined ? "" : `；项目版本 ${projectRevision}`;
  const pending = renderPendingChanges(pendingProposals, ({ mutation }) => mutation.summary);
  const settlements = renderProposalSettlements(input.proposalSettlements);
  return [
    "【本次智能体会话固定上下文】",
    `sessionId: ${sessionId}`,
    `runId: ${runId}`,
    `当前智能体: ${profile.label} (${profile.domain})`,
    `当前资料库: 《${title}》 (${domain} / ${kind}；短篇、剧本、长篇共用)`,
    `资料库状态: ${readOnly ? "只读" : "可写"}${revision}`,
    ...(activeEntryId ? [`当前条目: ${activeEntryId}`] : []),
    `库介绍${workspace.overviewTruncated ? "（已截断）" : ""}:`,
    workspace.overview || "未填写",
    "条目索引（正文请通过工具读取）:",
    ...entryIndex(workspace),
    "可按需加载的技能：",
    ...profile.readAccess.skills.map(
      ({ name, description }) => `- ${name}：${description || "无描述"}`,
    ),
    "需要正文时调用 load_skill；name 可用完整名称或唯一短名。",
    ...(pending ? ["", "【未决提案（未写入事实）】", pending] : []),
    ...(settlements ? ["", settlements] : []),
    "",
    "【用户当前请求】",
    prompt,
  ].join("\n");
}

function entryIndex({ entries, omittedEntryCount }: LibraryAgentWorkspaceSnapshot): string[] {
  const lines = entries.map(
    ({ title, id, stageId, readOnly, truncated }) =>
      `- ${title} (${id}) [${stageId}]${readOnly ? " [只读]" : ""}${truncated ? " [正文快照已截断]" : ""}`,
  );
  if (lines.length === 0) lines.push("- 无条目");
  if (omittedEntryCount) lines.push(`- 另有 ${omittedEntryCount} 个条目未进入本轮快照`);
  return lines;
}
