import { BrowserFiles } from "@/platform/browser/files";
import { pageLifecycle } from "@/platform/browser/page-lifecycle";
import { BrowserSecrets } from "@/platform/browser/secrets";
import { WorkspaceDatabase } from "@/platform/browser/workspace-database";

/** The browser's side of the platform, without the app around it. */
export const workspace = new WorkspaceDatabase();
export const files = new BrowserFiles(workspace);
export const secrets = new BrowserSecrets(workspace);

/** Records the last lifecycle state in localStorage, so that a test can read it after a reload. */
export const lifecycle = {
  keepLastState: () => {
    pageLifecycle.subscribe((state) => localStorage.setItem("last state", state));
  },
  lastState: () => localStorage.getItem("last state"),
};
