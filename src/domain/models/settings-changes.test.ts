import { expect, test } from "vitest";
import { batchOf, modelConfig, settingsWith } from "../../../tests/support/models/configs";
import type { CustomModelConfig } from "./settings";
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

test("the edited configuration takes the first model that is picked in place of its own", () => {
  const edited = modelConfig("a", { contextWindow: 1000 });
  const settings = settingsWith(edited, modelConfig("b"));
  const pick = (template: CustomModelConfig, ...ids: readonly string[]) =>
    prepareModelBatch(settings, template, batchOf(...ids)).modelSettings.models.map(
      ({ id, label, modelId }) => [id, label, modelId],
    );
  const moved = { ...edited, baseUrl: "https://elsewhere.test" };
  for (const template of [edited, moved]) {
    expect(pick(template, "x")).toEqual([
      ["a", "x", "x"],
      ["b", "b", "b"],
    ]);
    expect(pick(template, "x", "y")).toEqual([
      ["a", "x", "x"],
      ["b", "b", "b"],
      ["new-y", "y", "y"],
    ]);
  }
  expect(pick(edited, "b", "x")).toEqual([
    ["a", "x", "x"],
    ["b", "b", "b"],
  ]);
  expect(pick(moved, "a")).toEqual([
    ["a", "a", "a"],
    ["b", "b", "b"],
  ]);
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
