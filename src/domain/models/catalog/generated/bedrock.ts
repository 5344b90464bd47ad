/*
 * Builds the entries for the models served through Bedrock's converse stream API. Small helpers
 * multiply an id by the regions that offer it, and the result is spread into rows of context
 * window, output limit and ids, grouped under shared traits. The traits of Claude and GPT models
 * come from their vendors' lists, so an edit there changes these entries as well, while the limits
 * are written here and can differ.
 */
import {
  entries,
  onlyLevels,
  TEXT,
  THINKING_TEXT,
  THINKING_VISION,
  VISION,
} from "@/domain/models/catalog/rows";
import { CLAUDE_4_5, CLAUDE_4_6, CLAUDE_4_7, CLAUDE_FABLE } from "./anthropic";
import { GPT_5_2, GPT_5_6, GPT_6, thinkingGpt } from "./openai";

/** Bedrock lists a model under its own id, and again under each region that routes to it. */
function inRegions(...regions: string[]): (...ids: string[]) => string[] {
  // The bare id comes first and its regional forms follow: with the region "us", "x" gives "x" and
  // "us.x".
  return (...ids) => ids.flatMap((id) => [id, ...regions.map((region) => `${region}.${id}`)]);
}

/**
 * Each helper fixes one set of regions, so a model that becomes available in another region needs
 * a different helper and not a changed one, which would alter every row that uses it.
 */
const us = inRegions("us");
const globalUs = inRegions("global", "us");
const globalUsEu = inRegions("global", "us", "eu");
const usEuApac = inRegions("us", "eu", "apac");
/**
 * These Claude models have a single "apac" form, where the newer ones below have "jp" and "au". A
 * regional id that isn't listed still finds its model, because the lookup also accepts an entry
 * that the wanted id ends with: "apac.anthropic.claude-opus-5" ends with the bare id.
 */
const olderClaude = inRegions("global", "us", "eu", "apac");
const claude = inRegions("global", "us", "eu", "jp", "au");
/**
 * One id becomes six entries: the bare one and five regional ones.
 */
const nova2 = inRegions("global", "us", "eu", "jp", "apac");

/**
 * Compat replaces as a whole when spread over, so groups name the complete set they need. The
 * Claude groups use supportsStrictTools instead.
 */
const STRICT = { supportsStrictMode: true };
/**
 * Shared by the open GPT models and Grok.
 */
const LOW_TO_HIGH = onlyLevels("low", "medium", "high");

/**
 * A group starts with its traits, and each row after them gives context window, output limit and
 * then any number of ids; the Nova Micro row makes four entries. Where two sets of traits are
 * spread, the later wins: the open GPT models take their levels and strict mode from thinkingGpt,
 * and THINKING_TEXT then overrides whatever it sets itself. Keep that order, or they would be
 * listed with the input of THINKING_VISION.
 */
export const BEDROCK_MODELS = entries(
  "amazon-bedrock",
  "bedrock-converse-stream",
  [
    TEXT,
    [256_000, 4096, "ai21.jamba-1-5-large-v1:0"],
    [128_000, 10_000, ...usEuApac("amazon.nova-micro-v1:0")],
    [128_000, 4096, ...us("meta.llama3-1-8b-instruct-v1:0", "meta.llama3-1-70b-instruct-v1:0")],
    [128_000, 4096, "meta.llama3-1-405b-instruct-v1:0", ...us("meta.llama3-3-70b-instruct-v1:0")],
    [256_000, 8192, "mistral.devstral-2-123b"],
    [128_000, 8192, "mistral.mistral-large-2407-v1:0"],
    [32_000, 8192, "mistral.voxtral-mini-3b-2507", "mistral.voxtral-small-24b-2507"],
    [262_144, 65_536, "qwen.qwen3-235b-a22b-2507-v1:0", "qwen.qwen3-next-80b-a3b"],
    [262_144, 65_536, "qwen.qwen3-coder-30b-a3b-v1:0", "qwen.qwen3-coder-next"],
    [131_072, 65_536, "qwen.qwen3-coder-480b-a35b-v1:0"],
  ],
  [
    VISION,
    [300_000, 10_000, ...usEuApac("amazon.nova-lite-v1:0", "amazon.nova-pro-v1:0")],
    [1_000_000, 8192, ...us("meta.llama4-maverick-17b-instruct-v1:0")],
    [10_000_000, 8192, ...us("meta.llama4-scout-17b-instruct-v1:0")],
    [128_000, 8192, "mistral.ministral-3-8b-instruct", "mistral.ministral-3-14b-instruct"],
    [256_000, 8192, "mistral.mistral-large-3-675b-instruct"],
    [128_000, 8192, "mistral.pixtral-large-2502-v1:0"],
    [262_144, 32_768, "qwen.qwen3-vl-235b-a22b"],
  ],
  [
    { ...VISION, compat: STRICT },
    [128_000, 8192, "google.gemma-3-4b-it", "google.gemma-3-12b-it", "google.gemma-3-27b-it"],
  ],
  [
    { ...THINKING_TEXT, compat: STRICT },
    [128_000, 32_768, ...us("deepseek.r1-v1:0")],
    [163_840, 81_920, "deepseek.v3-v1:0", "deepseek.v3.2"],
    [196_608, 98_304, "minimax.minimax-m2", "minimax.minimax-m2.1", "minimax.minimax-m2.5"],
    [262_144, 16_384, "moonshot.kimi-k2-thinking"],
    [128_000, 8192, "nvidia.nemotron-nano-9b-v2"],
    [262_144, 8192, "nvidia.nemotron-nano-3-30b", "nvidia.nemotron-super-3-120b"],
    [32_768, 16_384, "qwen.qwen3-32b-v1:0"],
    [128_000, 8192, ...us("writer.palmyra-x4-v1:0")],
    [1_040_000, 8192, ...us("writer.palmyra-x5-v1:0")],
    [200_000, 128_000, "zai.glm-4.7", "zai.glm-4.7-flash", "zai.glm-5"],
  ],
  [
    THINKING_VISION,
    [1_000_000, 10_000, ...us("amazon.nova-premier-v1:0")],
    [1_000_000, 64_000, ...nova2("amazon.nova-2-pro-v1:0")],
  ],
  [
    { ...THINKING_VISION, thinkingLevelMap: { minimal: null, xhigh: null } },
    [1_000_000, 64_000, ...nova2("amazon.nova-2-lite-v1:0")],
  ],
  [
    { ...THINKING_VISION, compat: STRICT },
    [128_000, 40_000, "mistral.magistral-small-2509"],
    [262_144, 16_384, "moonshotai.kimi-k2.5"],
    [1_048_576, 131_072, ...globalUs("moonshotai.kimi-k3")],
    [128_000, 8192, "nvidia.nemotron-nano-12b-v2"],
  ],
  [
    { ...THINKING_VISION, compat: { supportsStrictTools: false } },
    [200_000, 64_000, ...olderClaude("anthropic.claude-3-7-sonnet-20250219-v1:0")],
    [200_000, 64_000, ...olderClaude("anthropic.claude-sonnet-4-20250514-v1:0")],
    [200_000, 32_000, ...olderClaude("anthropic.claude-opus-4-20250514-v1:0")],
    [200_000, 32_000, ...olderClaude("anthropic.claude-opus-4-1-20250805-v1:0")],
  ],
  [
    CLAUDE_4_5,
    [200_000, 64_000, ...claude("anthropic.claude-haiku-4-5-20251001-v1:0")],
    [200_000, 64_000, ...claude("anthropic.claude-sonnet-4-5-20250929-v1:0")],
    [200_000, 64_000, ...claude("anthropic.claude-opus-4-5-20251101-v1:0")],
  ],
  [
    CLAUDE_4_6,
    [1_000_000, 64_000, ...claude("anthropic.claude-sonnet-4-6")],
    [1_000_000, 128_000, ...claude("anthropic.claude-opus-4-6-v1")],
  ],
  [
    CLAUDE_4_7,
    [1_000_000, 128_000, ...claude("anthropic.claude-opus-4-7", "anthropic.claude-opus-4-8")],
    [1_000_000, 128_000, ...claude("anthropic.claude-opus-5", "anthropic.claude-sonnet-5")],
  ],
  [CLAUDE_FABLE, [1_000_000, 128_000, ...claude("anthropic.claude-fable-5")]],
  [
    { ...thinkingGpt(LOW_TO_HIGH), ...THINKING_TEXT },
    [128_000, 16_384, "openai.gpt-oss-20b-1:0", "openai.gpt-oss-120b-1:0"],
    [128_000, 16_384, "openai.gpt-oss-safeguard-20b", "openai.gpt-oss-safeguard-120b"],
  ],
  [GPT_5_2, [272_000, 128_000, ...globalUsEu("openai.gpt-5.4", "openai.gpt-5.5")]],
  [
    GPT_5_6,
    [272_000, 128_000, ...globalUsEu("openai.gpt-5.6-sol", "openai.gpt-5.6-terra")],
    [272_000, 128_000, ...globalUsEu("openai.gpt-5.6-luna")],
  ],
  [
    GPT_6,
    [
      272_000,
      128_000,
      ...globalUsEu("openai.gpt-6-astra", "openai.gpt-6-sol", "openai.gpt-6-luna"),
    ],
  ],
  [
    { ...THINKING_VISION, thinkingLevelMap: LOW_TO_HIGH, compat: STRICT },
    [500_000, 500_000, ...globalUs("xai.grok-4.5", "xai.grok-4.6")],
  ],
);
