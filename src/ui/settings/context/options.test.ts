/*
 * Checks that stored settings stay visible in the selects and that budgets are worded correctly.
 */
import { expect, test } from "vitest";
import { modelConfig } from "../../../../tests/support/models/configs";
import {
  contextBudgetOptions,
  contextSettingsSummary,
  effectiveBudgetNote,
  summaryModelOptions,
} from "./options";

// 160,000 is a preset, so the six stay six; 300,000 is not and lands at index 6. 16,500 is no
// multiple of 1,000 and is written out in full.
test("a stored budget that is no preset is offered last", () => {
  expect(contextBudgetOptions(160_000)).toHaveLength(6);
  expect(contextBudgetOptions(300_000)[6]).toEqual({ value: "300000", label: "300,000 tokens" });
  expect(contextSettingsSummary(true, 16_500)).toBe("自动 · 16,500");
});

// Only "ready" has a credential, so the keyless and the deleted model each need an extra option.
test.each([
  [undefined, []],
  ["ready", []],
  ["keyless", ["keyless（不可用，将跟随对话模型）"]],
  ["gone", ["已删除的模型（将跟随对话模型）"]],
])("the stored summary model %s stays chosen", (stored, extra) => {
  const models = [modelConfig("keyless"), modelConfig("ready")];
  const labels = summaryModelOptions(models, { ready: true }, stored).map(({ label }) => label);
  expect(labels).toEqual(["跟随当前对话模型", "ready", ...extra]);
});

test("the note says when the model's window limits the budget", () => {
  const model = modelConfig("小", { contextWindow: 128_000, maxTokens: 16_384 });
  expect(effectiveBudgetNote(model, 160_000)).toBe(
    "当前默认模型「小」实际生效 105,216 tokens（受该模型上下文窗口限制）。",
  );
});
