/*
 * Builds the supplement from shared trait objects and checks it against the catalog schema as the
 * module loads, so a malformed or duplicate entry throws on import. The constants hold request
 * switches and level maps, the traits combine them, and entries() spreads the traits into one flat
 * record for each id. The spreads are shallow: a later key replaces a whole map or compat object
 * and doesn't merge into it.
 */
import { parse } from "@/domain/core/schema";
import { entries, onlyLevels, THINKING_TEXT, THINKING_VISION, type Traits } from "./rows";
import { type ModelCatalog, modelCatalogSchema } from "./schema";

/**
 * GLM_COMPAT and EFFORT_COMPAT spread this object, so a change here also reaches the GLM, Qwen and
 * Kimi entries.
 */
const DEEPSEEK_COMPAT = {
  supportsStore: false,
  supportsDeveloperRole: false,
  supportsReasoningEffort: true,
  maxTokensField: "max_tokens",
  requiresReasoningContentOnAssistantMessages: true,
  thinkingFormat: "deepseek",
  supportsStrictMode: true,
};
/**
 * The spread has to come first, or the DeepSeek values would overwrite the two fields that differ.
 */
const GLM_COMPAT = {
  ...DEEPSEEK_COMPAT,
  maxTokensField: "max_completion_tokens",
  thinkingFormat: "zai",
  zaiToolStream: true,
};
/**
 * Keeps what the base says about reasoning content on assistant messages; only the token field and
 * the thinking format change.
 */
const EFFORT_COMPAT = {
  ...DEEPSEEK_COMPAT,
  maxTokensField: "max_completion_tokens",
  thinkingFormat: "openai",
};
const GROK_COMPAT = { supportsLongCacheRetention: false };

/**
 * Low, medium and high all send "high", and xhigh sends "max". Minimal is marked as not offered,
 * while off and max have no key, so the map itself says nothing about them.
 */
const HIGH_OR_MAX = { minimal: null, low: "high", medium: "high", high: "high", xhigh: "max" };
/**
 * High and xhigh both send "xhigh", and off is sent as the value "none" instead of being ruled out
 * with null.
 */
const QWEN_LEVELS = { off: "none", low: "low", high: "xhigh", xhigh: "xhigh" };
/**
 * The null for off marks thinking as something that can't be switched off. Minimal and medium have
 * no key here, which is not the same as null.
 */
const ALWAYS_LOW_TO_MAX = { off: null, low: "low", high: "high", xhigh: "max" };

/**
 * With both match fields set, findCatalogModel considers these entries only for the provider
 * "volcengine-plan" over "openai-completions", and there it tries them before the general ones.
 * The same id at another provider doesn't find them.
 */
const VOLCENGINE: Traits = {
  ...THINKING_VISION,
  compat: {
    supportsStore: false,
    supportsDeveloperRole: false,
    supportsReasoningEffort: true,
    supportsStrictMode: false,
    supportsLongCacheRetention: false,
    maxTokensField: "max_tokens",
    thinkingFormat: "deepseek",
  },
  matchProvider: "volcengine-plan",
  matchApi: "openai-completions",
};
/**
 * The vision variant below spreads THINKING_VISION over this, which changes the input alone and
 * leaves the level map and compat in place.
 */
const DEEPSEEK_V4 = { ...THINKING_TEXT, thinkingLevelMap: HIGH_OR_MAX, compat: DEEPSEEK_COMPAT };
/**
 * Shared by two separate groups below. The preview model swaps in a copy of the level map in which
 * off is null.
 */
const QWEN = { ...THINKING_VISION, thinkingLevelMap: QWEN_LEVELS, compat: EFFORT_COMPAT };

/**
 * The provider given to entries() is part of the duplicate key but doesn't limit matching; only
 * matchProvider and matchApi do. Since ids match by prefix, a variant that behaves differently
 * needs an entry of its own: without one, "qwen3.8-max-preview" would match "qwen3.8-max" and be
 * offered off. The order of the groups matters only between matching ids of equal length.
 */
const models = [
  ...entries(
    "google",
    "google-generative-ai",
    [
      { ...THINKING_VISION, thinkingLevelMap: onlyLevels("low", "medium", "high") },
      [1_048_576, 65_536, "gemini-4-carbon"],
    ],
    [
      { ...THINKING_VISION, thinkingLevelMap: onlyLevels("low", "medium", "high", "xhigh") },
      [1_048_576, 65_536, "gemini-4-hydrogen"],
    ],
  ),
  ...entries("volcengine-plan", "openai-completions", [
    VOLCENGINE,
    [256_000, 32_000, "ark-code-latest", "doubao-seed-code"],
    [256_000, 128_000, "doubao-seed-2.0-code", "doubao-seed-2.0-pro", "doubao-seed-2.0-lite"],
  ]),
  ...entries(
    "deepseek",
    "openai-completions",
    [
      {
        ...THINKING_VISION,
        thinkingLevelMap: { ...HIGH_OR_MAX, minimal: "low", low: "low", xhigh: "high", max: "max" },
        compat: DEEPSEEK_COMPAT,
      },
      [1_000_000, 384_000, "deepseek-flash"],
    ],
    [DEEPSEEK_V4, [1_000_000, 384_000, "deepseek-v4-pro", "deepseek-v4-flash"]],
    [{ ...DEEPSEEK_V4, ...THINKING_VISION }, [1_000_000, 384_000, "deepseek-v4-flash-vision-exp"]],
    [
      {
        ...THINKING_TEXT,
        thinkingLevelMap: { ...HIGH_OR_MAX, low: null, medium: null },
        compat: {
          supportsStore: false,
          supportsDeveloperRole: false,
          requiresReasoningContentOnAssistantMessages: true,
          thinkingFormat: "deepseek",
        },
      },
      [1_000_000, 384_000, "deepseek-v4-flash-0731"],
    ],
  ),
  ...entries(
    "zai",
    "openai-completions",
    [
      { ...THINKING_TEXT, thinkingLevelMap: ALWAYS_LOW_TO_MAX, compat: GLM_COMPAT },
      [1_000_000, 131_072, "glm-5.3"],
    ],
    [
      { ...THINKING_TEXT, thinkingLevelMap: HIGH_OR_MAX, compat: GLM_COMPAT },
      [1_000_000, 131_072, "glm-5.2"],
    ],
  ),
  ...entries("qwen", "openai-completions", [QWEN, [1_000_000, 131_072, "qwen3.7-plus"]]),
  ...entries(
    "xai",
    "openai-responses",
    [
      {
        ...THINKING_VISION,
        thinkingLevelMap: onlyLevels("low", "medium", "high"),
        compat: GROK_COMPAT,
      },
      [500_000, 500_000, "grok-4.5"],
    ],
    [
      {
        ...THINKING_VISION,
        thinkingLevelMap: onlyLevels("low", "medium", "high", "xhigh"),
        compat: GROK_COMPAT,
      },
      [500_000, 500_000, "grok-4.6"],
    ],
  ),
  ...entries(
    "openai",
    "openai-responses",
    [
      {
        ...THINKING_VISION,
        thinkingLevelMap: onlyLevels("low", "medium", "high", "xhigh", "max"),
        compat: { supportsStrictMode: true },
      },
      [272_000, 128_000, "gpt-6-astra", "gpt-6-sol", "gpt-6-luna"],
    ],
    [
      { ...THINKING_VISION, thinkingLevelMap: { off: null, minimal: null, xhigh: "xhigh" } },
      [272_000, 128_000, "gpt-5.6-sol", "gpt-5.6-terra"],
    ],
    [
      { ...THINKING_VISION, thinkingLevelMap: { off: null, minimal: null, xhigh: "max" } },
      [272_000, 128_000, "gpt-5.6-luna"],
    ],
  ),
  ...entries("moonshotai", "openai-completions", [
    { ...THINKING_VISION, thinkingLevelMap: ALWAYS_LOW_TO_MAX, compat: EFFORT_COMPAT },
    [1_048_576, 131_072, "kimi-k3"],
  ]),
  ...entries(
    "qwen",
    "openai-completions",
    [QWEN, [983_616, 131_072, "qwen3.8-max"]],
    [
      { ...QWEN, thinkingLevelMap: { ...QWEN_LEVELS, off: null } },
      [983_616, 131_072, "qwen3.8-max-preview"],
    ],
  ),
  ...entries("xiaomi", "openai-completions", [
    {
      ...THINKING_VISION,
      thinkingLevelMap: onlyLevels("off", "high"),
      compat: {
        supportsStrictMode: true,
        supportsReasoningEffort: false,
        requiresReasoningContentOnAssistantMessages: true,
        thinkingFormat: "deepseek",
        maxTokensField: "max_completion_tokens",
      },
    },
    [1_048_576, 131_072, "mimo-v2.6-flash", "mimo-v2.6-pro", "mimo-v2.6-pro-ultraspeed"],
    [1_048_576, 131_072, "mimo-v2.5", "mimo-v2.5-pro"],
  ]),
];

/** Recent models, which are recognised by their id at any provider or gateway. */
export const SUPPLEMENT_CATALOG: ModelCatalog = parse(modelCatalogSchema, {
  schemaVersion: 1,
  source: "Quillmere desktop runtime catalog with mobile supplements",
  contentHash: "679e05a220f8d0cfd3caca6ea6daf9f67e9c8571a2635e94a791f074855c2db7",
  models,
});
