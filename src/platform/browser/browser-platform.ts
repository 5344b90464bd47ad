/*
 * Assembles what the app needs from its platform out of the browser's implementations. Claiming
 * the workspace, the files and the secrets all go through one database object, while the other
 * parts do not receive it.
 */
import { setStringAsync } from "expo-clipboard";
import { BrowserFiles } from "@/platform/browser/browser-files";
import { browserNotes } from "@/platform/browser/browser-notes";
import { BrowserSecrets } from "@/platform/browser/browser-secrets";
import { pageLifecycle } from "@/platform/browser/page-lifecycle";
import { relayedFetch } from "@/platform/browser/relayed-fetch";
import { WorkspaceDatabase } from "@/platform/browser/workspace-database";
import { buildConfiguration } from "@/platform/build-configuration";
import type { Platform } from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { webRandom } from "@/platform/web-random";

export function browserPlatform(): Platform {
  // Created once per call and shared, so the claim is made on the same object that files and
  // secrets then use.
  const database = new WorkspaceDatabase();
  return {
    claimWorkspace: () => database.claim(),
    files: new BrowserFiles(database),
    notes: browserNotes,
    secrets: new BrowserSecrets(database),
    fetch: relayedFetch,
    random: webRandom,
    clock: systemClock,
    clipboard: { writeText: (text) => setStringAsync(text) },
    lifecycle: pageLifecycle,
    configuration: buildConfiguration(),
  };
}
