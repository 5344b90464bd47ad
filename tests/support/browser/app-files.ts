import type { BrowserContext } from "playwright-core";
import { inject } from "vitest";
import type { WorkspaceDatabase } from "@/platform/browser/workspace-database";
import type { DeviceFiles } from "@/platform/platform";
import { inPage } from "./in-page";

const DEVICE = "/tests/support/browser/browser-device.page.ts";

/**
 * Accesses the app's files while no page has the app open. IndexedDB is per origin, so the source
 * tree is temporarily served at the app's origin.
 */
export async function withAppFiles<Result>(
  device: BrowserContext,
  work: (files: DeviceFiles) => Promise<Result>,
  { app, sources } = { app: inject("app"), sources: inject("sources") },
): Promise<Result> {
  const page = await device.newPage();
  await page.route(`${app}/**`, async (route) => {
    const url = route.request().url().replace(app, sources);
    await route.fulfill({ response: await route.fetch({ url }) });
  });
  await page.goto(`${app}/tests/support/browser/blank.html`);
  await inPage<Pick<WorkspaceDatabase, "claim">>(page, DEVICE, "workspace").claim();
  const result = await work(inPage(page, DEVICE, "files"));
  await page.close();
  return result;
}
