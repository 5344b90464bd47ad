import { BrowserFiles } from "@/platform/browser/browser-files";
import { BrowserSecrets } from "@/platform/browser/browser-secrets";
import { WorkspaceDatabase } from "@/platform/browser/workspace-database";

/** The browser's side of the platform, without the app around it. */
export const workspace = new WorkspaceDatabase();
export const files = new BrowserFiles(workspace);
export const secrets = new BrowserSecrets(workspace);
