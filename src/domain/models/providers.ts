/*
 * Lists the known providers with their usual API and address, and answers questions that depend on
 * the provider. A preset from the table fills the service part of a configuration, which the
 * author can then change. Comparisons therefore work on normalized ids and addresses, so that
 * stray spaces, capitals in an id or a final slash don't make one service look like two.
 */
import { BUILT_IN_REASONING_LEVELS, type CustomModelConfig, type WireApi } from "./settings";

export interface ModelProvider {
  /** The provider id that a model configuration stores. */
  readonly value: string;
  readonly label: string;
  readonly api: WireApi;
  /**
   * Left out where no address can be suggested, as for "custom". The preset then has an empty one.
   */
  readonly baseUrl?: string;
  readonly description?: string;
}

/** In the order in which the screens offer them. */
export const MODEL_PROVIDERS: readonly ModelProvider[] = [
  {
    value: "deepseek",
    label: "DeepSeek",
    api: "openai-completions",
    baseUrl: "https://api.deepseek.com",
  },
  {
    value: "kimi-coding",
    label: "Kimi Coding",
    api: "anthropic-messages",
    baseUrl: "https://api.kimi.com/coding",
  },
  {
    value: "minimax-codeplan",
    label: "MiniMax Plan",
    api: "openai-completions",
    baseUrl: "https://api.minimaxi.com/v1",
  },
  {
    value: "xiaomi-token-plan-cn",
    label: "小米 MiMo TokenPlan（国内）",
    api: "openai-responses",
    baseUrl: "https://token-plan-cn.xiaomimimo.com/v1",
  },
  {
    value: "dashscope",
    label: "阿里云百炼",
    api: "openai-completions",
    baseUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1",
  },
  {
    value: "zai-coding-cn",
    label: "智谱 Z.AI Coding Plan",
    api: "openai-completions",
    baseUrl: "https://open.bigmodel.cn/api/coding/paas/v4",
  },
  {
    value: "zhipu",
    label: "智谱 GLM 开放平台",
    api: "openai-completions",
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
  },
  {
    value: "moonshot",
    label: "Kimi 开放平台",
    api: "openai-completions",
    baseUrl: "https://api.moonshot.cn/v1",
  },
  {
    value: "openai",
    label: "OpenAI",
    api: "openai-completions",
    baseUrl: "https://api.openai.com/v1",
  },
  {
    value: "opencode-go",
    label: "OpenCode Go",
    api: "openai-completions",
    baseUrl: "https://opencode.ai/zen/go/v1",
    description: "Go 套餐，使用 OpenCode API Key；请按模型选择 API 协议",
  },
  {
    value: "anthropic",
    label: "Anthropic",
    api: "anthropic-messages",
    baseUrl: "https://api.anthropic.com",
  },
  {
    value: "google",
    label: "Google",
    api: "google-generative-ai",
    baseUrl: "https://generativelanguage.googleapis.com/v1beta",
  },
  {
    value: "ollama",
    label: "Ollama",
    api: "openai-completions",
    baseUrl: "http://127.0.0.1:11434/v1",
  },
  { value: "custom", label: "其他兼容服务", api: "openai-completions" },
];

/**
 * The same array under a second name, not a copy.
 */
export const MODEL_PROVIDER_OPTIONS = MODEL_PROVIDERS;

/** Where a model is served, and in which wire API. */
export type ModelService = Pick<CustomModelConfig, "provider" | "api" | "baseUrl">;

/** What the editor fills in when the author picks a provider. */
export function providerPreset(provider: string): ModelService {
  // The match is exact, unlike the comparisons below: "Ollama" with a capital finds no row. It
  // keeps its spelling and gets the default API and an empty address.
  const row = MODEL_PROVIDERS.find(({ value }) => value === provider);
  return { provider, api: row?.api ?? "openai-completions", baseUrl: row?.baseUrl ?? "" };
}

/** The editor's starting point: not valid until it has a label and a model id. */
export function createDefaultModelConfig(id: string): CustomModelConfig {
  // The spread supplies provider, API and address, so the editor starts with the same values as
  // after picking "openai".
  return {
    id,
    label: "",
    ...providerPreset("openai"),
    modelId: "",
    reasoning: true,
    defaultThinkingLevel: "medium",
    thinkingLevelOptions: BUILT_IN_REASONING_LEVELS,
    temperatureOptions: [0.1, 0.7, 1],
  };
}

/** Without the author's choice, Ollama gets the portable profile, as the editor says. */
export function effectiveToolSchemaProfile({
  provider,
  toolSchemaProfile,
}: Pick<CustomModelConfig, "provider" | "toolSchemaProfile">): "native" | "portable" {
  // The author's choice wins even for Ollama. The id is normalized first, so " Ollama " also
  // counts.
  return toolSchemaProfile ?? (normalizeProviderId(provider) === "ollama" ? "portable" : "native");
}

/**
 * All three parts must agree. One address reached through two different APIs counts as two
 * services.
 */
export function sameModelService(a: ModelService, b: ModelService): boolean {
  return (
    normalizeProviderId(a.provider) === normalizeProviderId(b.provider) &&
    a.api === b.api &&
    normalizeBaseUrl(a.baseUrl) === normalizeBaseUrl(b.baseUrl)
  );
}

export function normalizeProviderId(provider: string): string {
  // For comparing only: `providerPreset` returns the id as it was typed.
  return provider.trim().toLowerCase();
}

export function normalizeBaseUrl(baseUrl: string): string {
  // Spaces go first, since a space at the end would hide the slashes before it: "/v1// " becomes
  // "/v1". Letter case stays, because the path of an address can depend on it.
  return baseUrl.trim().replace(/\/+$/, "");
}
