import type { CustomModelConfig, ModelSettings } from "@/domain/models/settings";

/** The author's own configurations; the official service's have pages of their own. */
export function customModels({ models }: ModelSettings): readonly CustomModelConfig[] {
  return models.filter(({ managed }) => managed === undefined);
}

/** For the row in the settings overview. */
export function customModelsSummary(settings: ModelSettings): string {
  const models = customModels(settings);
  if (models.length === 0) return "未配置";
  const defaultModel = models.find(({ id }) => id === settings.defaultModelId);
  return defaultModel?.label ?? `${models.length} 个模型`;
}
