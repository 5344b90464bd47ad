import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { normalizeBaseUrl, normalizeProviderId } from "@/domain/models/providers";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { RemoteModel, RemoteModelsRequest } from "@/domain/models/remote-list";
import {
  type CustomModelConfig,
  findModelConfig,
  type ModelSettings,
  modelSettingsSchema,
} from "@/domain/models/settings";
import {
  type ModelBatchEntry,
  normalizeModelConfig,
  removedModelIds,
  withModelConfig,
  withoutModelConfig,
} from "@/domain/models/settings-changes";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { type ModelSaveResult, saveModelBatch } from "./batch";
import type { KilnRemoteModelCatalog } from "./remote-catalog";
import { type ModelSettingsRepository, replaceModelSettings } from "./settings-repository";
import { loadStartupCredentials, type StartupCredentials } from "./startup-credentials";

export interface ModelSettingsServiceOptions {
  readonly repository: ModelSettingsRepository;
  readonly keys: SecureKeyStore;
  readonly remoteModels: Pick<KilnRemoteModelCatalog, "list">;
  /** Resolves when the model answered. The key is "" for a provider that needs none. */
  testConnection(model: CustomModelConfig, apiKey: string): Promise<void>;
}

/**
 * Keeps the author's own models and their keys in step: a change that fails restores both, and no
 * key is ever stored for another service's address. It has no lock and never reads the settings
 * file: callers make one change at a time, each on the settings that the last one returned.
 */
export class ModelSettingsService {
  constructor(private readonly options: ModelSettingsServiceOptions) {}

  loadCredentials(settings: ModelSettings): Promise<StartupCredentials> {
    return loadStartupCredentials(settings.models, this.options.keys);
  }

  /** Adds or replaces one configuration; with a batch, it is the template for several. */
  async save(
    settings: ModelSettings,
    config: CustomModelConfig,
    apiKey = "",
    batch?: readonly ModelBatchEntry[],
  ): Promise<ModelSaveResult> {
    const model = normalizeModelConfig(config);
    if (model.managed || findModelConfig(settings, model.id)?.managed) {
      throw new QuillmereError("configuration", "请在对应的免费模型或官方小站页面管理这个模型。");
    }
    assertHasAddress(model);
    const { repository, keys } = this.options;
    const template = { ...model, label: config.label.trim() };
    const saved = batch
      ? await saveModelBatch(repository, keys, settings, template, batch, apiKey)
      : await this.saveOne(settings, model, apiKey.trim());
    // Retired models have made room. The save stands even if one of their unused keys stays behind.
    for (const id of removedModelIds(settings, saved.modelSettings)) {
      await keys.deleteApiKey(id).catch(() => {});
    }
    return saved;
  }

  async setDefault(settings: ModelSettings, defaultModelId: string): Promise<ModelSettings> {
    const next = parse(modelSettingsSchema, { ...settings, defaultModelId });
    await replaceModelSettings(this.options.repository, settings, next);
    return next;
  }

  async delete(settings: ModelSettings, configId: string): Promise<ModelSettings> {
    if (findModelConfig(settings, configId)?.managed) {
      throw new QuillmereError("configuration", "请在对应的免费模型或官方小站页面停用这个模型。");
    }
    const previousKey = await this.keyToReplace(configId);
    const next = withoutModelConfig(settings, configId);
    await this.replaceKey(configId, "", previousKey);
    await this.saveOrRestoreKey(settings, next, configId, previousKey);
    return next;
  }

  async test(config: CustomModelConfig, apiKey = ""): Promise<void> {
    const model = normalizeModelConfig(config);
    assertHasAddress(model);
    const key = apiKey.trim() || (await this.storedKey(model.id));
    assertHasKey(model.provider, key, "请先填写或保存 API Key。");
    await this.options.testConnection(model, key);
  }

  /** The catalog refuses a missing key itself. */
  async listRemote(request: RemoteModelsRequest, apiKey = ""): Promise<readonly RemoteModel[]> {
    return this.options.remoteModels.list({
      provider: normalizeProviderId(request.provider),
      api: request.api,
      baseUrl: normalizeBaseUrl(request.baseUrl),
      apiKey: apiKey.trim() || (await this.storedKey(request.modelConfigId)),
    });
  }

  deleteApiKey(configId: string): Promise<void> {
    return this.options.keys.deleteApiKey(configId);
  }

  /** Without a previous key, the entry is deleted. */
  restoreApiKey(configId: string, previousKey: string | null): Promise<void> {
    return this.options.keys.setApiKey(configId, previousKey ?? "");
  }

  private async saveOne(
    settings: ModelSettings,
    model: CustomModelConfig,
    typedKey: string,
  ): Promise<ModelSaveResult> {
    const stored = findModelConfig(settings, model.id);
    // Another wire API at the same address is still served by whoever issued the key.
    const keepsService =
      !stored || (stored.provider === model.provider && stored.baseUrl === model.baseUrl);
    const keepsKey = typedKey === "" && keepsService;
    const previousKey = await (keepsKey ? this.storedKey(model.id) : this.keyToReplace(model.id));
    const key = keepsKey ? (previousKey ?? "") : typedKey;
    assertHasKey(model.provider, key, "请为该模型填写 API Key。");
    const modelSettings = withModelConfig(settings, model);

    // A model that moves has no key while its address is written: killed in between, the app must
    // send neither the new key to the old service nor the old key to the new one.
    if (!keepsKey) await this.replaceKey(model.id, keepsService ? key : "", previousKey);
    await this.saveOrRestoreKey(settings, modelSettings, model.id, previousKey);
    if (!keepsService && key !== "")
      await this.setKeyOrMoveBack(settings, model.id, key, previousKey);
    return { modelSettings, credentialConfigured: key !== "" };
  }

  private async setKeyOrMoveBack(
    previous: ModelSettings,
    configId: string,
    key: string,
    previousKey: string | null,
  ): Promise<void> {
    const { keys, repository } = this.options;
    try {
      await keys.setApiKey(configId, key);
    } catch (failure) {
      // In reverse order, and each step only if the one before it succeeded.
      await keys
        .deleteApiKey(configId)
        .then(() => repository.saveModelSettings(previous))
        .then(() => this.restoreApiKey(configId, previousKey))
        .catch(() => {}); // the first failure is told
      throw failure;
    }
  }

  private async replaceKey(
    configId: string,
    key: string,
    previousKey: string | null,
  ): Promise<void> {
    try {
      await this.options.keys.setApiKey(configId, key);
    } catch (failure) {
      // Android keeps the new value in memory when it fails to store it. The first failure is told.
      if (previousKey !== null) await this.restoreApiKey(configId, previousKey).catch(() => {});
      throw failure;
    }
  }

  private async saveOrRestoreKey(
    previous: ModelSettings,
    next: ModelSettings,
    configId: string,
    previousKey: string | null,
  ): Promise<void> {
    try {
      await replaceModelSettings(this.options.repository, previous, next);
    } catch (failure) {
      // Where the old key couldn't be read, the new one is better than none.
      if (previousKey !== null) await this.restoreApiKey(configId, previousKey);
      throw failure;
    }
  }

  private async storedKey(configId: string): Promise<string> {
    return (await this.options.keys.getApiKey(configId)) ?? "";
  }

  /** Null for a key that can't be read, which must not keep it from being replaced or deleted. */
  private keyToReplace(configId: string): Promise<string | null> {
    return this.storedKey(configId).catch(() => null);
  }
}

function assertHasAddress({ baseUrl }: CustomModelConfig): void {
  if (baseUrl === "") throw new QuillmereError("configuration", "请填写 API 地址。");
}

function assertHasKey(provider: string, key: string, refusal: string): void {
  if (key === "" && modelRequiresApiKey(provider))
    throw new QuillmereError("configuration", refusal);
}
