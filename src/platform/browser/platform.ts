import { setStringAsync } from "expo-clipboard";
import { buildConfiguration } from "@/platform/build-configuration";
import type { Platform } from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { webDigests } from "@/platform/web-digests";
import { webRandom } from "@/platform/web-random";
import { BrowserFiles } from "./files";
import { browserNotes } from "./notes";
import { pageLifecycle } from "./page-lifecycle";
import { relayedFetch } from "./relayed-fetch";
import { BrowserSecrets } from "./secrets";
import { WorkspaceDatabase } from "./workspace-database";

export function browserPlatform(): Platform {
  const database = new WorkspaceDatabase();
  return {
    claimWorkspace: () => database.claim(),
    files: new BrowserFiles(database),
    notes: browserNotes,
    secrets: new BrowserSecrets(database),
    fetch: relayedFetch,
    random: webRandom,
    digests: webDigests,
    clock: systemClock,
    clipboard: { writeText: (text) => setStringAsync(text) },
    lifecycle: pageLifecycle,
    configuration: buildConfiguration(),
  };
}
