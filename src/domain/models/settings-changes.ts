import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import { normalizeBaseUrl, normalizeProviderId, sameModelService } from "./providers";
import type { RemoteModel } from "./remote-list";
import {
  type CustomModelConfig,
  customModelConfigSchema,
  findModelConfig,
  MAX_MODELS,
  type ModelSettings,
  modelSettingsSchema,
  selectAvailableModelId,
} from "./settings";

/** A listed model to save, with the id that it gets unless it is configured already. */
export interface ModelBatchEntry {
  readonly configId: string;
  readonly model: RemoteModel;
}

export interface PreparedModelBatch {
  readonly modelSettings: ModelSettings;
  /** The new and updated configurations, in the order of the entries. */
  readonly changed: readonly CustomModelConfig[];
}

const MAX_LABEL_LENGTH = 120;

/** The configuration as it is stored; throws when it is not valid. */
export function normalizeModelConfig(config: CustomModelConfig): CustomModelConfig {
  return parse(customModelConfigSchema, {
    ...config,
    label: resolveSavedModelLabel(config.label, config.modelId),
    provider: normalizeProviderId(config.provider),
    baseUrl: normalizeBaseUrl(config.baseUrl),
  });
}

/** `count` is the number of models that are saved together under one typed label. */
export function resolveSavedModelLabel(label: string, modelId: string, count = 1): string {
  const [name, id] = [label.trim(), modelId.trim()];
  if (name === "") return textStart(id, MAX_LABEL_LENGTH);
  return textStart(count <= 1 ? name : `${name}（${id}）`, MAX_LABEL_LENGTH);
}

/** Replaces the configuration with the same id, or appends it. */
export function withModelConfig(settings: ModelSettings, config: CustomModelConfig): ModelSettings {
  return withModels(settings, replacedOrAppended(settings.models, config));
}

export function withoutModelConfig(settings: ModelSettings, configId: string): ModelSettings {
  return withModels(
    settings,
    settings.models.filter(({ id }) => id !== configId),
  );
}

/**
 * Makes one configuration from the template for each listed model, updating those that exist. The
 * one being edited takes the first that is new, unless its own is among them.
 */
export function prepareModelBatch(
  settings: ModelSettings,
  template: CustomModelConfig,
  entries: readonly ModelBatchEntry[],
): PreparedModelBatch {
  if (entries.length === 0) {
    throw new QuillmereError("configuration", "请至少选择一个要保存的模型。");
  }
  const edited = findModelConfig(settings, template.id);
  if (template.managed || edited?.managed) {
    throw new QuillmereError("configuration", "请在对应的模型管理页操作。");
  }
  const configIdByModelId = new Map(entries.map(({ configId, model }) => [model.id, configId]));
  const isModel = (config: CustomModelConfig, modelId: string) =>
    !config.managed && config.modelId === modelId && sameModelService(config, template);
  const modelIds = [...configIdByModelId.keys()];
  const existingOf = (modelId: string) =>
    settings.models.find((config) => isModel(config, modelId));
  const keepsModel = edited === undefined || modelIds.some((modelId) => isModel(edited, modelId));
  const taken = modelIds.find((modelId) => !existingOf(modelId)) ?? modelIds[0];
  // A label that only repeats the old model's id would name the wrong one.
  const label = template.label.trim() === edited?.modelId ? "" : template.label;
  const changed = [...configIdByModelId].map(([modelId, configId]) => {
    const existing = existingOf(modelId);
    // The template's limits were set for the model being edited, and fit no other.
    const base =
      edited && isModel(edited, modelId) ? template : withPerModelFieldsOf(existing, template);
    return parse(customModelConfigSchema, {
      ...base,
      id: !keepsModel && modelId === taken ? edited.id : (existing?.id ?? configId),
      modelId,
      label: resolveSavedModelLabel(label, modelId, configIdByModelId.size),
    });
  });
  const models = changed.reduce(replacedOrAppended, settings.models);
  return { modelSettings: withModels(settings, models), changed };
}

function withPerModelFieldsOf(
  source: CustomModelConfig | undefined,
  template: CustomModelConfig,
): CustomModelConfig {
  const { requestModelId, contextWindow, maxTokens, supportsDeveloperRole, ...shared } = template;
  return {
    ...shared,
    ...(source?.requestModelId !== undefined && { requestModelId: source.requestModelId }),
    ...(source?.contextWindow !== undefined && { contextWindow: source.contextWindow }),
    ...(source?.maxTokens !== undefined && { maxTokens: source.maxTokens }),
    ...(source?.supportsDeveloperRole !== undefined && {
      supportsDeveloperRole: source.supportsDeveloperRole,
    }),
  };
}

function replacedOrAppended(
  models: readonly CustomModelConfig[],
  config: CustomModelConfig,
): readonly CustomModelConfig[] {
  const index = models.findIndex(({ id }) => id === config.id);
  return index === -1 ? [...models, config] : models.with(index, config);
}

/** The default stays while it can be selected. Retired models make room: see `removedModelIds`. */
export function withModels(
  settings: ModelSettings,
  models: readonly CustomModelConfig[],
): ModelSettings {
  const next = { ...settings, models: withinLimit(models) };
  return parse(modelSettingsSchema, { ...next, defaultModelId: selectAvailableModelId(next) });
}

/** The models that a change has removed, whose keys must go too. */
export function removedModelIds(before: ModelSettings, after: ModelSettings): readonly string[] {
  const kept = new Set(after.models.map(({ id }) => id));
  return before.models.map(({ id }) => id).filter((id) => !kept.has(id));
}

/**
 * Whether a change gives a model another address. Its key and the settings can't be written in one
 * step, so a model whose key changes too must be without one while the settings are written.
 */
export function changesAddress(before: ModelSettings, after: ModelSettings, id: string): boolean {
  const [from, to] = [findModelConfig(before, id), findModelConfig(after, id)];
  return from !== undefined && to !== undefined && from.baseUrl !== to.baseUrl;
}

/** A refresh puts the current models last, so the first retired ones are the oldest. */
function withinLimit(models: readonly CustomModelConfig[]): readonly CustomModelConfig[] {
  const excess = models.length - MAX_MODELS;
  if (excess <= 0) return models;
  const dropped = new Set(models.filter(({ managed }) => managed?.retired).slice(0, excess));
  if (dropped.size < excess) {
    const message = `模型配置总数不能超过 ${MAX_MODELS} 个，请先删除不用的模型。`;
    throw new QuillmereError("configuration", message);
  }
  return models.filter((model) => !dropped.has(model));
}
