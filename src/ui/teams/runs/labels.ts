/*
 * Turns the status and data of a child run into the words, icon and colour of its card. Most
 * statuses map straight through a table; a running one is worded by looking at its events.
 * Functions that may have nothing to say return undefined, so the caller can leave the line out.
 */
import type { IconName } from "@/ui/kit/controls/app-icon";
import { formatCount } from "@/ui/models/usage/format";
import type { ThemeColors } from "@/ui/theme/design-tokens";
import { type SubagentChildRun, type SubagentStatus, subagentModel } from "./child-run";

/**
 * "running" is absent because its text depends on the events; `subagentStatusLabel` handles it
 * before looking here.
 */
const SUBAGENT_STATUS_LABELS = {
  queued: "排队中",
  completed: "已完成",
  failed: "失败",
  cancelled: "已中止",
  skipped: "已跳过",
} as const;

export const SUBAGENT_STATUS_ICONS: Readonly<Record<SubagentStatus, IconName>> = {
  queued: "history",
  running: "sync",
  completed: "check",
  failed: "alert",
  cancelled: "stop",
  skipped: "chevron-right",
};

export function subagentStatusColor(status: SubagentStatus, colors: ThemeColors): string {
  if (status === "failed") return colors.danger;
  if (status === "completed") return colors.success;
  // Queued, cancelled and skipped share the muted colour.
  return status === "running" ? colors.primary : colors.muted;
}

export function subagentStatusLabel(run: SubagentChildRun, status: SubagentStatus): string {
  return status === "running" ? subagentPhaseLabel(run.events) : SUBAGENT_STATUS_LABELS[status];
}

function subagentPhaseLabel(events: SubagentChildRun["events"]): string {
  // Text, thinking or a tool call counts as work; a bare "started" event does not.
  const hasBegun = events.some(({ activity }) => "delta" in activity || "toolCallId" in activity);
  return hasBegun ? "子智能体执行中" : "安排任务中";
}

export function subagentModelLine(run: SubagentChildRun): string | undefined {
  const model = subagentModel(run);
  // Until the run reports a model, the label from the plan stands in, if there is one.
  if (!model) return run.planned?.modelLabel;
  return `${model.label} · ${model.thinkingLevel === "off" ? "不思考" : model.thinkingLevel}`;
}

export function tokensLabel(tokens: number): string {
  return `${formatCount(tokens)} tokens`;
}

export function waitingLabel(keys: readonly string[]): string | undefined {
  // The keys t2 and t1 give "等待 t2、t1".
  return keys.length > 0 ? `等待 ${keys.join("、")}` : undefined;
}

/** How screen readers name a card. */
export function cardTitle(keyLabel: string | undefined, name: string): string {
  return keyLabel ? `${keyLabel} ${name}` : name;
}
