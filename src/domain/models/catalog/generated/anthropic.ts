/*
 * Builds the entries for Claude models at Anthropic, in groups that pair shared traits with rows
 * of context window, output limit and ids. The exported traits extend one another by spreading and
 * are used for Bedrock too, so a change to one reaches later generations and both providers.
 */
import { entries, THINKING_VISION } from "@/domain/models/catalog/rows";

export const CLAUDE_4_5 = { ...THINKING_VISION, compat: { supportsStrictTools: true } };

export const CLAUDE_4_6 = {
  ...THINKING_VISION,
  thinkingLevelMap: { xhigh: null, max: "max" },
  compat: { ...CLAUDE_4_5.compat, forceAdaptiveThinking: true },
};

/**
 * Strict tools and adaptive thinking carry over from the generation before.
 */
export const CLAUDE_4_7 = {
  ...THINKING_VISION,
  thinkingLevelMap: { xhigh: "xhigh", max: "max" },
  compat: { ...CLAUDE_4_6.compat, supportsTemperature: false },
};

/**
 * A null for off is what alwaysThinks looks for. The switches come from CLAUDE_4_6, so
 * supportsTemperature stays unset.
 */
export const CLAUDE_FABLE = {
  ...THINKING_VISION,
  thinkingLevelMap: { off: null, xhigh: "xhigh", max: "max" },
  compat: CLAUDE_4_6.compat,
};

/**
 * Kept out of CLAUDE_FABLE because Bedrock uses that one, and these extras apply to Anthropic's
 * own entry.
 */
const FABLE_COMPAT = {
  ...CLAUDE_FABLE.compat,
  supportsMidConvoSystemMessages: true,
  supportsMidConvoToolChanges: true,
  allowedFallbackModels: ["claude-opus-4-8", "claude-opus-5"].map((model) => ({
    provider: "anthropic",
    model,
    cost: { input: 5, output: 25, cacheRead: 0.5, cacheWrite: 6.25 },
  })),
};

export const ANTHROPIC_MODELS = entries(
  "anthropic",
  "anthropic-messages",
  [
    THINKING_VISION,
    [200_000, 64_000, "claude-3-7-sonnet-20250219", "claude-sonnet-4-20250514"],
    [200_000, 32_000, "claude-opus-4-20250514"],
  ],
  [
    CLAUDE_4_5,
    [200_000, 32_000, "claude-opus-4-1", "claude-opus-4-1-20250805"],
    [200_000, 64_000, "claude-haiku-4-5", "claude-haiku-4-5-20251001"],
    [200_000, 64_000, "claude-sonnet-4-5", "claude-sonnet-4-5-20250929"],
    [200_000, 64_000, "claude-opus-4-5", "claude-opus-4-5-20251101"],
  ],
  [CLAUDE_4_6, [1_000_000, 64_000, "claude-sonnet-4-6"], [1_000_000, 128_000, "claude-opus-4-6"]],
  [
    CLAUDE_4_7,
    [1_000_000, 128_000, "claude-opus-4-7", "claude-opus-4-8", "claude-opus-5", "claude-sonnet-5"],
  ],
  [{ ...CLAUDE_FABLE, compat: FABLE_COMPAT }, [1_000_000, 128_000, "claude-fable-5"]],
);
