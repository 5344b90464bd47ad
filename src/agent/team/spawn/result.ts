/*
 * Turns the settled tasks of one call into the text for the calling agent. A lone task gives its
 * bare summary; a batch gives a line of totals and then a labelled block for each task, cut to an
 * equal share of a common budget.
 */
import { textStart } from "@/domain/core/text/cut-text";
import type { SubagentOutcome } from "@/domain/teams/subagent-call";
import type { SettledSubagentTask } from "./scheduler";

/** Shared between the summaries of a batch, which all go into the calling agent's context. */
const BATCH_BUDGET = 40_000;
const SUMMARY_MIN_BUDGET = 600;

const STATUS_LABELS = { completed: "已完成", error: "失败", aborted: "已中止", skipped: "已跳过" };

export function formatSpawnResult(settled: readonly SettledSubagentTask[]): string {
  const [first] = settled;
  if (first && settled.length === 1) return first.outcome.summary;
  // Ten tasks get 4000 characters each, sixty get 666. From 67 tasks up the minimum of 600 would
  // take over.
  const budget = Math.max(SUMMARY_MIN_BUDGET, Math.floor(BATCH_BUDGET / settled.length));
  const count = (status: SubagentOutcome["status"]) =>
    settled.filter(({ outcome }) => outcome.status === status).length;
  return [
    `子智能体任务已全部结束：共 ${settled.length} 个，完成 ${count("completed")} 个，失败 ${count("error")} 个，中止 ${count("aborted")} 个，跳过 ${count("skipped")} 个。`,
    ...settled.map(({ task, outcome: { status, summary } }) => {
      const shown = summary.length > budget ? `${textStart(summary, budget)}…（已截断）` : summary;
      return `【${task.key}｜${task.entry.definition.name}｜${STATUS_LABELS[status]}】\n${shown}`;
    }),
  ].join("\n\n");
}
