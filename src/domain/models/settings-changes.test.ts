import { expect, test } from "vitest";
import { batchOf, modelConfig, settingsWith } from "../../../tests/support/models/configs";
import {
  normalizeModelConfig,
  prepareModelBatch,
  resolveSavedModelLabel,
  withoutModelConfig,
} from "./settings-changes";

test.each([
  [" ", " m ", 2, "m"],
  [" Fast ", "m", 1, "Fast"],
  ["Fast", "m", 2, "Fast（m）"],
  ["长".repeat(130), "m", 1, "长".repeat(120)],
  [`${"长".repeat(119)}😀`, "m", 1, "长".repeat(119)],
])("the saved label, case %#", (label, modelId, count, saved) => {
  expect(resolveSavedModelLabel(label, modelId, count)).toBe(saved);
});

test("a configuration is stored without the blanks, capitals and slashes that were typed", () => {
  const typed = modelConfig("a", {
    label: "",
    modelId: " a ",
    provider: " DeepSeek ",
    baseUrl: " https://api.deepseek.com// ",
  });
  expect(normalizeModelConfig(typed)).toEqual(modelConfig("a"));
});

test("the default is the first model, and moves on when that is deleted", () => {
  const settings = settingsWith(modelConfig("a"), modelConfig("b"));
  const withoutA = withoutModelConfig(settings, "a");
  const defaults = [settings, withoutA, withoutModelConfig(withoutA, "b")].map(
    (s) => s.defaultModelId,
  );
  expect(defaults).toEqual(["a", "b", ""]);
});

test("a batch updates the models that its service has already, and each keeps its own limits", () => {
  const edited = modelConfig("a", { contextWindow: 1000 });
  const elsewhere = modelConfig("c", { api: "openai-responses", maxTokens: 3 });
  const settings = settingsWith(edited, modelConfig("b", { maxTokens: 2 }), elsewhere);
  const template = { ...edited, label: "Fast", contextWindow: 2000 };

  const { modelSettings, changed } = prepareModelBatch(
    settings,
    template,
    batchOf("c", "b", "a", "c"),
  );

  expect(changed.map(({ id }) => id)).toEqual(["new-c", "b", "a"]);
  expect(modelSettings.models).toStrictEqual([
    modelConfig("a", { label: "Fast（a）", contextWindow: 2000 }),
    modelConfig("b", { label: "Fast（b）", maxTokens: 2 }),
    elsewhere,
    modelConfig("new-c", { label: "Fast（c）", modelId: "c" }),
  ]);
});
