/*
 * Checks the spoken usage label from the measurement to the finished wording, with no model, an
 * unknown window, normal use and use beyond the limit.
 */
import { expect, test } from "vitest";
import { measureContextUsage } from "@/domain/models/context-usage";
import { modelConfig } from "../../../../tests/support/models/configs";
import { contextUsageAccessibilityLabel } from "./labels";

const known = modelConfig("a", { contextWindow: 200_000 });

// 50,000 of 200,000 is 25%. 220,000 is 110%, where the remainder stops at 0%. A count of 0 stands
// for no reading.
test.each([
  [undefined, 0, "尚未选择模型"],
  [modelConfig("unknown"), 0, "等待实际用量，最大上下文：272,000 tokens，上下文上限未知"],
  [known, 50_000, "已使用 25%（剩余 75%），50,000 / 200,000 tokens"],
  [known, 220_000, "已使用 110%（剩余 0%），220,000 / 200,000 tokens，已超过上下文上限"],
])("the usage is spoken in full (%#)", (model, tokens, label) => {
  const reading = tokens > 0 ? ({ tokens, source: "measured" } as const) : undefined;
  const usage = measureContextUsage({ model, budgetTokens: 160_000, reading });
  expect(contextUsageAccessibilityLabel(usage)).toBe(`上下文占用，${label}`);
});
