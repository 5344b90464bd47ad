import { QuillmereError } from "@/domain/core/app-error";
import type { SecretStore } from "@/platform/platform";

export const MODEL_API_KEY_SECURE_STORE_PREFIX = "quillmere.model-api-key.v1.";
/** The one key of the oldest settings format. */
export const API_KEY_SECURE_STORE_KEY = "quillmere.openai-compatible.api-key.v1";

export function apiKeySecureStoreKey(configId: string): string {
  return MODEL_API_KEY_SECURE_STORE_PREFIX + configId;
}

/**
 * The API keys of the models, by the id of their configuration. Its errors never carry the device's
 * own as their cause, since that might quote the key.
 */
export class SecureKeyStore {
  constructor(private readonly secrets: SecretStore) {}

  getApiKey(configId: string): Promise<string | null> {
    return this.secrets
      .get(apiKeySecureStoreKey(configId))
      .catch(failWith("无法读取系统安全区中的 API Key。"));
  }

  /** An empty key deletes the entry. */
  setApiKey(configId: string, key: string): Promise<void> {
    if (key === "") return this.deleteApiKey(configId);
    return this.secrets
      .set(apiKeySecureStoreKey(configId), key)
      .catch(failWith("无法将 API Key 保存到系统安全区。"));
  }

  deleteApiKey(configId: string): Promise<void> {
    return this.secrets
      .delete(apiKeySecureStoreKey(configId))
      .catch(failWith("无法从系统安全区删除 API Key。"));
  }

  /** Returns whether the configuration has a key now. The old entry goes only once its copy is sound. */
  async migrateLegacyApiKey(configId: string): Promise<boolean> {
    if (await this.getApiKey(configId)) return true;
    const fail = failWith("无法迁移系统安全区中的旧 API Key。");
    const key = await this.secrets.get(API_KEY_SECURE_STORE_KEY).catch(fail);
    if (!key) return false;
    await this.setApiKey(configId, key);
    if ((await this.getApiKey(configId)) !== key) {
      // Left in place, the bad copy would pass for a finished migration at the next start.
      await this.deleteApiKey(configId);
      fail();
    }
    await this.secrets.delete(API_KEY_SECURE_STORE_KEY).catch(fail);
    return true;
  }
}

export function failWith(message: string): () => never {
  return () => {
    throw new QuillmereError("storage", message);
  };
}
