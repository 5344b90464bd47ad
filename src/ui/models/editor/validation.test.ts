/*
 * Covers how a draft becomes a configuration: stored ones survive the round trip, typed text is
 * normalised, and a refused draft gets exactly one message. The validate helper lays a few changes
 * over the draft of a valid configuration, so a row names only the fields it spoils.
 */
import { expect, test } from "vitest";
import { modelConfig } from "../../../../tests/support/models/configs";
import { createModelDraft, type ModelDraft } from "./draft";
import { validateModelDraft } from "./validation";

const validate = (changes: Partial<ModelDraft>) =>
  validateModelDraft({ ...createModelDraft(modelConfig("a")), ...changes });

test("a stored configuration comes back unchanged", () => {
  const config = modelConfig("a", {
    toolSchemaProfile: "portable",
    thinkingLevelOptions: ["max", "low", "ultra"],
    defaultThinkingLevel: "ultra",
    contextWindow: 32000,
    maxTokens: 8000,
    requestModelId: "a-latest",
    supportsDeveloperRole: false,
  });
  // toStrictEqual also fails on a key that is present but undefined, so optional fields left out
  // must really be absent.
  expect(validateModelDraft(createModelDraft(config))).toStrictEqual({ config });
});

test("another model doesn't keep the id under which the old one was requested", () => {
  const draft = createModelDraft(modelConfig("a", { requestModelId: "a-latest" }));
  // The stored id "a" no longer matches "b", so "a-latest" is dropped.
  expect(validateModelDraft({ ...draft, modelId: "b" })).toStrictEqual({
    config: modelConfig("a", { modelId: "b" }),
  });
});

test("typed texts are normalised", () => {
  // The blank label falls back to the trimmed model ID. The temperatures read 0.5, 2 and, for the
  // empty text, 0. With reasoning off the default level becomes "off", yet the offered levels are
  // kept and the custom one is appended.
  expect(
    validate({
      label: " ",
      provider: " My Cloud ",
      modelId: " m ",
      baseUrl: " https://example.com/v1// ",
      reasoning: false,
      thinkingLevelOptions: ["low"],
      customThinkingLevel: " ultra ",
      temperatureOptions: [" +.5 ", "2e0", ""],
    }),
  ).toStrictEqual({
    config: modelConfig("a", {
      label: "m",
      provider: "my cloud",
      modelId: "m",
      baseUrl: "https://example.com/v1",
      reasoning: false,
      defaultThinkingLevel: "off",
      thinkingLevelOptions: ["low", "ultra"],
      temperatureOptions: [0.5, 2, 0],
    }),
  });
});

const TEMPERATURES = "请填写 3 个不同的温度值，范围为 0 到 2。";
const CUSTOM_LEVEL = "自定义思考等级只能包含英文字母、数字、点、下划线或连字符。";

// Rows with two bad fields pin the order: provider before address, address before model ID. Two
// blank temperatures are both 0 and so count as duplicates, as do "1" and "1.0". The last two rows
// get past the separate checks and are refused by the schema.
test.each<[Partial<ModelDraft>, string]>([
  [{ provider: " ", baseUrl: "" }, "Provider 不能为空。"],
  [{ baseUrl: "", modelId: "" }, "请输入有效的 Base URL。"],
  [{ baseUrl: "ftp://example.com" }, "Base URL 必须使用 http 或 https。"],
  [{ baseUrl: "https://:secret@example.com" }, "Base URL 不能包含用户名或密码。"],
  [{ modelId: " " }, "Model ID 不能为空。"],
  [{ temperatureOptions: ["", " ", "1"] }, TEMPERATURES],
  [{ temperatureOptions: ["1", "1.0", "2"] }, TEMPERATURES],
  [{ temperatureOptions: ["0", "1", "2.5"] }, TEMPERATURES],
  [{ temperatureOptions: ["0", "0x1", "2"] }, TEMPERATURES],
  [{ customThinkingLevel: "off" }, CUSTOM_LEVEL],
  [{ customThinkingLevel: "medium" }, CUSTOM_LEVEL],
  [{ customThinkingLevel: "-x" }, CUSTOM_LEVEL],
  [{ customThinkingLevel: "x".repeat(65) }, CUSTOM_LEVEL],
  [{ thinkingLevelOptions: ["low"] }, "请配置至少一个思考等级，并选择有效的默认等级。"],
  [{ reasoning: false, thinkingLevelOptions: [] }, "模型配置无效。"],
  [{ label: "", modelId: "x".repeat(121) }, "模型配置无效。"],
])("%j is refused", (changes, error) => {
  expect(validate(changes)).toEqual({ error });
});
