import { sleepForAgentTurnRetry as sleep } from "@/agent/loop/retry/policy";
import type { Platform } from "@/platform/platform";
import { WebSearchRateLimiter } from "@/services/web-search/rate-limiter";
import { createWebSearchPort } from "@/services/web-search/session";
import { WebSearchSettingsService } from "@/services/web-search/settings-service";
import { createWebSearchProviderTester } from "@/services/web-search/tester";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { SecureWebSearchKeyStore } from "@/storage/web-search/key-store";
import { FileWebSearchSettingsRepository } from "@/storage/web-search/settings-repository";
import type { AppStorage } from "./compose-storage";

/** Every agent must search through this port: its limiter spaces the requests of all runs. */
export function composeWebSearch(
  platform: Platform,
  { files, legacy }: AppStorage,
  modelKeys: SecureKeyStore,
) {
  const { fetch, clock, random, secrets } = platform;
  const webSearch = new WebSearchSettingsService({
    settings: new FileWebSearchSettingsRepository(files),
    keys: new SecureWebSearchKeyStore(secrets),
    tester: createWebSearchProviderTester(platform),
    models: async () => (await legacy.readModelSettings()).models,
    modelKeys,
    now: files.now,
  });
  const webSearchPort = createWebSearchPort(() => webSearch.resolveRuntime(), {
    fetch,
    clock,
    sleep,
    limiter: new WebSearchRateLimiter(clock, sleep),
    random: () => (random.bytes(1)[0] ?? 0) / 256,
  });
  return { webSearch, webSearchPort };
}
