import { sleepForAgentTurnRetry } from "@/agent/loop/retry/policy";
import type { SyncWorkspace } from "@/domain/sync/ports";
import type { Platform } from "@/platform/platform";
import { createConversationSync } from "@/services/sync/conversations/service";
import type { SyncEngineOptions } from "@/services/sync/options";
import { createSyncRuntime } from "@/services/sync/runtime";
import { DeviceSyncService } from "@/services/sync/service";
import { WebDavSyncTransport } from "@/services/sync/webdav/transport";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { createConversationSyncAccess } from "@/storage/sync/conversation-access";
import {
  immediateConversationLease,
  mobileConversationPort,
} from "@/storage/sync/conversations/port";
import {
  createMobileModelSync,
  withModelConfigSync,
  withSealedInitialization,
} from "@/storage/sync/models";
import { FileSyncPackCache } from "@/storage/sync/pack-cache";
import { MobileSyncCredentialStore } from "@/storage/sync/settings/credential-store";
import { MobileSyncMetadataStore } from "@/storage/sync/settings/metadata-store";
import { SyncSecretVault } from "@/storage/sync/settings/secret-vault";
import type { AppStorage } from "./compose-storage";
import type { WithSyncWrite } from "./sync/with-sync-write";

/** Builds device sync. Whatever it writes into the workspace passes the store's gate. */
export function composeSync(
  platform: Platform,
  storage: AppStorage,
  keys: SecureKeyStore,
  withSyncWrite: WithSyncWrite,
): DeviceSyncService {
  const { fetch, secrets, clock, random } = platform;
  const { files, queue, conversations, legacy, deviceSyncWorkspace } = storage;
  const { backend } = files;
  const runtime = createSyncRuntime(platform);
  const metadata = new MobileSyncMetadataStore(files, new SyncSecretVault(secrets));
  const models = createMobileModelSync({
    settings: legacy,
    keys,
    wasSynced: async (key) => Boolean((await metadata.read())?.baselines[key]?.item),
  });
  const workspace = withSealedInitialization(
    withModelConfigSync(deviceSyncWorkspace, models),
    (record) => metadata.seal(record),
  );
  const gated = behindGate(workspace, withSyncWrite, () => deviceSyncWorkspace.needsRecovery());
  const recover = async () => {
    await gated.recover();
    // Or half of a library's change would be uploaded. One that stays stuck refuses sync's writes.
    await storage.libraryFiles.recover();
  };
  const options: SyncEngineOptions = {
    metadata,
    credentials: new MobileSyncCredentialStore(secrets),
    workspace: { ...gated, recover },
    packs: new FileSyncPackCache(backend),
    runtime,
    transport: (config, password) =>
      new WebDavSyncTransport(config, password, fetch, {
        clock,
        random,
        sleep: sleepForAgentTurnRetry,
      }),
  };
  const access = createConversationSyncAccess({
    backend,
    queue,
    conversations,
    proposals: storage.agent.proposals,
    workspace: deviceSyncWorkspace,
  });
  const conversationSync = createConversationSync({
    store: storage.conversationSyncState,
    port: (key) =>
      mobileConversationPort({
        key,
        access,
        hash: runtime.hashNatively,
        createId: runtime.id,
        now: runtime.now,
        withSyncWrite,
      }),
    lease: immediateConversationLease,
    busy: () => false,
  });
  return new DeviceSyncService(options, conversationSync);
}

function behindGate(
  port: SyncWorkspace,
  withSyncWrite: WithSyncWrite,
  needsRecovery: () => Promise<boolean>,
): SyncWorkspace {
  return {
    ...port,
    // A replay changes files too. Without the reload, the editor would save its old text over them.
    recover: async () =>
      (await needsRecovery()) ? withSyncWrite(() => port.recover()) : port.recover(),
    apply: (...change) => withSyncWrite(() => port.apply(...change)),
    initialization: {
      ...port.initialization,
      replace: (...replacement) => withSyncWrite(() => port.initialization.replace(...replacement)),
    },
  };
}
