import type { CustomModelConfig } from "@/domain/models/settings";
import { LEGACY_MODEL_CONFIG_ID } from "@/domain/models/settings-migration";
import type { SecureKeyStore } from "@/storage/models/key-store";

export interface StartupCredentials {
  /** Whether a key is saved, by the id of the configuration. */
  readonly configured: Readonly<Record<string, boolean>>;
  readonly warnings: readonly string[];
}

const MAX_CONCURRENT_READS = 4;

/** Migrates the legacy key and finds out which models have keys. What fails becomes a warning. */
export async function loadStartupCredentials(
  models: readonly CustomModelConfig[],
  keys: SecureKeyStore,
): Promise<StartupCredentials> {
  const migrationWarnings = await migrateLegacyKey(models, keys);
  const hasKey = await readKeyFlags(models, keys);
  const unreadable = models.filter(({ id }) => !hasKey.has(id));
  return {
    configured: Object.fromEntries(models.map(({ id }) => [id, hasKey.get(id) ?? false])),
    warnings: [
      ...migrationWarnings,
      ...unreadable.map(({ label }) => `无法读取“${label}”的 API Key，请重新保存。`),
    ],
  };
}

async function migrateLegacyKey(
  models: readonly CustomModelConfig[],
  keys: SecureKeyStore,
): Promise<readonly string[]> {
  if (!models.some(({ id }) => id === LEGACY_MODEL_CONFIG_ID)) return [];
  return keys.migrateLegacyApiKey(LEGACY_MODEL_CONFIG_ID).then(
    () => [],
    () => ["旧 API Key 暂未完成迁移，请在“自定义模型”页重新保存。"],
  );
}

/** A model whose key can't be read has no entry. */
async function readKeyFlags(
  models: readonly CustomModelConfig[],
  keys: SecureKeyStore,
): Promise<ReadonlyMap<string, boolean>> {
  const hasKey = new Map<string, boolean>();
  const waiting = [...models];
  async function work(): Promise<void> {
    for (let model = waiting.shift(); model; model = waiting.shift()) {
      const key = await keys.getApiKey(model.id).catch(() => undefined);
      if (key !== undefined) hasKey.set(model.id, Boolean(key));
    }
  }
  await Promise.all(Array.from({ length: MAX_CONCURRENT_READS }, work));
  return hasKey;
}
