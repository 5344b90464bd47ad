import type { AgentApprovalMode, AgentRunSettings } from "@/domain/agent/run-request";
import { thinkingLabel } from "@/domain/models/options";
import type { CustomModelConfig } from "@/domain/models/settings";

export const APPROVAL_MODE_OPTIONS = [
  {
    value: "request-approval",
    label: "请求批准",
    description: "智能体修改或写入正文前，需要由你确认。",
    icon: "user",
  },
  {
    value: "auto",
    label: "替我审批",
    description: "智能体产生写入后立即自动批准，并在后台串行保存。自动审批可能会出错。",
    icon: "check",
  },
] as const;

export function approvalModeOption(mode: AgentApprovalMode) {
  return APPROVAL_MODE_OPTIONS.find(({ value }) => value === mode) ?? APPROVAL_MODE_OPTIONS[0];
}

export function approvalModeLabel(mode: AgentApprovalMode): string {
  return approvalModeOption(mode).label;
}

export function thinkingLevelLabel(level: string): string {
  return level === "off" ? "关闭" : thinkingLabel(level);
}

export function thinkingOptionsForModel({ reasoning, thinkingLevelOptions }: CustomModelConfig) {
  const levels = ["off", ...(reasoning ? thinkingLevelOptions : [])];
  return levels.map((value) => ({ value, label: thinkingLevelLabel(value) }));
}

/** The temperature applies only while the model does not think, so only one of the two is named. */
export function activeModelParameterLabel(settings: AgentRunSettings): string {
  const { thinkingLevel, temperature } = settings;
  return thinkingLevel === "off" ? `温度 ${temperature}` : thinkingLevelLabel(thinkingLevel);
}
