import type { BrowserContext, Page } from "playwright-core";
import { buildSite } from "../preview/build";
import { startPreviewHost } from "../preview/host";
import { withAppFiles } from "../tests/support/browser/app-files";
import { serveSources } from "../tests/support/browser/sources";
import { type OpenNovel, writeOpenNovel } from "../tests/support/works/open-novel";

export interface Preview {
  /** Puts a novel on a device, and opens the app there. */
  openNovel(device: BrowserContext, novel: OpenNovel): Promise<Page>;
}

/** Serves the app for as long as it is measured; `SITE` names another build than this tree's. */
export async function withPreview(measure: (preview: Preview) => Promise<void>): Promise<void> {
  const host = await startPreviewHost(process.env.SITE ?? (await buildSite()), 0);
  const sources = await serveSources();
  const at = { app: host.address, sources: sources.address };
  await measure({
    async openNovel(device, novel) {
      await withAppFiles(device, (files) => writeOpenNovel(files, novel), at);
      const page = await device.newPage();
      await page.goto(at.app);
      // A long conversation takes a while to load for the first time on a busy machine.
      await page.getByRole("tab", { name: "写作" }).click({ timeout: 120_000 });
      return page;
    },
  });
  await Promise.all([sources.close(), host.close()]);
}
