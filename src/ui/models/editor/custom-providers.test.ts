/*
 * Checks naming and listing of custom providers against the real built-in options, so a change to
 * those can alter the expected results.
 */
import { expect, test } from "vitest";
import { MODEL_PROVIDER_OPTIONS } from "@/domain/models/providers";
import { mergeProviderSelectOptions, resolveCustomProviderName } from "./custom-providers";

const BUILT_IN = { status: "invalid", message: "这是内置提供商，请直接从列表选择" };

// Outer spaces go and letters become lower case, but the two inner spaces stay. The lengths 120
// and 121 sit on either side of the limit.
test.each([
  [" My  Cloud ", { status: "ok", provider: "my  cloud" }],
  ["硅".repeat(120), { status: "ok", provider: "硅".repeat(120) }],
  [" ", { status: "invalid", message: "请输入提供商名称" }],
  ["x".repeat(121), { status: "invalid", message: "提供商名称不能超过 120 个字符" }],
  [" OPENAI ", BUILT_IN],
  ["custom", BUILT_IN],
  ["Kimi 开放平台", BUILT_IN],
])("a new provider's name is normalised and checked (%#)", (name, expected) => {
  expect(resolveCustomProviderName(name, MODEL_PROVIDER_OPTIONS)).toEqual(expected);
});

test("custom providers are listed once, between the built-in ones and the catch-all", () => {
  // "B" repeats "b", the empty name is dropped, and " DeepSeek " matches a built-in value.
  const providers = ["a", "b", "", " DeepSeek ", "B", "C", "Kimi 开放平台"];
  const labels = mergeProviderSelectOptions(MODEL_PROVIDER_OPTIONS, providers).map(
    ({ label }) => label,
  );
  expect(labels.slice(-6)).toEqual(["Ollama", "a", "b", "c", "kimi 开放平台", "其他兼容服务"]);
});
