/*
 * Builds the entries for Gemini models on Google's own API, grouped by the thinking levels they
 * take.
 */
import { entries, onlyLevels, THINKING_VISION, VISION } from "@/domain/models/catalog/rows";

/**
 * Gemini 2.5 Flash spreads this and then sets off to "none"; the key has to come last to replace
 * any value that onlyLevels gives it.
 */
const MINIMAL_TO_HIGH = onlyLevels("minimal", "low", "medium", "high");

export const GOOGLE_MODELS = entries(
  "google",
  "google-generative-ai",
  [VISION, [1_048_576, 8192, "gemini-2.0-flash", "gemini-2.0-flash-lite"]],
  [
    { ...THINKING_VISION, thinkingLevelMap: { ...MINIMAL_TO_HIGH, off: "none" } },
    [1_048_576, 65_536, "gemini-2.5-flash", "gemini-2.5-flash-lite"],
  ],
  [
    { ...THINKING_VISION, thinkingLevelMap: MINIMAL_TO_HIGH },
    [1_048_576, 65_536, "gemini-2.5-pro", "gemini-3-flash", "gemini-3.1-flash-lite"],
    [1_048_576, 65_536, "gemini-3.5-flash"],
    [1_048_576, 65_536, "gemini-flash-latest", "gemini-flash-lite-latest", "gemini-pro-latest"],
  ],
  [
    { ...THINKING_VISION, thinkingLevelMap: onlyLevels("low", "medium", "high") },
    [1_048_576, 65_536, "gemini-3-pro", "gemini-3.1-pro"],
  ],
);
