import { textStart } from "@/domain/core/text/cut-text";
import { DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT } from "@/domain/teams/draw-settings";
import { candidateNumbers, type DrawCandidate, hasVariants } from "./candidate";

export const SELECT_TOOL = "select_candidate";

const EVALUATION_MAX_CHARS = 100_000;

const VARIANT_RULE =
  "- 候选标注的“侧重”是有意安排的差异方向。以原任务为准判断哪一份最合适：方向本身是否适合任务可以作为比较的一部分，但不要因为候选遵循了自己的侧重就判它偏离任务。";

export function drawEvaluatorSystemPrompt(
  ownPrompt: string | undefined,
  candidates: readonly DrawCandidate[],
): string {
  return [
    (ownPrompt ?? DEFAULT_SUBAGENT_DRAW_EVALUATOR_PROMPT).trim(),
    "",
    "【抽卡评估运行边界】",
    "- 你只能看到任务原文和候选结果，看不到作品、素材和主对话。只依据这些内容判断，不要猜测候选之外的信息。",
    `- 你唯一的工具是 ${SELECT_TOOL}。评估结束时必须调用它一次，提交候选编号和理由；只写文字回复不会被采纳。`,
    "- 不要改写、合并或续写候选，你的工作只是选择。",
    "- 标注“已截断”的候选超出了评估长度，只能依据可见部分判断。",
    ...(hasVariants(candidates) ? [VARIANT_RULE] : []),
  ].join("\n");
}

/** How much of each candidate the evaluator is shown: together, half of its context at most. */
export function drawCandidateCharBudget(
  { contextWindow }: { readonly contextWindow: number },
  candidateCount: number,
): number {
  const half = contextWindow > 0 ? Math.floor(contextWindow / 2) : EVALUATION_MAX_CHARS;
  const total = Math.min(EVALUATION_MAX_CHARS, half);
  return Math.max(1, Math.floor(total / Math.max(1, candidateCount)));
}

export function drawEvaluatorTaskMessage(
  task: string,
  candidates: readonly DrawCandidate[],
  budget: number,
): string {
  const variants = hasVariants(candidates) ? "各份候选按不同侧重生成，侧重标在候选标题里。" : "";
  return [
    `【评估任务】请从下面 ${candidates.length} 份候选中选出最好的一份。${variants}读完后必须调用 ${SELECT_TOOL} 提交选择：candidate 填候选编号（${candidateNumbers(candidates)} 之一），reason 写选择理由。调用这个工具是本次评估唯一有效的输出。`,
    `【原任务】\n${task}`,
    ...candidates.map((candidate) => candidateBlock(candidate, budget)),
    `再次提醒：评估结束时必须调用 ${SELECT_TOOL}，否则你的判断不会被采纳。`,
  ].join("\n\n");
}

export function drawEvaluatorReminder(candidates: readonly DrawCandidate[]): string {
  return `你还没有调用 ${SELECT_TOOL}。评估结果只能通过这个工具提交，请现在调用它：candidate 填候选编号（${candidateNumbers(candidates)} 之一），reason 写理由。`;
}

function candidateBlock({ number, variant, summary }: DrawCandidate, budget: number): string {
  const heading = variant ? `【候选 ${number}｜侧重：${variant}】` : `【候选 ${number}】`;
  if (summary.length <= budget) return `${heading}\n${summary}`;
  return `${heading}（已截断，原文共 ${summary.length} 字）\n${textStart(summary, budget)}…`;
}
