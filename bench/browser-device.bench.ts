import { chromium } from "playwright-core";
import { findChromium } from "../tests/support/browser/chromium";
import { inPage } from "../tests/support/browser/in-page";
import { serveSources } from "../tests/support/browser/sources";
import type { BrowserTasks } from "./browser-device.page";
import type { Bench } from "./run";

/** What our files cost on top of the browser's own database. */
const browserDevice: Bench = async (compare) => {
  const sources = await serveSources();
  const browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.goto(`${sources.address}/tests/support/browser/blank.html`);
  const tasks = inPage<BrowserTasks>(page, "/bench/browser-device.page.ts", "tasks");

  await compare({
    what: "save 1,000 notes one by one",
    ours: ["browser files", tasks.saveNotes],
    beside: ["bare IndexedDB", tasks.saveNotesBare],
  });
  await compare({
    what: "save and read a text of 13 million characters",
    ours: ["browser files", tasks.saveAndReadLarge],
    beside: ["bare IndexedDB", tasks.saveAndReadLargeBare],
  });

  await browser.close();
  await sources.close();
};

export default browserDevice;
