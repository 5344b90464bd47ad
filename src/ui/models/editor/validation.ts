/*
 * Turns the editor's draft into a configuration that can be stored, or into one message. Fields
 * are normalised and checked in a fixed order, and the first failure ends the check. The schema
 * runs last, over the assembled object, and catches what the earlier steps don't cover under a
 * general message.
 */
import * as v from "valibot";
import { safeParse } from "@/domain/core/schema";
import { normalizeBaseUrl, normalizeProviderId } from "@/domain/models/providers";
import {
  type CustomModelConfig,
  customModelConfigSchema,
  temperatureOptionsSchema,
} from "@/domain/models/settings";
import { type ModelDraft, offeredLevels, usableCustomLevel } from "./draft";

export type ModelDraftValidation =
  { readonly config: CustomModelConfig } | { readonly error: string };

/** The configuration to store, or the first thing that the author has to correct. */
export function validateModelDraft(draft: ModelDraft): ModelDraftValidation {
  // These four must not reach the schema through the spread: two only serve the decisions below,
  // and two are added back on a condition.
  const { toolSchemaProfile, customThinkingLevel, storedModelId, requestModelId, ...fields } =
    draft;

  const provider = normalizeProviderId(draft.provider);
  if (provider === "") return { error: "Provider 不能为空。" };

  const baseUrl = normalizeBaseUrl(draft.baseUrl);
  const addressError = baseUrlError(baseUrl);
  if (addressError !== null) return { error: addressError };

  const modelId = draft.modelId.trim();
  if (modelId === "") return { error: "Model ID 不能为空。" };

  const temperatureOptions = draft.temperatureOptions.map(parseTemperature);
  // Text that isn't a decimal number arrives as NaN and is refused here, along with duplicates and
  // values out of range.
  if (!v.is(temperatureOptionsSchema, temperatureOptions)) {
    return { error: "请填写 3 个不同的温度值，范围为 0 到 2。" };
  }

  // A blank custom level means that none is wanted, so only unusable text is an error.
  if (customThinkingLevel.trim() !== "" && usableCustomLevel(customThinkingLevel) === null) {
    return { error: "自定义思考等级只能包含英文字母、数字、点、下划线或连字符。" };
  }
  const thinkingLevelOptions = offeredLevels(draft);
  // Without reasoning the chosen level isn't checked, since "off" is stored in its place.
  if (draft.reasoning && !thinkingLevelOptions.includes(draft.defaultThinkingLevel)) {
    return { error: "请配置至少一个思考等级，并选择有效的默认等级。" };
  }

  // Spreading false adds nothing, so an empty profile leaves no key behind. The request id belongs
  // to the stored model ID and is kept only while that ID is unchanged.
  const result = safeParse(customModelConfigSchema, {
    ...fields,
    ...(toolSchemaProfile !== "" && { toolSchemaProfile }),
    ...(requestModelId !== undefined && modelId === storedModelId && { requestModelId }),
    label: draft.label.trim() || modelId,
    provider,
    modelId,
    baseUrl,
    defaultThinkingLevel: draft.reasoning ? draft.defaultThinkingLevel : "off",
    thinkingLevelOptions,
    temperatureOptions,
  });
  return result.success ? { config: result.output } : { error: "模型配置无效。" };
}

function baseUrlError(baseUrl: string): string | null {
  // The URL constructor throws on text it can't parse, which includes an empty address.
  try {
    const { protocol, username, password } = new URL(baseUrl);
    if (protocol !== "http:" && protocol !== "https:") return "Base URL 必须使用 http 或 https。";
    return username === "" && password === "" ? null : "Base URL 不能包含用户名或密码。";
  } catch {
    return "请输入有效的 Base URL。";
  }
}

// `Number` alone would also take "0x1".
const DECIMAL = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i;

function parseTemperature(typed: string): number {
  const text = typed.trim();
  // One blank among three temperatures therefore passes as 0, unless another is 0 too.
  if (text === "") return 0;
  return DECIMAL.test(text) ? Number(text) : Number.NaN;
}
