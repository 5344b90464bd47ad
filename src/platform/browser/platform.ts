/*
 * Puts the browser's parts together into one `Platform`. Files and secrets share a single
 * `WorkspaceDatabase`, so one successful `claimWorkspace` opens it for both, and until then the
 * database refuses to open. Binary files are layered over the same files object.
 */
import { setStringAsync } from "expo-clipboard";
import { base64Files } from "@/platform/base64-files";
import { buildConfiguration } from "@/platform/build-configuration";
import { pdfJsExtractor } from "@/platform/pdf/extractor";
import type { Platform } from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { webDigests } from "@/platform/web-digests";
import { webRandom } from "@/platform/web-random";
import { BrowserFiles } from "./files";
import { hostServiceSettings } from "./host-settings";
import { browserNotes } from "./notes";
import { pageLifecycle } from "./page-lifecycle";
import { browserPickers } from "./pickers";
import { relayedFetch } from "./relayed-fetch";
import { BrowserSecrets } from "./secrets";
import { browserSharing } from "./sharing";
import { WorkspaceDatabase } from "./workspace-database";

export function browserPlatform(): Platform {
  const database = new WorkspaceDatabase();
  const files = new BrowserFiles(database);
  // In `configuration` the host's settings are spread last: a key found in the page replaces the
  // built one whole, nested objects included, and without them the built values stand.
  return {
    claimWorkspace: () => database.claim(),
    files,
    binaryFiles: base64Files(files),
    pickers: browserPickers,
    sharing: browserSharing,
    notes: browserNotes,
    secrets: new BrowserSecrets(database),
    fetch: relayedFetch,
    random: webRandom,
    digests: webDigests,
    pdfExtractor: pdfJsExtractor,
    clock: systemClock,
    clipboard: { writeText: (text) => setStringAsync(text) },
    lifecycle: pageLifecycle,
    configuration: { ...buildConfiguration(), ...hostServiceSettings() },
  };
}
