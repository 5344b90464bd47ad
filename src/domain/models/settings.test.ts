import { expect, test } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { withAvailableSelectedModel } from "@/domain/conversation/sessions";
import { parse, safeParse } from "@/domain/core/schema";
import {
  type CustomModelConfig,
  customModelConfigSchema,
  type ModelSettings,
  modelSettingsSchema,
  selectAvailableModelId,
} from "./settings";

const own = {
  id: "own",
  label: "我的模型",
  provider: "openai",
  modelId: "m",
  api: "openai-completions",
  baseUrl: "https://example.com/v1",
  reasoning: true,
  defaultThinkingLevel: "low",
  thinkingLevelOptions: ["low", "ultra"],
  temperatureOptions: [0.1, 0.7, 1],
} satisfies CustomModelConfig;

const free = (id: string, fields: object = {}): CustomModelConfig => ({
  ...own,
  id: `quillmere-free-${id}`,
  managed: { source: "free", enabled: true, available: true, ...fields },
});

function issuesOf(fields: object): string[] {
  const result = safeParse(customModelConfigSchema, { ...own, ...fields });
  if (result.success) return [];
  return result.error.issues.map(({ path, message }) => [...path, message].join(" "));
}

test.each([
  [{}, []],
  [{ baseUrl: "" }, []],
  [{ id: "a.b" }, ["id Expected the id of a model."]],
  [{ id: "quillmere-free-a.b" }, ["托管模型来源与 ID 不一致"]],
  [{ managed: { source: "free", enabled: true, available: true } }, ["托管模型来源与 ID 不一致"]],
  [{ baseUrl: "ftp://example.com" }, ["baseUrl API 地址必须是无内嵌凭据的 HTTP(S) 地址"]],
  [{ baseUrl: "http:me:key@example.com" }, ["baseUrl API 地址必须是无内嵌凭据的 HTTP(S) 地址"]],
  [{ baseUrl: "example" }, ["baseUrl API 地址必须是无内嵌凭据的 HTTP(S) 地址"]],
  [{ reasoning: false }, ["defaultThinkingLevel 不思考模式的默认思考等级必须关闭"]],
  [{ reasoning: false, defaultThinkingLevel: "off" }, []],
  [{ defaultThinkingLevel: "off" }, ["defaultThinkingLevel 默认思考等级必须属于已选选项"]],
  [{ thinkingLevelOptions: ["low", "low"] }, ["thinkingLevelOptions 思考等级选项不能重复"]],
  [
    { thinkingLevelOptions: ["low", "ultra", "mega"] },
    ["thinkingLevelOptions 最多只能配置一个自定义思考等级"],
  ],
  [{ temperatureOptions: [0.5, 0.5, 1] }, ["temperatureOptions 温度选项不能重复"]],
])("a model is checked as a whole: %j", (fields, issues) => {
  expect(issuesOf(fields)).toEqual(issues);
});

test("settings name a default that can be selected", () => {
  const retired = free("old", { retired: true });
  const settings = (models: readonly CustomModelConfig[], defaultModelId: string) =>
    safeParse(modelSettingsSchema, { schemaVersion: 3, models, defaultModelId }).success;
  expect(settings([], "")).toBe(true);
  expect(settings([retired], "")).toBe(true);
  expect(settings([retired, own], "own")).toBe(true);
  expect(settings([retired, own], retired.id)).toBe(false);
  expect(settings([own], "")).toBe(false);
  expect(settings([own, own], "own")).toBe(false);
  expect(issuesOf({ temperatureOptions: [0, 0.5, 1, 2] })).not.toEqual([]);
});

test("a conversation keeps its model while that can be selected", () => {
  const off = free("off", { enabled: false });
  const settings: ModelSettings = parse(modelSettingsSchema, {
    schemaVersion: 3,
    models: [off, free("on"), own],
    defaultModelId: "own",
  });
  const conversation = createEmptyConversation("2026-12-17T16:00:31.123Z", free("on").id);
  expect(withAvailableSelectedModel(conversation, settings)).toBe(conversation);
  expect(
    withAvailableSelectedModel({ ...conversation, selectedModelId: off.id }, settings, "now"),
  ).toEqual({ ...conversation, selectedModelId: "own", updatedAt: "now" });
  expect(selectAvailableModelId({ ...settings, defaultModelId: "gone" })).toBe(free("on").id);
  expect(selectAvailableModelId({ ...settings, models: [off] }, off.id)).toBe("");
});
