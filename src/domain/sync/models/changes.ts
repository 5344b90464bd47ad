import { QuillmereError } from "@/domain/core/app-error";
import type { ModelSettings } from "@/domain/models/settings";
import { removedModelIds, withModels } from "@/domain/models/settings-changes";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import { SYNC_MODEL_KEY_MAX_LENGTH, type SyncModelConfig, syncedModelOf } from "./item";

const MAX_CUSTOM_MODELS = 100;

export interface SyncModelEntry {
  readonly model: SyncModelConfig;
  readonly apiKey?: string;
}

export interface SyncModelChange {
  readonly id: string;
  /** What this device must still have, with null for nothing that syncs. Absent: anything. */
  readonly expected?: SyncModelEntry | null;
  /** Null deletes the model and its key. */
  readonly next: SyncModelEntry | null;
}

/** By configuration id; null for no key. */
type ApiKeys = ReadonlyMap<string, string | null>;

/** Null for a model that stays on its device. */
export function withSyncKey(
  model: SyncModelConfig | null,
  apiKey: string | null,
): SyncModelEntry | null {
  if (model === null || (apiKey ?? "").length > SYNC_MODEL_KEY_MAX_LENGTH) return null;
  return apiKey ? { model, apiKey } : { model };
}

/** Gives the new settings, and the keys to store or delete with them. */
export function applySyncedModelChanges(
  settings: ModelSettings,
  changes: readonly SyncModelChange[],
  currentKeys: ApiKeys = new Map(),
): { readonly settings: ModelSettings; readonly keys: ApiKeys } {
  const models = new Map(settings.models.map((model) => [model.id, model]));
  const keys = new Map<string, string | null>();
  for (const { id, expected, next } of changes) {
    const local = models.get(id) ?? null;
    if (local?.managed) throw refusal("这个模型由 Quillmere 托管。");
    const current = withSyncKey(syncedModelOf(local), currentKeys.get(id) ?? null);
    if (expected !== undefined && stableSyncJson(current) !== stableSyncJson(expected)) {
      throw refusal("模型配置已在本机修改，请重新同步。");
    }
    if (next === null) models.delete(id);
    else models.set(id, next.model);
    keys.set(id, next?.apiKey ?? null);
  }
  const changed = [...models.values()];
  if (changed.filter(({ managed }) => !managed).length > MAX_CUSTOM_MODELS) {
    throw refusal("自定义模型数量已达上限，请先删除不用的模型。");
  }
  const next = withModels(settings, changed);
  for (const id of removedModelIds(settings, next)) keys.set(id, null);
  return { settings: next, keys };
}

function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
