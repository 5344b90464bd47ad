/*
 * Composes the whole app over memory files and a service started for the test, then initializes
 * its store before handing out any actions. Passing the same disk to a second app lets it start
 * from what the first one stored.
 */
import { expect, onTestFinished } from "vitest";
import { composeApp } from "@/application/compose";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import {
  type OfficialService,
  startOfficialService,
} from "../../../preview/official-service/server";
import { PASSWORD } from "../servers/publications";
import { trustingFetch } from "../servers/trusting-fetch";

/** The stand-in with the accounts "ann" and "bob", and an app in which "ann" is signed in. */
export async function startCommunity(device?: (platform: Platform) => Platform) {
  const service = await startOfficialService();
  // Registered before the app starts, so the service is closed even when a later step fails.
  onTestFinished(service.close);
  service.accounts.add("ann", PASSWORD);
  const bob = service.accounts.add("bob", PASSWORD);
  const app = await startCommunityApp(service, new MemoryDisk(), device);
  await app.signIn("ann");
  return { service, app, bob };
}

/** The whole app over memory files, configured for the stand-in. */
export async function startCommunityApp(
  service: OfficialService,
  disk = new MemoryDisk(),
  device = (platform: Platform) => platform,
) {
  const platform = memoryPlatform({ disk, fetch: trustingFetch, configuration: service.settings });
  // Only the app gets what `device` returns; the `platform` handed back is the one from before
  // that call.
  const store = composeApp(device(platform));
  await store.getState().initialize();
  const { marketplaceActions: market, agentTeamPlazaActions, feedbackActions } = store.getState();
  return {
    store,
    disk,
    platform,
    market,
    plaza: agentTeamPlazaActions,
    feedback: feedbackActions,
    // A getter, so that each read sees the store's current state and not the one at start.
    get state() {
      return store.getState();
    },
    async signIn(username: string) {
      expect(await market.login({ username, password: PASSWORD })).toBe(true);
    },
  };
}

export type CommunityApp = Awaited<ReturnType<typeof startCommunityApp>>;
