/*
 * Builds the entries for OpenAI's models and lists the shared families twice, once for Azure and
 * once for OpenAI, each under its own API. The exported GPT traits also serve the Bedrock list, so
 * changing one affects three providers.
 */
import {
  entries,
  type Family,
  onlyLevels,
  TEXT,
  THINKING_TEXT,
  THINKING_VISION,
  VISION,
} from "@/domain/models/catalog/rows";
import type { ThinkingLevelMap } from "@/domain/models/catalog/schema";

/**
 * The result is a set of traits to head a group. A text-only model spreads THINKING_TEXT after it,
 * as o3-mini does.
 */
export function thinkingGpt(thinkingLevelMap: ThinkingLevelMap) {
  return { ...THINKING_VISION, thinkingLevelMap, compat: { supportsStrictMode: true } };
}

const LOW_TO_HIGH = onlyLevels("low", "medium", "high");
const LOW_TO_XHIGH = onlyLevels("low", "medium", "high", "xhigh");

export const GPT_5_2 = thinkingGpt({ ...LOW_TO_XHIGH, off: "none" });
/**
 * Written without onlyLevels, so low, medium and high are simply not mentioned, while off and
 * minimal are null.
 */
export const GPT_5_6 = thinkingGpt({ off: null, minimal: null, xhigh: "xhigh" });
export const GPT_6 = thinkingGpt({ ...LOW_TO_XHIGH, max: "max" });

/**
 * Order doesn't matter, as the longest matching id wins: "gpt-5.4-mini" beats "gpt-5.4" and
 * "gpt-5". A newer "gpt-5" model without a row of its own silently gets the 400_000 window of
 * "gpt-5".
 */
const FAMILIES: Family[] = [
  [TEXT, [8192, 4096, "gpt-4"]],
  [
    VISION,
    [128_000, 4096, "gpt-4-turbo", "gpt-4o-2024-05-13"],
    [128_000, 16_384, "gpt-4o", "gpt-4o-2024-08-06", "gpt-4o-2024-11-20", "gpt-4o-mini"],
    [1_047_576, 32_768, "gpt-4.1", "gpt-4.1-mini", "gpt-4.1-nano"],
    [128_000, 16_384, "gpt-5-chat-latest"],
  ],
  [{ ...thinkingGpt(LOW_TO_HIGH), ...THINKING_TEXT }, [200_000, 100_000, "o3-mini"]],
  [
    thinkingGpt(LOW_TO_HIGH),
    [200_000, 100_000, "o1", "o1-pro", "o3", "o3-pro", "o4-mini"],
    [400_000, 128_000, "gpt-5-codex", "gpt-5.1-codex", "gpt-5.1-codex-mini"],
  ],
  [
    thinkingGpt({ ...LOW_TO_HIGH, minimal: "minimal" }),
    [400_000, 128_000, "gpt-5", "gpt-5-mini", "gpt-5-nano"],
  ],
  [thinkingGpt(onlyLevels("high")), [400_000, 128_000, "gpt-5-pro"]],
  [thinkingGpt({ ...LOW_TO_HIGH, off: "none" }), [400_000, 128_000, "gpt-5.1"]],
  [
    thinkingGpt(onlyLevels("medium")),
    [128_000, 16_384, "gpt-5.1-chat-latest", "gpt-5.2-chat-latest"],
  ],
  [
    thinkingGpt(LOW_TO_XHIGH),
    [400_000, 128_000, "gpt-5.1-codex-max", "gpt-5.2-codex", "gpt-5.3-codex"],
  ],
  [
    thinkingGpt(onlyLevels("medium", "high", "xhigh")),
    [400_000, 128_000, "gpt-5.2-pro"],
    [1_050_000, 128_000, "gpt-5.4-pro", "gpt-5.5-pro"],
  ],
  [
    GPT_5_2,
    [400_000, 128_000, "gpt-5.2", "gpt-5.4-mini", "gpt-5.4-nano"],
    [272_000, 128_000, "gpt-5.4", "gpt-5.5"],
  ],
  // The supplement has these too, but "gpt-5" above would match them first.
  [GPT_5_6, [272_000, 128_000, "gpt-5.6-sol", "gpt-5.6-terra"]],
  [thinkingGpt({ off: null, minimal: null, xhigh: "max" }), [272_000, 128_000, "gpt-5.6-luna"]],
  [GPT_6, [272_000, 128_000, "gpt-6-astra", "gpt-6-sol", "gpt-6-luna"]],
];

/**
 * The two groups after the families are listed for OpenAI alone.
 */
export const OPENAI_MODELS = [
  ...entries("azure", "azure-openai-responses", ...FAMILIES),
  ...entries(
    "openai",
    "openai-responses",
    ...FAMILIES,
    [TEXT, [16_385, 4096, "gpt-3.5-turbo"]],
    [thinkingGpt(onlyLevels("medium")), [128_000, 16_384, "gpt-5.3-chat-latest"]],
  ),
];
