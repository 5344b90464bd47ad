import { QuillmereError } from "@/domain/core/app-error";
import { sameModelService } from "@/domain/models/providers";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import {
  type CustomModelConfig,
  findModelConfig,
  type ModelSettings,
} from "@/domain/models/settings";
import { type ModelBatchEntry, prepareModelBatch } from "@/domain/models/settings-changes";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { changeKeysAndSave, type KeyChange, readableKey } from "./key-changes";
import type { ModelSettingsRepository } from "./settings-repository";

export interface ModelSaveResult {
  readonly modelSettings: ModelSettings;
  readonly credentialConfigured: boolean;
  /** Of a batch: whether each changed configuration has a key. */
  readonly credentials?: Readonly<Record<string, boolean>>;
}

/** Saves several models of one service. They all end with the same key, or all without one. */
export async function saveModelBatch(
  repository: ModelSettingsRepository,
  keys: SecureKeyStore,
  settings: ModelSettings,
  template: CustomModelConfig,
  entries: readonly ModelBatchEntry[],
  apiKey = "",
): Promise<ModelSaveResult> {
  const { modelSettings, changed } = prepareModelBatch(settings, template, entries);
  const edited = findModelConfig(settings, template.id);
  const keepsService = edited !== undefined && sameModelService(edited, template);
  const sharedKey = apiKey.trim() || (keepsService ? await storedKey(keys, template.id) : "");
  const changes: KeyChange[] = [];
  for (const { id } of changed) {
    changes.push({ id, previous: await readableKey(keys, id), next: sharedKey });
  }
  if (sharedKey === "" && modelRequiresApiKey(template.provider)) {
    throw new QuillmereError("configuration", "请为当前服务填写 API Key。");
  }

  await changeKeysAndSave(keys, changes, {
    repository,
    previous: settings,
    next: modelSettings,
    rolledBackText: "批量模型配置保存失败，已保留原有配置。",
  });
  const credentialConfigured = sharedKey !== "";
  const credentials = Object.fromEntries(changed.map(({ id }) => [id, credentialConfigured]));
  return { modelSettings, credentialConfigured, credentials };
}

/** The others would lose theirs if one that can't be read counted as absent. */
async function storedKey(keys: SecureKeyStore, configId: string): Promise<string> {
  try {
    return (await keys.getApiKey(configId)) ?? "";
  } catch (cause) {
    const message = "无法读取已保存的 API Key，请重新填写。";
    throw new QuillmereError("storage", message, { cause });
  }
}
