/*
 * Checks the summary text for no custom model, for several, and for one that is the default.
 */
import { expect, test } from "vitest";
import { modelConfig, settingsWith } from "../../../tests/support/models/configs";
import { customModelsSummary } from "./custom-models";

const FREE = modelConfig("quillmere-free-a", {
  managed: { source: "free", enabled: true, available: true },
});

// In the second case the managed model is left out of the count, so three configurations give "2
// 个模型".
test.each([
  [settingsWith(FREE), "未配置"],
  [settingsWith(FREE, modelConfig("a"), modelConfig("b")), "2 个模型"],
  [settingsWith(modelConfig("a", { label: "主力" }), FREE), "主力"],
])("the overview names the default model, unless it is a managed one (%#)", (settings, summary) => {
  expect(customModelsSummary(settings)).toBe(summary);
});
