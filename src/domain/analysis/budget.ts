/*
 * Throws a configuration error if a run's stories are too few, too many, repeated, unfit for the
 * preset or too long for the model.
 */
import {
  CONSERVATIVE_TEXT_TOKEN_WEIGHTS,
  estimateTextTokens,
} from "@/domain/conversation/token-estimate";
import { QuillmereError } from "@/domain/core/app-error";
import { areDistinct } from "@/domain/core/lists/distinct";
import { type AnalysisProfile, type AnalysisSource, MAX_ANALYSIS_SOURCES } from "./records";

const RESERVED_TOKENS = 8000;
const USABLE_SHARE = 0.6;

/** Stories are never split or cut to fit: a run that the model can't hold is refused. */
export function assertAnalysisBudget(
  sources: readonly AnalysisSource[],
  profile: AnalysisProfile,
  { contextWindow, maxTokens }: { readonly contextWindow: number; readonly maxTokens: number },
): void {
  const count = sources.length;
  if (count < 1 || count > MAX_ANALYSIS_SOURCES || !areDistinct(sources.map(({ id }) => id))) {
    throw new QuillmereError("configuration", "请选择 1–10 本不同的短篇。");
  }
  // The count is at least 1 by now, so this refuses two or more.
  if (profile.selectionMode === "single" && count !== 1) {
    throw new QuillmereError("configuration", "当前预设仅支持选择一本短篇。");
  }
  // For a window of 128,000 and 8,192 output tokens: 111,808 × 0.6 = 67,084.8, rounded down to
  // 67,084. A window smaller than the reserves gives a negative budget, which refuses every run.
  const budget = Math.floor((contextWindow - maxTokens - RESERVED_TOKENS) * USABLE_SHARE);
  if (tokensOf(profile.systemPrompt) + tokensOf(JSON.stringify(sources)) > budget) {
    throw new QuillmereError(
      "configuration",
      "所选全文超过当前模型上下文，请减少篇数、缩短文本或选择更大上下文的模型。正文不会被拆分或截断。",
    );
  }
}

function tokensOf(text: string): number {
  return estimateTextTokens(text, CONSERVATIVE_TEXT_TOKEN_WEIGHTS);
}
