import { QuillmereError } from "@/domain/core/app-error";
import { sameModelService } from "@/domain/models/providers";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { CustomModelConfig, ModelSettings } from "@/domain/models/settings";
import {
  findModelConfig,
  type ModelBatchEntry,
  prepareModelBatch,
} from "@/domain/models/settings-changes";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { type ModelSettingsRepository, replaceModelSettings } from "./settings-repository";

export interface ModelSaveResult {
  readonly modelSettings: ModelSettings;
  readonly credentialConfigured: boolean;
  /** Of a batch: whether each changed configuration has a key. */
  readonly credentials?: Readonly<Record<string, boolean>>;
}

/** A configuration's key before the batch; "" for none. */
interface PreviousKey {
  readonly id: string;
  readonly key: string;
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
  const sharedKey = apiKey.trim() || (keepsService ? await readKey(keys, template.id) : "");
  const previous: PreviousKey[] = [];
  for (const { id } of changed) previous.push({ id, key: await readKey(keys, id) });
  if (sharedKey === "" && modelRequiresApiKey(template.provider)) {
    throw new QuillmereError("configuration", "请为当前服务填写 API Key。");
  }

  const touched: PreviousKey[] = [];
  try {
    for (const entry of previous) {
      touched.push(entry); // first, since a write that fails may still have changed the entry
      await keys.setApiKey(entry.id, sharedKey);
    }
    await replaceModelSettings(repository, settings, modelSettings);
  } catch (cause) {
    throw new QuillmereError(
      "storage",
      (await restoreKeys(keys, touched))
        ? "批量模型配置保存失败，已保留原有配置。"
        : "模型密钥恢复失败，请重新添加密钥后重试。",
      { cause },
    );
  }
  const credentialConfigured = sharedKey !== "";
  const credentials = Object.fromEntries(changed.map(({ id }) => [id, credentialConfigured]));
  return { modelSettings, credentialConfigured, credentials };
}

async function readKey(keys: SecureKeyStore, configId: string): Promise<string> {
  try {
    return (await keys.getApiKey(configId)) ?? "";
  } catch (cause) {
    throw new QuillmereError("storage", "无法读取模型密钥，请重试。", { cause });
  }
}

/** Restores as many as it can, last first, and tells whether those were all. */
async function restoreKeys(
  keys: SecureKeyStore,
  touched: readonly PreviousKey[],
): Promise<boolean> {
  let allRestored = true;
  for (const { id, key } of touched.toReversed()) {
    await keys.setApiKey(id, key).catch(() => {
      allRestored = false;
    });
  }
  return allRestored;
}
