// Chinese vendors' models, and the hosts and local servers that serve open ones.
import {
  entries,
  type Family,
  onlyLevels,
  TEXT,
  THINKING_TEXT,
  THINKING_VISION,
  VISION,
} from "@/domain/models/catalog/rows";

/**
 * The base of the other switch sets here. Each spreads it first and then sets its own keys, so a
 * change here reaches them all unless they override it.
 */
const PLAIN = {
  supportsStore: false,
  supportsDeveloperRole: false,
  supportsReasoningEffort: false,
  maxTokensField: "max_tokens",
};
/**
 * Switches follow the host that answers and not the maker of the model: DeepSeek models at Azure,
 * Baseten and DashScope use EFFORT, BASETEN and PLAIN instead.
 */
const DEEPSEEK = {
  ...PLAIN,
  thinkingFormat: "deepseek",
  requiresReasoningContentOnAssistantMessages: true,
};
/**
 * Keeps DeepSeek's thinking format and its rule on reasoning content. Moonshot's models without
 * thinking use PLAIN.
 */
const KIMI = { ...DEEPSEEK, supportsTemperature: false };
const ZAI = { ...PLAIN, thinkingFormat: "zai" };
/**
 * Turns PLAIN's supportsReasoningEffort back on, so the spread must stay in front.
 */
const EFFORT = { ...PLAIN, supportsReasoningEffort: true, thinkingFormat: "openai" };
const BASETEN = {
  ...EFFORT,
  supportsStrictMode: true,
  supportsUsageInStreaming: true,
  sendSessionAffinityHeaders: true,
  supportsLongCacheRetention: false,
};

/**
 * With off set to null, alwaysThinks returns true for the model; the other levels are left
 * unmentioned.
 */
const ALWAYS = { off: null };
/**
 * Thinking can be turned off here, as off maps to a value and not to null. The DeepSeek V4.1 group
 * spreads this map and adds low and medium.
 */
const DEEPSEEK_V4_LEVELS = { ...onlyLevels("high", "max"), off: "none" };

/**
 * Two providers share these groups, so an edit changes both. The vision models need their own
 * rows: "glm-4.5v" also begins with "glm-4.5" and would otherwise be taken for the text model.
 */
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

/**
 * A lookup sees only one provider's entries, so ids can be short and repeat between providers, but
 * within one provider the longest match decides. At DashScope, "qwen3-235b-a22b-thinking-x" fits
 * both "qwen3-235b-a22b" and the longer thinking id, and gets the latter's map. The closing marks
 * in "qwen2.5-", "mistral:" and "glm4:" are part of the match: "mistral:7b" fits "mistral:", and
 * "mistral-nemo" does not. For "moonshot-v1-8k", a limit of 2048 leaves 6144 of the 8192 tokens
 * for the prompt.
 */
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
      [131_072, 8192, "qwen2.5-"],
      [131_072, 32_768, "qwen3-235b-a22b-instruct", "qwen3-30b-a3b-instruct"],
      [131_072, 32_768, "qwen3-next-80b-a3b-instruct"],
      [65_536, 8192, "deepseek-v3"],
    ],
    [{ ...VISION, compat: PLAIN }, [131_072, 8192, "qwen-vl-max", "qwen-vl-plus", "qwen2.5-vl"]],
    [
      { ...THINKING_TEXT, thinkingLevelMap: ALWAYS, compat: PLAIN },
      [131_072, 8192, "qwq-plus"],
      [131_072, 16_384, "deepseek-r1"],
      [131_072, 32_768, "qwen3-235b-a22b-thinking", "qwen3-30b-a3b-thinking"],
      [131_072, 32_768, "qwen3-next-80b-a3b-thinking"],
    ],
    [
      { ...THINKING_TEXT, compat: PLAIN },
      [131_072, 8192, "qwen3-8b", "qwen3-14b", "qwen3-32b", "qwen3-30b-a3b"],
      [131_072, 16_384, "qwen-turbo", "qwen3-235b-a22b"],
      [131_072, 32_768, "deepseek-v3.1", "deepseek-v3.2"],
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
      // Prompt and limit together must fit the window.
      [8192, 2048, "moonshot-v1-8k"],
      [32_768, 8192, "moonshot-v1-32k"],
      [131_072, 32_768, "moonshot-v1-128k"],
    ],
    [
      { ...VISION, compat: PLAIN },
      [8192, 2048, "moonshot-v1-8k-vision"],
      [32_768, 8192, "moonshot-v1-32k-vision"],
      [131_072, 32_768, "moonshot-v1-128k-vision"],
    ],
    [
      { ...THINKING_TEXT, thinkingLevelMap: ALWAYS, compat: KIMI },
      [262_144, 32_768, "kimi-k2-thinking"],
    ],
    [{ ...THINKING_VISION, compat: KIMI }, [262_144, 32_768, "kimi-k2.5", "kimi-k2.6"]],
  ),
  // Ollama refuses a thinking level for a model that can't think, and the editor starts with one.
  ...entries(
    "ollama",
    "openai-completions",
    [
      { ...TEXT, compat: PLAIN },
      [32_768, 8192, "qwen2", "mistral:", "mistral-nemo"],
      [131_072, 8192, "llama3.1", "llama3.2", "llama3.3", "glm4:"],
      [262_144, 32_768, "qwen3-coder"],
    ],
    [{ ...VISION, compat: PLAIN }, [128_000, 8192, "gemma3", "qwen2.5vl", "llama3.2-vision"]],
  ),
  ...entries("zai-coding-cn", "openai-completions", ...GLM),
  ...entries("zhipu", "openai-completions", ...GLM, [
    { ...TEXT, compat: ZAI },
    [128_000, 4095, "glm-4-plus", "glm-4-air", "glm-4-flash"],
  ]),
];
