/*
 * Fits the wanted run settings to a model: a thinking level or temperature is kept only if the
 * model lists it, and approval has to be requested unless "auto" is wanted.
 */
import type { CustomModelConfig } from "@/domain/models/settings";
import type { AgentRunSettings } from "./run-request";

export function defaultAgentRunSettings(model: CustomModelConfig): AgentRunSettings {
  return settingsForSelectedModel(model);
}

/** The wanted settings as far as the model offers them, and its defaults for the rest. */
export function settingsForSelectedModel(
  model: CustomModelConfig,
  wanted: Partial<AgentRunSettings> = {},
): AgentRunSettings {
  // "off" is always among the choices, listed or not. Without a match the result is undefined and
  // the model's default applies.
  const level = ["off", ...model.thinkingLevelOptions].find((one) => one === wanted.thinkingLevel);
  // Matches exactly, without rounding to a neighbour. A match of 0 survives, because `??` replaces
  // only null and undefined.
  const temperature = model.temperatureOptions.find((one) => one === wanted.temperature);
  return {
    approvalMode: wanted.approvalMode === "auto" ? "auto" : "request-approval",
    thinkingLevel: model.reasoning ? (level ?? model.defaultThinkingLevel) : "off",
    temperature: temperature ?? model.temperatureOptions[1],
  };
}
