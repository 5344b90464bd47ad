/*
 * Creates the gateway for announcements and the service for managed models, both on the access
 * settings derived from the platform configuration. It also returns a few facts about the build,
 * so that callers need not read the configuration themselves.
 */
import type { Platform } from "@/platform/platform";
import { HttpManagedModelGateway } from "@/services/models/managed/gateway";
import { ManagedModelsService } from "@/services/models/managed/service";
import { KilnRemoteModelCatalog } from "@/services/models/remote-catalog";
import { officialAccess } from "@/services/official/access";
import { HttpAppAlertGateway } from "@/services/official/alert-gateway";
import type { SecureKeyStore } from "@/storage/models/key-store";
import type { AppStorage } from "./compose-storage";

/** Builds the announcements and the managed models from the settings of the build. */
export function composeOfficial(platform: Platform, storage: AppStorage, keys: SecureKeyStore) {
  const { fetch, random, configuration } = platform;
  const { version } = configuration;
  const access = officialAccess(configuration);
  const remoteModels = new KilnRemoteModelCatalog(fetch, random);
  const { now } = storage.files;
  const gateway = new HttpManagedModelGateway({ access, version, remoteModels, fetch, now });
  // `&&` hands on a falsy `baseUrl` unchanged, so no address made of `/shop` alone comes out.
  return {
    appAlerts: new HttpAppAlertGateway(access, fetch),
    managedModels: new ManagedModelsService(storage.legacy, keys, gateway),
    build: {
      appVersion: version,
      managedModelsConfigured: access.baseUrl !== "",
      siteShopUrl: access.baseUrl && `${access.baseUrl}/shop`,
    },
  };
}
