import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type { SecretStore } from "@/platform/platform";
import { failWith } from "@/storage/models/key-store";

export const WEB_SEARCH_API_KEY_SECURE_STORE_PREFIX = "quillmere.web-search-api-key.v1.";

export function webSearchKeySecureStoreKey(providerId: WebSearchProviderId): string {
  return WEB_SEARCH_API_KEY_SECURE_STORE_PREFIX + providerId;
}

/** One key for each provider. Its errors have no cause, since the device's might quote the key. */
export class SecureWebSearchKeyStore {
  constructor(private readonly secrets: SecretStore) {}

  getApiKey(providerId: WebSearchProviderId): Promise<string | null> {
    return this.secrets
      .get(webSearchKeySecureStoreKey(providerId))
      .catch(failWith("无法读取系统安全区中的联网搜索密钥。"));
  }

  /** An empty or absent key deletes the entry. */
  setApiKey(providerId: WebSearchProviderId, key: string | null): Promise<void> {
    if (!key) return this.deleteApiKey(providerId);
    return this.secrets
      .set(webSearchKeySecureStoreKey(providerId), key)
      .catch(failWith("无法将联网搜索密钥保存到系统安全区。"));
  }

  deleteApiKey(providerId: WebSearchProviderId): Promise<void> {
    return this.secrets
      .delete(webSearchKeySecureStoreKey(providerId))
      .catch(failWith("无法从系统安全区删除联网搜索密钥。"));
  }
}
