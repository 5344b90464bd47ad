import { QuillmereError } from "@/domain/core/app-error";
import {
  type CustomModelConfig,
  findModelConfig,
  MAX_MODELS,
  type ModelSettings,
} from "@/domain/models/settings";
import { isUsable, type ManagedCatalog, type ManagedSource } from "./config";

type Managed = NonNullable<CustomModelConfig["managed"]>;

/** A key to store, or null to delete one, by the id of the configuration. Other keys stay. */
export type KeyChanges = ReadonlyMap<string, string | null>;

/**
 * The downloaded models go last and keep the author's switch. Those that the source no longer lists
 * stay where they are, retired.
 */
export function foldCatalog(
  settings: ModelSettings,
  source: ManagedSource,
  catalog: ManagedCatalog,
): { readonly models: readonly CustomModelConfig[]; readonly keyChanges: KeyChanges } {
  if (catalog.models.some(({ managed }) => managed?.source !== source)) {
    throw new QuillmereError("protocol", "模型目录来源无效。");
  }
  if (catalog.models.length > MAX_MODELS) {
    throw new QuillmereError("protocol", `小站提供的模型超过 ${MAX_MODELS} 个，暂时无法保存。`);
  }
  const listedIds = new Set(catalog.models.map(({ id }) => id));
  const kept = settings.models
    .filter(({ id }) => !listedIds.has(id))
    .map((model) => (model.managed?.source === source ? withManaged(model, RETIRED) : model));
  const keyChanges = new Map<string, string | null>(catalog.credentials);
  const downloaded = catalog.models.map((model) => {
    const stored = findModelConfig(settings, model.id);
    if (!stored?.managed) return withManaged(model, { enabled: source === "site" });
    // The old key must not be sent to the new service.
    const hasMoved = stored.baseUrl !== model.baseUrl || stored.provider !== model.provider;
    if (hasMoved && !keyChanges.has(model.id)) keyChanges.set(model.id, null);
    return withManaged(model, { enabled: stored.managed.enabled && !stored.managed.retired });
  });
  return { models: [...kept, ...downloaded], keyChanges };
}

export function withModelEnabled(
  settings: ModelSettings,
  id: string,
  enabled: boolean,
): readonly CustomModelConfig[] {
  const target = findModelConfig(settings, id);
  if (!target?.managed || (enabled && !isUsable(target))) {
    throw new QuillmereError("configuration", "这个模型当前不可启用，请刷新目录。");
  }
  return settings.models.map((one) => (one === target ? withManaged(one, { enabled }) : one));
}

const RETIRED = { enabled: false, available: false, retired: true };

function withManaged(model: CustomModelConfig, changes: Partial<Managed>): CustomModelConfig {
  return model.managed ? { ...model, managed: { ...model.managed, ...changes } } : model;
}
