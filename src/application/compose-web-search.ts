import { sleepForAgentTurnRetry as sleep } from "@/agent/loop/retry/policy";
import type { WebSearchPort } from "@/agent/writing/session/services";
import { webToolEventSummary } from "@/domain/web-search/tool-details";
import type { Platform } from "@/platform/platform";
import { WebSearchRateLimiter } from "@/services/web-search/rate-limiter";
import { openRunWebSearch } from "@/services/web-search/run-handle";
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
  const environment = {
    fetch,
    clock,
    sleep,
    limiter: new WebSearchRateLimiter(clock, sleep),
    random: () => (random.bytes(1)[0] ?? 0) / 256,
  };
  const resolver = () => webSearch.resolveRuntime();
  const webSearchPort: WebSearchPort = {
    openRunWebSearch: ({ webSearchEnabled: mainEnabled = false, team, authorTexts, signal }) =>
      openRunWebSearch(
        { resolver, mainEnabled, members: team?.definitions, authorTexts, signal },
        environment,
      ),
    webToolEventSummary,
  };
  return { webSearch, webSearchPort };
}
