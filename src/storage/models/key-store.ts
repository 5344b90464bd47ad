import type { SecretStore } from "@/platform/platform";
import { ApiKeyStore, failWith } from "@/storage/api-keys/key-store";

const MODEL_API_KEY_SECURE_STORE_PREFIX = "quillmere.model-api-key.v1.";
/** The one key of the oldest settings format. */
const API_KEY_SECURE_STORE_KEY = "quillmere.openai-compatible.api-key.v1";

export function apiKeySecureStoreKey(configId: string): string {
  return MODEL_API_KEY_SECURE_STORE_PREFIX + configId;
}

/** The API keys of the models, by the id of their configuration. */
export class SecureKeyStore extends ApiKeyStore<string> {
  constructor(secrets: SecretStore) {
    super(secrets, apiKeySecureStoreKey, {
      get: "无法读取系统安全区中的 API Key。",
      set: "无法将 API Key 保存到系统安全区。",
      delete: "无法从系统安全区删除 API Key。",
    });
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
