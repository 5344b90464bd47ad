import { QuillmereError } from "@/domain/core/app-error";
import { foldCatalog, type KeyChanges, withModelEnabled } from "@/domain/models/managed/changes";
import { type ManagedSource, managedModels } from "@/domain/models/managed/config";
import type { SiteQuota } from "@/domain/models/managed/quota";
import {
  normalizeQuotaSourceKey,
  SAME_SOURCE_KEY,
  type SiteQuotaMerge,
} from "@/domain/models/managed/quota-merge";
import type { CustomModelConfig, ModelSettings } from "@/domain/models/settings";
import { removedModelIds, withModels } from "@/domain/models/settings-changes";
import { changeKeysAndSave, type KeyChange, readableKey } from "@/services/models/key-changes";
import type { ModelSettingsRepository } from "@/services/models/settings-repository";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import type { SecureKeyStore } from "@/storage/models/key-store";
import type { HttpManagedModelGateway } from "./gateway";

export interface ManagedModelsCommit {
  readonly modelSettings: ModelSettings;
  /** Whether a model has a key. Those whose key can't be read now are missing. */
  readonly credentials: Readonly<Record<string, boolean>>;
}

/**
 * Keeps the official service's models in the model settings, and their keys in step with them.
 * Each operation works on the settings that it is given, and refuses while another one runs.
 */
export class ManagedModelsService {
  private isBusy = false;

  constructor(
    private readonly repository: ModelSettingsRepository,
    private readonly keys: SecureKeyStore,
    private readonly gateway: HttpManagedModelGateway,
  ) {}

  /** Without a new key, the site is asked with the stored one. */
  refresh(
    settings: ModelSettings,
    source: ManagedSource,
    key = "",
    beforeWriting = async () => {},
  ): Promise<ManagedModelsCommit> {
    return this.exclusive(async () => {
      const catalog =
        source === "free"
          ? await this.gateway.downloadFree()
          : await this.gateway.downloadSite(key.trim() || (await this.siteKey(settings)));
      const { models, keyChanges } = foldCatalog(settings, source, catalog);
      await beforeWriting();
      return this.commit(settings, models, keyChanges);
    });
  }

  setEnabled(settings: ModelSettings, id: string, enabled: boolean): Promise<ManagedModelsCommit> {
    return this.exclusive(async () => {
      const models = withModelEnabled(settings, id, enabled);
      if (enabled && !(await readableKey(this.keys, id))) {
        const message = "模型密钥不可用，请先刷新目录或重新添加小站密钥。";
        throw new QuillmereError("configuration", message);
      }
      return this.commit(settings, models);
    });
  }

  clearSite(settings: ModelSettings): Promise<ManagedModelsCommit> {
    const others = settings.models.filter(({ managed }) => managed?.source !== "site");
    return this.exclusive(() => this.commit(settings, others));
  }

  queryQuota(settings: ModelSettings): Promise<SiteQuota> {
    return this.exclusive(async () => this.gateway.queryQuota(await this.siteKey(settings)));
  }

  mergeQuota(settings: ModelSettings, typedSourceKey: string): Promise<SiteQuotaMerge> {
    return this.exclusive(async () => {
      const sourceKey = normalizeQuotaSourceKey(typedSourceKey);
      const key = await this.siteKey(settings);
      if (key === sourceKey) throw new QuillmereError("configuration", SAME_SOURCE_KEY);
      return this.gateway.mergeQuota(key, sourceKey);
    });
  }

  private async exclusive<T>(work: () => Promise<T>): Promise<T> {
    if (this.isBusy) throw new QuillmereError("busy", "正在更新模型，请稍候。");
    this.isBusy = true;
    try {
      return await work();
    } finally {
      this.isBusy = false;
    }
  }

  /** Every current site model holds the key that it was listed with, so the first stands for all. */
  private async siteKey(settings: ModelSettings): Promise<string> {
    const model = managedModels(settings, "site").find(({ managed }) => !managed?.retired);
    const key =
      model &&
      (await this.keys.getApiKey(model.id).catch((cause) => {
        throw new QuillmereError("storage", "无法读取小站密钥，请重新添加后重试。", { cause });
      }));
    if (!key) throw new QuillmereError("configuration", "请先添加官方小站模型密钥。");
    return key;
  }

  /** A model that leaves the settings loses its key. A key that can't be read stays as it is. */
  private async commit(
    settings: ModelSettings,
    models: readonly CustomModelConfig[],
    keyChanges: KeyChanges = new Map(),
  ): Promise<ManagedModelsCommit> {
    const modelSettings = withModels(settings, models);
    const removedIds = removedModelIds(settings, modelSettings);
    const wanted = new Map([...keyChanges, ...removedIds.map((id) => [id, null] as const)]);
    const ids = [...modelSettings.models.map(({ id }) => id), ...removedIds];
    const entries = await mapConcurrently(ids, async (id) => {
      const previous = await readableKey(this.keys, id);
      const next = wanted.get(id);
      return { id, previous, next: next === undefined ? previous : next };
    });
    const changes = entries.flatMap(({ id, previous, next }): KeyChange | [] =>
      next === undefined || next === previous ? [] : { id, previous, next },
    );
    await changeKeysAndSave(this.keys, changes, {
      repository: this.repository,
      previous: settings,
      next: modelSettings,
      rolledBackText: "模型配置保存失败，已保留原有配置。",
    });
    const kept = entries.slice(0, modelSettings.models.length);
    const credentials = Object.fromEntries(
      kept.flatMap(({ id, next }) => (next === undefined ? [] : [[id, Boolean(next)]])),
    );
    return { modelSettings, credentials };
  }
}
