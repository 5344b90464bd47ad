/*
 * Builds the Chinese wording for draws: candidate names, the count, the status, the reason behind
 * a choice and the texts around the picker. The functions hold no state and work from their
 * arguments alone. The candidate name is the shared piece: the status of an adopted draw and the
 * title that explains the choice both reach it through one helper, so the two agree on the number.
 */
import type { AgentQuestionDraw } from "@/domain/agent/questions/questions";
import { codePointCount } from "@/domain/core/text/code-points";
import { formatCount } from "@/ui/models/usage/format";
import type { ParentStatus, SubagentStatus } from "@/ui/teams/runs/child-run";
import { type DrawGroup, type DrawState, finishedDrawCount } from "./group";

const OPEN_PHASE_LABELS = { selecting: "等待选择", evaluating: "评估中", failed: "失败" } as const;

/** By the candidate's position in its draw, so the labels of a question may have gaps. */
export function drawCandidateLabel(index: number): string {
  // The index counts from zero, so index 0 reads 候选 1.
  return `候选 ${index + 1}`;
}

export function drawCountLabel(count: number): string {
  return `抽卡×${count}`;
}

/**
 * The order of the checks decides: an adopted or rejected draw keeps that label even when the
 * status is cancelled, while an open phase gives way to 已停止. Without a state the label shows
 * progress, so two finished of three reads 抽卡中 2/3.
 */
export function drawStatusLabel(
  group: DrawGroup,
  status: SubagentStatus,
  parentStatus: ParentStatus,
): string {
  const { state, count } = group;
  if (state?.phase === "selected") return `已采用${selectedLabel(state)}`;
  if (state?.phase === "rejected") return "未采用";
  if (status === "cancelled") return "已停止";
  if (state) return OPEN_PHASE_LABELS[state.phase];
  return `抽卡中 ${finishedDrawCount(group, parentStatus)}/${count}`;
}

/** Who chose, or why nobody did. */
export function drawSelectionTitle(state: DrawState | undefined): string | undefined {
  switch (state?.phase) {
    case "selected": {
      const candidate = selectedLabel(state);
      if (state.selectedBy === "only-success") return `只有${candidate} 成功，已直接采用`;
      return `${state.selectedBy === "evaluator" ? "评估助手" : "你"}选择了${candidate}`;
    }
    case "rejected":
      return "你没有采用任何候选，任务已按未完成交回主智能体";
    case "selecting":
      return state.reason ? "评估助手没有完成选择，已改为由你选择" : undefined;
    case "failed":
      return "抽卡没有产生结果";
    default:
      return undefined;
  }
}

/**
 * A state without a selectedIndex counts as index 0 and yields 候选 1.
 */
function selectedLabel({ selectedIndex = 0 }: DrawState): string {
  return drawCandidateLabel(selectedIndex);
}

export function drawNoteLine(note: string): string {
  return `附言：${note}`;
}

export function drawCandidateLengthLabel(text: string): string {
  return `${formatCount(codePointCount(text))} 字`;
}

export function drawPickerSubtitle({ name, taskKey, candidates }: AgentQuestionDraw): string {
  // The filter drops an empty name or key, so no separator is left dangling.
  return [name, taskKey, `${candidates.length} 份候选`].filter(Boolean).join(" · ");
}
