/*
 * Holds the choices that a model's settings offer, with their Chinese labels, and finds the label
 * for a thinking level.
 */
import { type BuiltInReasoningLevel, isBuiltInReasoningLevel, type WireApi } from "./settings";

/**
 * Typing the values as `WireApi` keeps out an API that the settings don't know.
 */
export const MODEL_API_OPTIONS: readonly { readonly value: WireApi; readonly label: string }[] = [
  { value: "openai-completions", label: "OpenAI Completions" },
  { value: "openai-responses", label: "OpenAI Responses" },
  { value: "anthropic-messages", label: "Anthropic Messages" },
  { value: "google-generative-ai", label: "Google Generative AI" },
];

/** "auto" stands for a configuration without `toolSchemaProfile`. */
export const TOOL_SCHEMA_PROFILE_OPTIONS = [
  {
    value: "auto",
    label: "自动（推荐）",
    description: "Ollama 自动使用兼容模式，其它服务使用 KILN 原生结构",
  },
  { value: "native", label: "KILN 原生", description: "保留完整参数约束" },
  { value: "portable", label: "兼容模式", description: "简化本地模型可能不支持的约束" },
] as const;

export const MODEL_MODE_OPTIONS = [
  { value: "reasoning", label: "思考模式" },
  { value: "temperature", label: "不思考模式" },
] as const;

/**
 * The Record type demands a label for each built-in level, so a new level fails to compile until
 * it gets one here.
 */
export const BUILT_IN_THINKING_LABELS: Readonly<Record<BuiltInReasoningLevel, string>> = {
  minimal: "最低",
  low: "较低",
  medium: "标准",
  high: "深度",
  xhigh: "极高",
  max: "最高",
};

export function thinkingLabel(level: string): string {
  // The check comes before the lookup, because a level named "constructor" would otherwise find an
  // inherited member instead of a label.
  return isBuiltInReasoningLevel(level) ? BUILT_IN_THINKING_LABELS[level] : `自定义（${level}）`;
}

/** The first level that is not built in, or "". */
export function findCustomThinkingLevel(levels: readonly string[]): string {
  return levels.find((level) => !isBuiltInReasoningLevel(level)) ?? "";
}
