import { type AgentToolKind, agentToolTraits, isWebToolName } from "@/domain/agent/tools/names";
import type { ToolStatus } from "./tool-status";
import { webToolLabel } from "./web-tools";

export type ToolKind = "write" | "read" | "resource" | "other";

const SHOWN_KINDS: Record<AgentToolKind, ToolKind> = {
  read: "read",
  web: "read",
  write: "write",
  material: "resource",
  skill: "resource",
  "library-read": "other",
  "library-write": "other",
  other: "other",
};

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

/**
 * How a changing tool begins its result when it refuses. To the loop that is a success, and a stored
 * call has no other field for it, so these words are the token.
 */
const REFUSAL = /^\s*(?:(未(?:修改|写入|覆盖|替换|创建|删除))[:：]|未找到)/;

interface EndedCall {
  readonly status: ToolStatus;
  readonly resultSummary: string;
}

/** Whether a changing tool has failed or refused. */
export function madeNoChange({ status, resultSummary }: EndedCall): boolean {
  return status === "failed" || REFUSAL.test(resultSummary);
}

export function toolKind(toolName: string): ToolKind {
  return SHOWN_KINDS[agentToolTraits(toolName).kind];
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
    const refusal = status === "succeeded" && REFUSAL.exec(resultSummary)?.[1];
    return refusal || (toolName === "create" ? CREATE_LABELS : CHANGE_LABELS)[status];
  }
  const { label: name = toolName } = agentToolTraits(toolName);
  if (status === "failed") return `执行 ${name} 时出错`;
  if (status === "cancelled") return `${name}已停止`;
  if (kind === "read") return status === "running" ? "正在读取文件" : "已读取文件";
  return status === "running" ? `正在执行 ${name}` : `已执行 ${name}`;
}

export function toolActivityLabel(toolName: string): string {
  const { activity } = agentToolTraits(toolName);
  if (activity) return activity;
  // The tools of the libraries, such as "read_skill_entry".
  if (toolName.startsWith("read_")) return "读取资料";
  if (/^(list|search)_/.test(toolName)) return "查询资料";
  return /^(create|edit)_/.test(toolName) ? "修改资料" : "执行工具";
}
