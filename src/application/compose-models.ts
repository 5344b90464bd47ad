/*
 * Sets up the key store, the usage ledger and the model settings service. The first two are also
 * returned on their own, because the agents, the teams and the analysis need the same instances
 * for their model calls.
 */
import { testMobileModelConnection } from "@/agent/transport/runtime/connection-test";
import { logModelTransportDiagnostic } from "@/agent/transport/runtime/transport-diagnostics";
import type { Platform } from "@/platform/platform";
import { KilnRemoteModelCatalog } from "@/services/models/remote-catalog";
import { ModelSettingsService } from "@/services/models/settings-service";
import { SecureKeyStore } from "@/storage/models/key-store";
import { FileModelUsageLedger } from "@/storage/models/usage-ledger";
import type { AppStorage } from "./compose-storage";

/** What every agent needs to call a model. */
export interface ModelAccess {
  readonly keys: SecureKeyStore;
  readonly modelUsage: FileModelUsageLedger;
}

/** Whatever else calls a model must use this ledger: its queue is the only lock on its file. */
export function composeModels(platform: Platform, { files, legacy }: AppStorage) {
  const { fetch, random, secrets } = platform;
  const keys = new SecureKeyStore(secrets);
  const modelUsage = new FileModelUsageLedger(files);
  const models = new ModelSettingsService({
    repository: legacy,
    keys,
    remoteModels: new KilnRemoteModelCatalog(fetch, random),
    // A connection test calls a model as well, so its usage goes into the shared ledger. The key
    // to test arrives as an argument, and this callback does not look it up in `keys`.
    testConnection: (model, apiKey) =>
      testMobileModelConnection({
        platform,
        model,
        apiKey,
        diagnostic: logModelTransportDiagnostic,
        usage: modelUsage,
      }),
  });
  return { keys, modelUsage, models };
}
