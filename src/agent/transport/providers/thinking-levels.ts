import { QuillmereError } from "@/domain/core/app-error";
import type { ModelCapabilities } from "@/domain/models/capabilities";
import { gemini4ThinkingLevels, geminiModelId, type ModelIds } from "@/domain/models/gemini-ids";
import {
  BUILT_IN_REASONING_LEVELS,
  type BuiltInReasoningLevel,
  type CustomModelConfig,
  isBuiltInReasoningLevel,
} from "@/domain/models/settings";

const THINKING_LEVEL_LADDER = ["off", ...BUILT_IN_REASONING_LEVELS];

const THINKING_BUDGET_TOKENS: Readonly<Record<BuiltInReasoningLevel, number>> = {
  minimal: 1024,
  low: 2048,
  medium: 4096,
  high: 8192,
  xhigh: 16_384,
  max: 24_576,
};

const GOOGLE_LEVELS = ["off", "minimal", "low", "medium", "high"];

/** These take a switch or a budget, not a level's name, so a custom level means nothing to them. */
const APIS_WITHOUT_CUSTOM_LEVELS = ["anthropic-messages", "google-generative-ai"];
const PROVIDERS_WITHOUT_CUSTOM_LEVELS = [
  "deepseek",
  "dashscope",
  "zhipu",
  "zai-coding-cn",
  "moonshot",
  "minimax-codeplan",
];

/** The level that this model is sent for the requested one. Refuses what it can't translate. */
export function effectiveThinkingLevel(
  model: CustomModelConfig,
  capabilities: ModelCapabilities,
  requested: string,
): string {
  const isGoogle = model.api === "google-generative-ai";
  const servesGemini = isGoogle || model.api === "openai-completions";
  const gemini4Level = servesGemini ? gemini4ThinkingLevel(model, requested) : undefined;
  if (gemini4Level) return gemini4Level;

  const level = catalogThinkingLevel(capabilities, requested);
  if (capabilities.catalog && isGoogle && !GOOGLE_LEVELS.includes(level.toLowerCase())) {
    throw refusal("当前 Google 模型不能转换这个思考等级，请选择支持的内置等级。");
  }
  const isCustom = level !== "off" && !isBuiltInReasoningLevel(level);
  if (isCustom && !capabilities.catalog && !takesCustomLevel(model)) {
    throw refusal("当前服务不能转换自定义思考等级，请选择内置等级。");
  }
  return level;
}

/** Gemini 4 always thinks, so "off" becomes its lowest level. Nothing for any other model. */
export function gemini4ThinkingLevel(model: ModelIds, level: string): string | undefined {
  const offered: readonly string[] | undefined = gemini4ThinkingLevels(geminiModelId(model) ?? "");
  if (!offered) return undefined;
  const wanted = level.toLowerCase();
  if (wanted === "off" || wanted === "minimal") return "low";
  if (wanted === "xhigh" || wanted === "max") return offered.includes("xhigh") ? "xhigh" : "high";
  if (offered.includes(wanted)) return wanted;
  throw refusal("当前 Gemini 4 模型不支持这个思考等级，请选择支持的内置等级。");
}

/** For a level that the model doesn't offer: the next one above, else the nearest below. */
export function catalogThinkingLevel(
  { reasoning, catalog, thinkingLevelMap }: ModelCapabilities,
  level: string,
): string {
  if (!reasoning) return "off";
  if (!catalog || level === "max" || !isBuiltInReasoningLevel(level)) return level;

  const isOffered = (rung: string) => {
    const entry = thinkingLevelMap[rung];
    if (entry !== undefined) return entry !== null;
    // Few models have the top two, so nobody is moved up to them unless the map names them.
    return rung === level || (rung !== "xhigh" && rung !== "max");
  };
  const position = THINKING_LEVEL_LADDER.indexOf(level);
  const rung =
    THINKING_LEVEL_LADDER.slice(position).find(isOffered) ??
    THINKING_LEVEL_LADDER.slice(0, position).findLast(isOffered) ??
    "off";
  return thinkingLevelMap[rung] ?? rung;
}

/** For providers that take a number of tokens. A custom level counts as "medium". */
export function thinkingBudget(level: string): number {
  return THINKING_BUDGET_TOKENS[isBuiltInReasoningLevel(level) ? level : "medium"];
}

function takesCustomLevel({ api, provider }: CustomModelConfig): boolean {
  return (
    !APIS_WITHOUT_CUSTOM_LEVELS.includes(api) && !PROVIDERS_WITHOUT_CUSTOM_LEVELS.includes(provider)
  );
}

function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
