import { describe, expect, test } from "vitest";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import { providerPreset } from "@/domain/models/providers";
import type { CustomModelConfig } from "@/domain/models/settings";
import { modelConfig } from "../../../../tests/support/models/configs";
import { completionsCatalogParameters } from "./completions-catalog";
import { mobileRequestOptions } from "./request-options";
import { applyCatalogTransportOptions, PORTABLE_TOOL_CALL_RULES } from "./server-quirks";
import { catalogThinkingLevel } from "./thinking-levels";

type Golden = [model: string, level: string, fields: object];

/** "provider model-id", with the provider's own API. */
function config(name: string, changes: Partial<CustomModelConfig> = {}): CustomModelConfig {
  const [provider = "", modelId = ""] = name.split(" ");
  return modelConfig("m", { ...providerPreset(provider), modelId, ...changes });
}

/** Frozen, so that a dialect which edits the body in place fails. */
function frozen<T>(value: T): T {
  if (typeof value === "object" && value !== null) Object.values(Object.freeze(value)).map(frozen);
  return value;
}

function rewrite(model: CustomModelConfig, thinkingLevel: string, body: object) {
  return mobileRequestOptions(model, { thinkingLevel }).onPayload(frozen(body));
}

describe("Chat Completions", () => {
  const plain = { messages: [{ role: "system" }, { role: "assistant" }], max_tokens: 9 };
  const newLimit = { max_tokens: undefined, max_completion_tokens: 9 };
  const developer = { messages: [{ role: "developer" }, { role: "assistant" }] };
  const echo = { messages: [{ role: "system" }, { role: "assistant", reasoning_content: "" }] };
  const on = { thinking: { type: "enabled" } };
  const off = { thinking: { type: "disabled" } };
  const zaiOn = { thinking: { type: "enabled", clear_thinking: false } };
  const effort = (reasoning_effort: string) => ({ reasoning_effort });

  test.each<Golden>([
    // No catalog knows these.
    ["openai x", "high", { ...effort("high"), ...developer, ...newLimit }],
    ["openai x", "off", newLimit],
    ["dashscope x", "low", { enable_thinking: true, thinking_budget: 2048 }],
    ["dashscope x", "off", { enable_thinking: false }],
    ["deepseek x", "high", on],
    ["deepseek deepseek-v4-next", "medium", { ...on, ...effort("high") }],
    ["deepseek deepseek-v4-next", "xhigh", { ...on, ...effort("max") }],
    ["zhipu x", "low", on],
    ["zai-coding-cn x", "off", off],
    ["moonshot x", "off", off],
    ["minimax-codeplan x", "low", { reasoning_split: true }],
    ["ollama x", "turbo", effort("turbo")],
    ["constructor x", "off", {}],
    // From the catalogs.
    ["openai gpt-4o", "high", newLimit],
    ["openai gpt-5.2", "minimal", { ...effort("low"), ...developer, ...newLimit }],
    ["openai gpt-5.2", "off", { ...effort("none"), ...newLimit }],
    ["openai gpt-6-sol", "off", newLimit],
    ["deepseek deepseek-v4-pro", "xhigh", { ...on, ...effort("max"), ...echo }],
    ["deepseek deepseek-v4-pro", "off", { ...off, ...echo }],
    ["deepseek deepseek-reasoner", "off", echo],
    ["zhipu glm-5.3", "off", { ...zaiOn, ...effort("low"), ...echo, ...newLimit }],
    ["zhipu glm-5.2", "off", { ...off, ...echo, ...newLimit }],
    ["zhipu glm-4.7", "high", zaiOn],
    ["dashscope qwen-plus", "high", { enable_thinking: true }],
    [
      "dashscope qwen3.8-max",
      "high",
      { enable_thinking: true, ...effort("xhigh"), ...echo, ...newLimit },
    ],
    ["dashscope qwen3.8-max", "off", { enable_thinking: false, ...echo, ...newLimit }],
    ["dashscope qwen3.8-max-preview", "off", { ...echo, ...newLimit }],
    [
      "openrouter openai/gpt-6-sol",
      "max",
      { reasoning: { effort: "max" }, ...developer, ...newLimit },
    ],
    ["openrouter x-ai/grok-4.5", "xhigh", { reasoning: { effort: "high" }, ...newLimit }],
    ["openrouter google/gemini-2.5-flash", "off", { reasoning: { effort: "none" } }],
    ["together gemini-2.5-flash", "low", { reasoning: { enabled: true } }],
    ["together gemini-2.5-flash", "off", { reasoning: { enabled: false } }],
    ["ant-ling Ring-1T", "low", { reasoning: { effort: "high" } }],
    ["xai grok-4.5", "low", newLimit],
    ["custom gemini-4-carbon", "off", effort("low")],
  ])("%s at %s", (name, level, fields) => {
    expect(rewrite(config(name), level, plain)).toEqual({ ...plain, ...fields });
  });

  test("the author's word on the developer role wins", () => {
    const messagesOf = (name: string, supportsDeveloperRole: boolean) =>
      rewrite(config(name, { supportsDeveloperRole }), "high", plain).messages;
    expect(messagesOf("openai x", false)).toEqual(plain.messages);
    expect(messagesOf("openai gpt-5", false)).toEqual(plain.messages);
    expect(messagesOf("custom gemini-3-pro", true)).toEqual(developer.messages);
  });

  test.each([
    ["low", true],
    ["off", false],
  ])("a chat template is told at any depth that thinking is %s", (level, enabled) => {
    const model = config("baseten x");
    const chatTemplateArgs = { modes: [{ think: { $var: "thinking.enabled" } }], keep: null };
    const compat = { thinkingFormat: "baseten", chatTemplateArgs };
    const body: Record<string, unknown> = {};
    completionsCatalogParameters(
      body,
      model,
      { ...resolveModelCapabilities(model), compat },
      level,
    );
    expect(body.chat_template_args).toEqual({ modes: [{ think: enabled }], keep: null });
  });

  test("Gemini gets no `store`, and each tool result with the name of the latest such call", () => {
    const call = (name: string) => ({
      role: "assistant",
      tool_calls: [{ id: "1", function: { name } }],
    });
    const result = { role: "tool", tool_call_id: "1" };
    const body = { store: false, messages: [call("read"), result, call("edit"), result] };
    expect(rewrite(config("custom gemini-9"), "off", body)).toEqual({
      messages: [
        call("read"),
        { ...result, name: "read" },
        call("edit"),
        { ...result, name: "edit" },
      ],
    });
  });
});

test.each<Golden>([
  ["openai x", "high", { reasoning: { effort: "high", summary: "auto" } }],
  ["openai x", "off", { reasoning: { effort: "none" } }],
  ["xiaomi mimo-v2.5", "off", { reasoning: { effort: "off" } }],
  ["openai gpt-6-sol", "off", {}],
  ["openai gpt-4o", "high", {}],
])("Responses: %s at %s", (name, level, fields) => {
  expect(rewrite(config(name, { api: "openai-responses" }), level, {})).toEqual(fields);
});

describe("Anthropic", () => {
  const adaptive = (effort: string, display?: string) => ({
    thinking: { type: "adaptive", display },
    output_config: { effort },
  });
  const budget = (budget_tokens: number, display?: string) => ({
    thinking: { type: "enabled", budget_tokens, display },
  });

  test.each<Golden>([
    ["anthropic claude-opus-4-8", "minimal", adaptive("low", "summarized")],
    ["anthropic claude-opus-4-8", "xhigh", adaptive("high", "summarized")],
    ["anthropic gateway/claude-opus-4-8", "max", adaptive("max", "summarized")],
    ["custom gateway/Claude-Sonnet-4.6", "low", adaptive("low")],
    ["anthropic claude-sonnet-4-5", "low", budget(2048, "summarized")],
    ["anthropic claude-sonnet-4-5", "turbo", budget(3072, "summarized")],
    ["kimi-coding x", "high", budget(3072)],
    ["kimi-coding x", "off", { thinking: { type: "disabled" } }],
    ["anthropic claude-fable-5", "off", {}],
  ])("%s at %s", (name, level, fields) => {
    const model = config(name, { api: "anthropic-messages", maxTokens: 4096 });
    expect(rewrite(model, level, { max_tokens: 4096 })).toEqual({ max_tokens: 4096, ...fields });
  });
});

test.each([
  ["gemini-2.5-flash", "high", { includeThoughts: true, thinkingBudget: 8192 }],
  ["gemini-2.5-flash", "off", { includeThoughts: false, thinkingBudget: 0 }],
  ["gemini-2.5-pro", "off", undefined],
  ["gemini-2.0-flash", "high", undefined],
  ["models/gemini-3-pro-preview", "medium", { includeThoughts: true, thinkingLevel: "LOW" }],
  ["gemini-3-flash-preview", "minimal", { includeThoughts: true, thinkingLevel: "MINIMAL" }],
  ["gemini-3.9-flash", "xhigh", { includeThoughts: true, thinkingLevel: "HIGH" }],
  ["gemini-4-carbon", "max", { includeThoughts: true, thinkingLevel: "HIGH" }],
  ["gemini-4-hydrogen", "max", { includeThoughts: true, thinkingLevel: "XHIGH" }],
  ["gemini-4-argon", "off", { includeThoughts: true, thinkingLevel: "LOW" }],
])("Google: %s at %s", (modelId, level, thinkingConfig) => {
  const body = rewrite(config(`google ${modelId}`), level, { generationConfig: { topK: 9 } });
  expect(body).toEqual({ generationConfig: { topK: 9, thinkingConfig } });
});

test.each([
  [
    "google gemini-4-carbon",
    "turbo",
    "当前 Gemini 4 模型不支持这个思考等级，请选择支持的内置等级。",
  ],
  ["google gemini-2.5-pro", "max", "当前 Google 模型不能转换这个思考等级，请选择支持的内置等级。"],
  ["deepseek x", "turbo", "当前服务不能转换自定义思考等级，请选择内置等级。"],
  ["anthropic x", "turbo", "当前服务不能转换自定义思考等级，请选择内置等级。"],
  ["anthropic x", "off", "Anthropic Messages 的温度范围为 0 到 1。"],
  ["anthropic x", "low", "当前输出上限不足以容纳思考和正文，请提高输出上限。"],
  ["minimax-codeplan x", "off", "MiniMax 推理模型不能关闭思考，请启用思考模式。"],
  ["google gemini-3.9-flash", "off", "Gemini 3 不能完全关闭思考，请选择最低思考等级。"],
])("%s at %s is refused before any request", (name, thinkingLevel, message) => {
  expect(() =>
    mobileRequestOptions(config(name, { maxTokens: 2047 }), { thinkingLevel, temperature: 1.2 }),
  ).toThrow(expect.objectContaining({ detail: { code: "configuration", message } }));
});

test("a temperature is sent only to a model that doesn't think and takes one", () => {
  const plain = { reasoning: false };
  const temperatures = [
    mobileRequestOptions(config("custom x", plain), { thinkingLevel: "high" }),
    mobileRequestOptions(config("custom x"), { thinkingLevel: "off", temperature: 0 }),
    mobileRequestOptions(config("custom x"), { temperature: 1 }),
    mobileRequestOptions(config("anthropic claude-opus-4-8", plain)),
    mobileRequestOptions(config("openai gpt-6-sol", plain)),
  ].map(({ temperature }) => temperature);
  expect(temperatures).toEqual([0.7, 0, undefined, undefined, undefined]);
});

test("the token limit is the model's, within its window", () => {
  const limit = (changes: Partial<CustomModelConfig>) =>
    mobileRequestOptions(config("custom x", changes)).maxTokens;
  expect([limit({ maxTokens: 50 }), limit({ contextWindow: 70 })]).toEqual([50, 70]);
});

test.each([
  [{}, "xhigh", "xhigh"],
  [{ xhigh: null, max: "max" }, "xhigh", "max"],
  [{ xhigh: null }, "xhigh", "high"],
  [{ high: null }, "high", "medium"],
  [{ minimal: null, low: "high" }, "minimal", "high"],
  [{ max: null }, "max", "max"],
])("with the map %j, %s is sent as %s", (thinkingLevelMap, level, sent) => {
  const capabilities = { ...resolveModelCapabilities(config("openai gpt-5")), thinkingLevelMap };
  expect(catalogThinkingLevel(capabilities, level)).toBe(sent);
});

test("fields that a server refuses are taken out wherever they stand", () => {
  const flags = ["Temperature", "UsageInStreaming", "Store", "StrictMode"];
  const compat = Object.fromEntries(flags.map((flag) => [`supports${flag}`, false]));
  const body = {
    ...frozen({
      temperature: 1,
      generationConfig: { temperature: 1, topK: 9 },
      stream_options: {},
      store: false,
      tools: [{ name: "a", strict: false }, { function: { name: "b", strict: true } }],
    }),
  };
  applyCatalogTransportOptions(body, { compat });
  expect(body).toStrictEqual({
    generationConfig: { topK: 9 },
    tools: [{ name: "a" }, { function: { name: "b" } }],
  });
});

const RULES = PORTABLE_TOOL_CALL_RULES;
const system = (content: string) => ({ role: "system", content });

test.each([
  [
    "openai-completions",
    { messages: [system("写作")] },
    { messages: [system(`写作\n\n${RULES}`)] },
  ],
  ["openai-completions", { messages: [{}] }, { messages: [system(RULES), {}] }],
  ["openai-responses", {}, { instructions: RULES }],
] as const)("the portable profile asks once for one call a reply: %s %j", (api, given, ruled) => {
  const model = config("openai gpt-4o", { api, toolSchemaProfile: "portable" });
  const expected = { ...ruled, tools: [{}], parallel_tool_calls: false };
  expect(rewrite(model, "off", { ...given, tools: [{}] })).toEqual(expected);
  expect(rewrite(model, "off", expected)).toEqual(expected);
  expect(rewrite(model, "off", given)).toEqual(given);
});

test.each([
  ["ollama x", {}, true],
  ["ollama x", { toolSchemaProfile: "native" }, false],
  ["custom x", {}, false],
] as const)("%s with %j is portable: %s", (name, changes, portable) => {
  const body = rewrite(config(name, changes), "off", { messages: [], tools: [{}] });
  expect(body.messages).toEqual(portable ? [system(RULES)] : []);
});

// Providers refuse a limit above the model's own, and a level for a model that can't think.
test.each<[model: string, limit: number, fields: object]>([
  ["ollama qwen2.5:7b", 8192, {}],
  ["ollama llama3.1:8b", 8192, {}],
  ["ollama gemma3:12b", 8192, {}],
  ["dashscope qwen2.5-72b-instruct", 8192, {}],
  ["dashscope qwen3-235b-a22b-instruct-2507", 32_768, {}],
  ["dashscope qwen3-32b", 8192, { enable_thinking: true }],
  ["dashscope deepseek-v3", 8192, {}],
  ["moonshot moonshot-v1-32k", 8192, {}],
  ["zhipu glm-4-flash-250414", 4095, {}],
  ["openai gpt-3.5-turbo", 4096, {}],
  ["google gemini-flash-latest", 65_536, { generationConfig: expect.anything() }],
])("with the editor's defaults, %s is asked for what it can do", (name, limit, fields) => {
  const { maxTokens, onPayload } = mobileRequestOptions(config(name));
  expect([maxTokens, onPayload({})]).toEqual([limit, fields]);
});
