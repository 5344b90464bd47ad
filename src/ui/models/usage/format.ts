/*
 * Supplies labels, number and time formats and bar widths for the usage page.
 */
import type { ModelUsageRecord } from "@/domain/models/usage-records";

/**
 * Ties the keys to the values of a record field, so a value added there fails type checking until
 * it has a label.
 */
type Labels<Field extends "module" | "actor" | "status"> = Readonly<
  Record<ModelUsageRecord[Field], string>
>;

export const MODULE_LABELS: Labels<"module"> = {
  writing: "写作协作",
  "skill-library": "技能库",
  "material-library": "素材库",
  "team-draft": "团队草稿",
  "short-analysis": "短篇拆书",
  "model-test": "连接测试",
};

export const ACTOR_LABELS: Labels<"actor"> = {
  main: "主智能体",
  subagent: "子智能体",
  "connection-test": "连接测试",
};

export const STATUS_LABELS: Labels<"status"> = {
  completed: "完成",
  failed: "失败",
  cancelled: "已停止",
};

/**
 * Created once and reused, as building a formatter costs more than using it.
 */
const COUNT_FORMAT = new Intl.NumberFormat("zh-CN");
/**
 * Keeps the bars of tiny and zero totals visible.
 */
const MIN_BAR_PERCENT = 3;

export function formatCount(count: number): string {
  return COUNT_FORMAT.format(count);
}

/** In local time, as "3月5日 09:07". */
export function formatCallTime(isoTime: string): string {
  const time = new Date(isoTime);
  // Pads to two digits, so 9:07 becomes "09:07"; month and day stay unpadded.
  const clock = [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, "0"));
  return `${time.getMonth() + 1}月${time.getDate()}日 ${clock.join(":")}`;
}

/** Gives each entry the width of its bar in percent, against the largest of them all. */
export function withBarWidths<Entry extends { readonly totals: { readonly total: number } }>(
  entries: readonly Entry[],
): readonly (Entry & { readonly percent: number })[] {
  // Starts from 1, so empty or all-zero input does not lead to a division by zero. Totals of 50
  // and 200 give 25 and 100.
  const largest = entries.reduce((most, { totals }) => Math.max(most, totals.total), 1);
  return entries.map((entry) => ({
    ...entry,
    percent: Math.max(MIN_BAR_PERCENT, (entry.totals.total / largest) * 100),
  }));
}
