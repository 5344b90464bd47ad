import { createDefaultModelConfig, providerPreset } from "@/domain/models/providers";
import {
  type CustomModelConfig,
  DEFAULT_MODEL_SETTINGS,
  type ModelSettings,
} from "@/domain/models/settings";
import { type ModelBatchEntry, withModelConfig } from "@/domain/models/settings-changes";
import type { ModelUsageRecord } from "@/domain/models/usage-records";

/** A valid DeepSeek configuration whose label and model id are its id. */
export function modelConfig(
  id: string,
  changes: Partial<CustomModelConfig> = {},
): CustomModelConfig {
  return {
    ...createDefaultModelConfig(id),
    ...providerPreset("deepseek"),
    label: id,
    modelId: id,
    ...changes,
  };
}

export function settingsWith(...models: readonly CustomModelConfig[]): ModelSettings {
  return models.reduce(withModelConfig, DEFAULT_MODEL_SETTINGS);
}

/** A new configuration for the model "x" gets the id "new-x". */
export function batchOf(...modelIds: readonly string[]): readonly ModelBatchEntry[] {
  return modelIds.map((id) => ({ configId: `new-${id}`, model: { id } }));
}

/** One call of the model "a" that used ten tokens. */
export function usageRecord(id: string, changes: Partial<ModelUsageRecord> = {}): ModelUsageRecord {
  return {
    id,
    occurredAt: "2026-03-10T12:00:00.000Z",
    model: { configId: "a", label: "a", provider: "deepseek", modelId: "a" },
    module: "writing",
    actor: "main",
    status: "completed",
    tokens: { input: 4, output: 3, cacheRead: 2, cacheWrite: 1, total: 10 },
    ...changes,
  };
}
