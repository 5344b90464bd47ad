/*
 * Formats the text that the list renderers share: a scope header, counted groups of items and a
 * closing hint on what to call next. nextStepLine adds the final full stop, so callers pass their
 * advice without one.
 */
import type { LongStage } from "@/domain/agent/tools/long-vocabulary";

const LONG_LIST_STAGE_LABELS: Readonly<Record<LongStage, string>> = {
  worldbuilding: "世界观",
  character: "人物",
  plot: "剧情",
  draft: "正文",
  continuity: "连续性",
};

export interface Titled {
  readonly id: string;
  readonly title: string;
}

/** Facts that are not set are left out. */
type Fact = string | false | null | undefined;

export function listScopeHeader(stage: LongStage, { id, title }: Titled): string {
  return `范围：${LONG_LIST_STAGE_LABELS[stage]} / ${title}（${id}）`;
}

/** The count, then one item line for each entry. */
export function groupLines<T>(
  unit: string,
  entries: readonly T[],
  textOf: (entry: T) => string,
): readonly string[] {
  // The leading dash and space are what renderLongList counts as an item, so the count line must
  // not start with them.
  return [`共 ${entries.length} ${unit}：`, ...entries.map((entry) => `- ${textOf(entry)}`)];
}

export function itemText({ id, title }: Titled, facts: readonly Fact[] = []): string {
  const known = facts.filter(Boolean).join("；");
  return known ? `${id} ${title}（${known}）` : `${id} ${title}`;
}

export function nextStepLine(advice: string): string {
  return `下一步：${advice}。`;
}

export function nextReadLine(call: string): string {
  return nextStepLine(`需要正文时使用 ${call}`);
}

export function sortedThenById<K extends string, T extends { id: string } & Record<K, number>>(
  entries: readonly T[],
  by: K,
): readonly T[] {
  // Equal numbers fall back to the id under a fixed locale, so ties depend neither on input order
  // nor on the machine's language.
  return entries.toSorted((a, b) => a[by] - b[by] || a.id.localeCompare(b.id, "en"));
}
