import { BrowserFiles } from "@/platform/browser/files";
import { pageLifecycle } from "@/platform/browser/page-lifecycle";
import { BrowserSecrets } from "@/platform/browser/secrets";
import { WorkspaceDatabase } from "@/platform/browser/workspace-database";
import { webDigests } from "@/platform/web-digests";

/** The browser's side of the platform, without the app around it. */
export const workspace = new WorkspaceDatabase();
export const files = new BrowserFiles(workspace);
export const secrets = new BrowserSecrets(workspace);

/** Bytes cross to and from the page as lists of numbers. */
export const digests = {
  sha256: async (bytes: readonly number[]) => [
    ...(await webDigests.sha256(Uint8Array.from(bytes))),
  ],
};

/** Records the last lifecycle state in localStorage, so that a test can read it after a reload. */
export const lifecycle = {
  keepLastState: () => {
    pageLifecycle.subscribe((state) => localStorage.setItem("last state", state));
  },
  lastState: () => localStorage.getItem("last state"),
};
