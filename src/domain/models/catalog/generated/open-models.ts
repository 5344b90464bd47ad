// Chinese vendors' models, and hosts that serve them.
import {
  entries,
  type Family,
  onlyLevels,
  TEXT,
  THINKING_TEXT,
  THINKING_VISION,
  VISION,
} from "@/domain/models/catalog/rows";

const PLAIN = {
  supportsStore: false,
  supportsDeveloperRole: false,
  supportsReasoningEffort: false,
  maxTokensField: "max_tokens",
};
const DEEPSEEK = {
  ...PLAIN,
  thinkingFormat: "deepseek",
  requiresReasoningContentOnAssistantMessages: true,
};
const KIMI = { ...DEEPSEEK, supportsTemperature: false };
const ZAI = { ...PLAIN, thinkingFormat: "zai" };
const EFFORT = { ...PLAIN, supportsReasoningEffort: true, thinkingFormat: "openai" };
const BASETEN = {
  ...EFFORT,
  supportsStrictMode: true,
  supportsUsageInStreaming: true,
  sendSessionAffinityHeaders: true,
  supportsLongCacheRetention: false,
};

const ALWAYS = { off: null };
const DEEPSEEK_V4_LEVELS = { ...onlyLevels("high", "max"), off: "none" };

const GLM: Family[] = [
  [
    { ...THINKING_TEXT, compat: ZAI },
    [131_072, 98_304, "glm-4.5", "glm-4.5-air", "glm-4.5-flash"],
    [200_000, 128_000, "glm-4.6", "glm-4.7", "glm-4.7-flash"],
  ],
  [
    { ...THINKING_VISION, compat: ZAI },
    [64_000, 16_384, "glm-4.5v"],
    [128_000, 32_768, "glm-4.6v"],
  ],
];

export const OPEN_MODELS = [
  ...entries(
    "ant-ling",
    "openai-completions",
    [{ ...TEXT, compat: PLAIN }, [131_072, 32_768, "Ling-1T", "Ling-flash-2.0"]],
    [
      {
        ...THINKING_TEXT,
        thinkingLevelMap: onlyLevels("high", "xhigh"),
        compat: { ...PLAIN, thinkingFormat: "ant-ling" },
      },
      [131_072, 32_768, "Ring-1T"],
    ],
  ),
  ...entries("azure", "openai-completions", [
    { ...THINKING_TEXT, thinkingLevelMap: DEEPSEEK_V4_LEVELS, compat: EFFORT },
    [1_000_000, 384_000, "deepseek-v4-pro"],
  ]),
  ...entries(
    "baseten",
    "openai-completions",
    [{ ...TEXT, compat: BASETEN }, [163_840, 131_072, "deepseek-ai/DeepSeek-V3-0324"]],
    [{ ...THINKING_TEXT, compat: BASETEN }, [163_840, 131_072, "deepseek-ai/DeepSeek-V3.1"]],
    [
      { ...THINKING_TEXT, thinkingLevelMap: DEEPSEEK_V4_LEVELS, compat: BASETEN },
      [1_048_576, 1_048_576, "deepseek-ai/DeepSeek-V4-Pro"],
    ],
    [
      {
        ...THINKING_VISION,
        thinkingLevelMap: { ...DEEPSEEK_V4_LEVELS, low: "low", medium: "medium" },
        compat: BASETEN,
      },
      [1_048_576, 262_144, "deepseek-ai/DeepSeek-V4.1-Flash-1017"],
    ],
  ),
  ...entries(
    "dashscope",
    "openai-completions",
    [
      { ...TEXT, compat: PLAIN },
      [32_768, 8192, "qwen-max"],
      [1_000_000, 8192, "qwen-long"],
      [1_000_000, 65_536, "qwen3-coder-plus", "qwen3-coder-flash"],
    ],
    [{ ...VISION, compat: PLAIN }, [131_072, 8192, "qwen-vl-max", "qwen-vl-plus"]],
    [
      { ...THINKING_TEXT, compat: PLAIN },
      [131_072, 16_384, "qwen-turbo"],
      [262_144, 32_768, "qwen3-max"],
      [1_000_000, 32_768, "qwen-plus", "qwen-flash"],
    ],
    [
      { ...THINKING_VISION, compat: PLAIN },
      [262_144, 32_768, "qwen3-vl-plus", "qwen3-vl-flash"],
      [1_000_000, 65_536, "qwen3.5-plus", "qwen3.5-flash", "qwen3.6-plus"],
    ],
  ),
  ...entries(
    "deepseek",
    "openai-completions",
    [{ ...THINKING_TEXT, compat: DEEPSEEK }, [128_000, 8192, "deepseek-chat"]],
    [
      { ...THINKING_TEXT, thinkingLevelMap: ALWAYS, compat: DEEPSEEK },
      [128_000, 64_000, "deepseek-reasoner"],
    ],
  ),
  ...entries("kimi-coding", "anthropic-messages", [
    THINKING_VISION,
    [262_144, 32_768, "kimi-for-coding"],
  ]),
  ...entries(
    "moonshot",
    "openai-completions",
    [
      { ...TEXT, compat: PLAIN },
      [262_144, 32_768, "kimi-k2-0905-preview", "kimi-k2-turbo-preview"],
    ],
    [
      { ...THINKING_TEXT, thinkingLevelMap: ALWAYS, compat: KIMI },
      [262_144, 32_768, "kimi-k2-thinking"],
    ],
    [{ ...THINKING_VISION, compat: KIMI }, [262_144, 32_768, "kimi-k2.5", "kimi-k2.6"]],
  ),
  ...entries("zai-coding-cn", "openai-completions", ...GLM),
  ...entries("zhipu", "openai-completions", ...GLM),
];
