/*
 * Turns a usage measurement into the texts that are shown and spoken for it. The functions keep no
 * state, and several return null when they have nothing to say, which callers must leave out. The
 * spoken label is built from the status and token labels, so a change to either is also heard.
 */
import { formatContextPercentage, formatContextTokens } from "@/domain/models/context-format";
import type { ContextUsageMeasurement } from "@/domain/models/context-usage";

export function contextUsageStatusLabel(usage: ContextUsageMeasurement): string {
  if (usage.state === "no-model") return "尚未选择模型";
  // A model that has no reading yet still has a window, so the token label can name the maximum
  // while this one says that usage is awaited.
  if (!("usedTokens" in usage)) return "等待实际用量";
  const used = formatContextPercentage(usage.usedPercentage);
  return `已使用 ${used}（剩余 ${formatContextPercentage(usage.remainingPercentage)}）`;
}

export function contextUsageTokenLabel(usage: ContextUsageMeasurement): string | null {
  if (usage.state === "no-model") return null;
  const limit = `${formatContextTokens(usage.contextWindow)} tokens`;
  return "usedTokens" in usage
    ? `${formatContextTokens(usage.usedTokens)} / ${limit}`
    : `最大上下文：${limit}`;
}

export function contextUsageSourceLabel(usage: ContextUsageMeasurement): string | null {
  if (!("source" in usage)) return null;
  return usage.source === "compaction"
    ? "数值来源：压缩后估算"
    : "数值来源：最近一次请求的实测用量";
}

export function contextUsageWindowNote(usage: ContextUsageMeasurement): string | null {
  if (!isWindowEstimated(usage)) return null;
  const estimate = formatContextTokens(usage.contextWindow);
  return `上下文上限未知，按 ${estimate} 估算。可在模型的「高级配置」中填写上下文窗口。`;
}

export function contextUsageOverLimitNote(usage: ContextUsageMeasurement): string | null {
  return usage.state === "over-limit" ? "最近一次请求已超过模型的上下文上限。" : null;
}

export function contextUsageAccessibilityLabel(usage: ContextUsageMeasurement): string {
  // Parts that don't apply are false or null and are dropped before joining, so no stray commas
  // are spoken.
  return [
    "上下文占用",
    contextUsageStatusLabel(usage),
    contextUsageTokenLabel(usage),
    usage.state === "over-limit" && "已超过上下文上限",
    isWindowEstimated(usage) && "上下文上限未知",
  ]
    .filter(Boolean)
    .join("，");
}

/**
 * Without a model there is no window to estimate, so that state is ruled out first.
 */
function isWindowEstimated({ state, windowKnown }: ContextUsageMeasurement): boolean {
  return state !== "no-model" && !windowKnown;
}
