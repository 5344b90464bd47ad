/*
 * Prepares the choices and texts of the context settings as plain values, without reading the
 * store. Both option lists end in withCurrent, which makes sure that the stored value can be shown
 * even if it would not be offered otherwise. The other two functions word the budget, one for a
 * given model and one as a short summary.
 */
import { modelWorkingBudget } from "@/domain/models/context-budget";
import { formatContextTokens } from "@/domain/models/context-format";
import { isModelReady } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";

/** The select's value for "no summary model of its own"; it is never stored. */
export const FOLLOW_CONVERSATION_MODEL = "";

const CONTEXT_BUDGET_PRESETS = [
  { value: 64_000, label: "6.4 万 tokens（省钱，适合短会话）" },
  { value: 128_000, label: "12.8 万 tokens" },
  { value: 160_000, label: "16 万 tokens（推荐）" },
  { value: 256_000, label: "25.6 万 tokens" },
  { value: 400_000, label: "40 万 tokens" },
  { value: 1_000_000, label: "100 万 tokens（以模型上限为准）" },
] as const;

interface Option {
  readonly value: string;
  readonly label: string;
}

/** The presets, and the stored budget when it is none of them. */
export function contextBudgetOptions(budgetTokens: number): readonly Option[] {
  // Select values are strings, so the numbers are converted here, and the receiver has to turn the
  // choice back into a number.
  const presets = CONTEXT_BUDGET_PRESETS.map(({ value, label }) => ({ value: `${value}`, label }));
  return withCurrent(presets, {
    value: `${budgetTokens}`,
    label: `${formatContextTokens(budgetTokens)} tokens`,
  });
}

/** The models that could write a summary now, and the stored one when it could not. */
export function summaryModelOptions(
  models: readonly CustomModelConfig[],
  credentialConfiguredByModelId: Readonly<Record<string, boolean>>,
  summaryModelId = FOLLOW_CONVERSATION_MODEL,
): readonly Option[] {
  // A model without an entry in the record counts as having no credential.
  const ready = models
    .filter((model) => isModelReady(model, credentialConfiguredByModelId[model.id] === true))
    .map(({ id, label }) => ({ value: id, label }));
  // Searched among all models, not just the ready ones, to tell an unusable model from a deleted
  // one. The label made from it is used only if withCurrent finds no option with that id.
  const stored = models.find(({ id }) => id === summaryModelId);
  return withCurrent([{ value: FOLLOW_CONVERSATION_MODEL, label: "跟随当前对话模型" }, ...ready], {
    value: summaryModelId,
    label: stored ? `${stored.label}（不可用，将跟随对话模型）` : "已删除的模型（将跟随对话模型）",
  });
}

/**
 * Compares by value alone, so a preset keeps its own label and no value appears twice.
 */
function withCurrent(options: readonly Option[], current: Option): readonly Option[] {
  return options.some(({ value }) => value === current.value) ? options : [...options, current];
}

export function effectiveBudgetNote(
  model: CustomModelConfig | undefined,
  budgetTokens: number,
): string | null {
  // Without a model there is no window to measure against; the caller chooses the text for null.
  if (!model) return null;
  const working = modelWorkingBudget(model, budgetTokens);
  const reason = working < budgetTokens ? "（受该模型上下文窗口限制）" : "";
  return `当前默认模型「${model.label}」实际生效 ${formatContextTokens(working)} tokens${reason}。`;
}

export function contextSettingsSummary(enabled: boolean, budgetTokens: number): string {
  // Multiples of 1,000 from 10,000 up have at most one decimal in 万: 64,000 gives "6.4 万". Others,
  // such as 16,500 or 9,000, are written out in full so that nothing is rounded away.
  const isRound = budgetTokens >= 10_000 && budgetTokens % 1000 === 0;
  const amount = isRound ? `${budgetTokens / 10_000} 万` : formatContextTokens(budgetTokens);
  return `${enabled ? "自动" : "手动"} · ${amount}`;
}
