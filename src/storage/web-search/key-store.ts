/*
 * Keeps the API keys for web search in the platform's secret store, by giving the general key
 * store a naming function and its error messages.
 */
import type { WebSearchProviderId } from "@/domain/web-search/providers";
import type { SecretStore } from "@/platform/platform";
import { ApiKeyStore } from "@/storage/api-keys/key-store";

/**
 * Part of the name of each stored key: with another prefix, keys saved before would not be found.
 */
const WEB_SEARCH_API_KEY_SECURE_STORE_PREFIX = "quillmere.web-search-api-key.v1.";

function webSearchKeySecureStoreKey(providerId: WebSearchProviderId): string {
  return WEB_SEARCH_API_KEY_SECURE_STORE_PREFIX + providerId;
}

/** One key for each provider. */
export class SecureWebSearchKeyStore extends ApiKeyStore<WebSearchProviderId> {
  constructor(secrets: SecretStore) {
    super(secrets, webSearchKeySecureStoreKey, {
      get: "无法读取系统安全区中的联网搜索密钥。",
      set: "无法将联网搜索密钥保存到系统安全区。",
      delete: "无法从系统安全区删除联网搜索密钥。",
    });
  }
}
