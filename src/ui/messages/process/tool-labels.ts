import { isWebToolName } from "@/domain/agent/tools/names";
import type { ToolStatus } from "./tool-status";
import { webToolLabel } from "./web-tools";

export type ToolKind = "write" | "read" | "resource" | "other";

interface ToolTexts {
  readonly kind: ToolKind;
  readonly name?: string;
  /** What a running work group says while this tool is its last. */
  readonly activity: string;
}

const TOOLS = new Map<string, ToolTexts>([
  ["read", { kind: "read", name: "读取对象正文", activity: "读取文件" }],
  ["list", { kind: "read", name: "列出范围细节", activity: "列出范围" }],
  ["web_search", { kind: "read", activity: "联网搜索" }],
  ["web_fetch", { kind: "read", activity: "读取网页" }],
  ["create", { kind: "write", activity: "创建文件" }],
  ["edit", { kind: "write", activity: "修改内容" }],
  ["delete", { kind: "write", activity: "删除对象" }],
  ["propose_continuity_commit", { kind: "write", activity: "提交连续性" }],
  [
    "query_linked_material_entries",
    { kind: "resource", name: "查询关联素材", activity: "查询素材" },
  ],
  ["load_skill", { kind: "resource", name: "加载技能", activity: "加载技能" }],
  ["ask_user_question", { kind: "other", name: "询问用户", activity: "询问用户" }],
]);

const CREATE_LABELS: Record<ToolStatus, string> = {
  running: "正在创建文件",
  succeeded: "文件创建变更已生成",
  failed: "创建文件失败",
  cancelled: "创建文件已停止",
};

const CHANGE_LABELS: Record<ToolStatus, string> = {
  running: "正在修改",
  succeeded: "修改结果已生成",
  failed: "修改失败",
  cancelled: "修改已停止",
};

/** How a write tool begins its result when it succeeded without proposing anything. */
const NOTHING_WRITTEN = /^\s*(未修改|未写入|未覆盖|未替换)[:：]/;

export function toolKind(toolName: string): ToolKind {
  return TOOLS.get(toolName)?.kind ?? "other";
}

export function processToolLabel(
  toolName: string,
  status: ToolStatus,
  resultSummary = "",
  inputSummary = "",
): string {
  if (isWebToolName(toolName)) return webToolLabel(toolName, status, resultSummary, inputSummary);
  const kind = toolKind(toolName);
  if (kind === "write") {
    const refusal = status === "succeeded" && NOTHING_WRITTEN.exec(resultSummary)?.[1];
    return refusal || (toolName === "create" ? CREATE_LABELS : CHANGE_LABELS)[status];
  }
  const name = TOOLS.get(toolName)?.name ?? toolName;
  if (status === "failed") return `执行 ${name} 时出错`;
  if (status === "cancelled") return `${name}已停止`;
  if (kind === "read") return status === "running" ? "正在读取文件" : "已读取文件";
  return status === "running" ? `正在执行 ${name}` : `已执行 ${name}`;
}

export function toolActivityLabel(toolName: string): string {
  const known = TOOLS.get(toolName);
  if (known) return known.activity;
  // The tools of the libraries, such as "read_skill_entry".
  if (toolName.startsWith("read_")) return "读取资料";
  if (/^(list|search)_/.test(toolName)) return "查询资料";
  return /^(create|edit)_/.test(toolName) ? "修改资料" : "执行工具";
}
