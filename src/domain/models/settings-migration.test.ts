import { expect, test } from "vitest";
import { LEGACY_MODEL_CONFIG_ID, migrateStoredModelSettings } from "./settings-migration";

const LEVELS = ["minimal", "low", "medium", "high", "xhigh", "max"];

const stored = {
  id: "model-1",
  label: "我的模型",
  provider: "DeepSeek",
  baseUrl: " https://example.com/v1// ",
  modelId: " chat ",
};
const opened = {
  id: "model-1",
  label: "我的模型",
  provider: "openai",
  modelId: "chat",
  api: "openai-completions",
  baseUrl: "https://example.com/v1",
  reasoning: false,
  defaultThinkingLevel: "off",
  thinkingLevelOptions: LEVELS,
  temperatureOptions: [0.1, 0.7, 1],
};

const version1 = {
  schemaVersion: 1,
  provider: "DeepSeek",
  baseUrl: "https://example.com/v1/",
  modelId: "chat",
  temperature: 1,
};
const version2 = { schemaVersion: 2, models: [stored], defaultModelId: "model-1" };
const version3 = { schemaVersion: 3, models: [opened], defaultModelId: "model-1" };

test("settings of every version open as those of today", () => {
  const id = LEGACY_MODEL_CONFIG_ID;
  expect(migrateStoredModelSettings(version1)).toEqual({
    schemaVersion: 3,
    models: [{ ...opened, id, label: "chat", temperatureOptions: [0.1, 1, 1.5] }],
    defaultModelId: id,
  });
  expect(migrateStoredModelSettings(version2)).toEqual(version3);
  expect(migrateStoredModelSettings(version3)).toEqual(version3);
  for (const writingAgentMode of ["tools", "text"]) {
    const early = { ...version3, models: [{ ...opened, writingAgentMode }] };
    expect(migrateStoredModelSettings(early)).toEqual(version3);
  }
});

test("settings without a model open empty", () => {
  const empty = { schemaVersion: 3, models: [], defaultModelId: "" };
  expect(migrateStoredModelSettings({ ...version1, modelId: " " })).toEqual(empty);
  expect(migrateStoredModelSettings({ schemaVersion: 2, models: [], defaultModelId: "" })).toEqual(
    empty,
  );
});

test.each([
  [0.1, [0, 0.1, 1]],
  [0, [0.1, 0, 1]],
  [0.7, [0.1, 0.7, 1]],
  [2, [0.1, 2, 1]],
])("the temperature %d stays one of three", (temperature, temperatureOptions) => {
  const models = [{ ...stored, temperature }];
  expect(migrateStoredModelSettings({ ...version2, models }).models).toEqual([
    { ...opened, temperatureOptions },
  ]);
});

test.each([
  [{ ...version2, defaultModelId: "gone" }, "默认模型必须存在"],
  [{ ...version2, models: [{ ...stored, id: "quillmere-free-a" }] }, "托管模型来源与 ID 不一致"],
  [{ ...version1, modelId: "a".repeat(121) }, "label"],
  [{ ...version3, models: [{ ...opened, writingAgentMode: "other" }] }, "schemaVersion"],
  [null, "Object"],
])("settings that make no sense are refused", (settings, message) => {
  expect(() => migrateStoredModelSettings(settings)).toThrow(message);
});
