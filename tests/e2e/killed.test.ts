import type { BrowserContext } from "playwright-core";
import { expect, inject, test } from "vitest";
import type { DeviceFiles } from "@/platform/platform";
import type { AppWithoutScreens } from "../support/app.page";
import { browserForTests } from "../support/browser";
import { inPage } from "../support/in-page";

const browser = browserForTests();

type App = AppWithoutScreens;
type Opened = Awaited<ReturnType<App["start"]>>;

const WORDS = Array.from({ length: 40 }, (_, at) => `第${at}句。`);

interface Deed {
  deed(app: App, moment: number): Promise<unknown>;
  /** What the author finds at the next start: all of the deed, or nothing of it. */
  after(found: Opened, moment: number): void;
}

const DEEDS: Record<string, Deed> = {
  "writing in a chapter": {
    deed: (app, moment) => app.write(`正文 ${moment}`),
    after: ({ document }) => expect(document).toMatch(/^正文 \d+$/),
  },
  "renaming a chapter": {
    deed: (app, moment) => app.renameFirstChapter(`第${moment}章`),
    after: ({ document }) => expect(document).toBe("正文 0"),
  },
  "a reply that streams": {
    deed: (app) => app.streamReply(WORDS),
    after: ({ messages }) => {
      for (const message of messages) expect(message).toMatch(/^(cancelled|complete): 第0句。/);
    },
  },
  "making works": {
    deed: async (app, moment) => {
      await app.createWork("short", `短篇 ${moment}`);
      await app.createWork("script", `剧本 ${moment}`);
    },
    after: ({ works, document }) => {
      expect(new Set(works).size).toBe(works.length);
      expect(document).not.toBe("");
    },
  },
};

test.each(Object.entries(DEEDS))(
  "%s is done or never began, whenever the page dies",
  async (_, { deed, after }) => {
    const device = await browser.newDevice();
    let page = await openPage(device);
    await page.app.start();
    await page.app.createWork("long", "长夜");
    await page.app.write("正文 0");

    for (const moment of [3, 15, 60]) {
      deed(page.app, moment).catch(() => {}); // the page dies before it can answer
      await new Promise((resolve) => setTimeout(resolve, moment));
      await page.kill();
      page = await openPage(device);
      const found = await page.app.start();
      expect(found).toMatchObject({ phase: "ready", works: expect.arrayContaining(["长夜"]) });
      after(found, moment);
      expect(await leftovers(page.files)).toEqual([]);
    }
  },
);

async function openPage(device: BrowserContext) {
  const page = await device.newPage();
  await page.goto(`${inject("sources")}/tests/support/blank.html`);
  const debug = await device.newCDPSession(page);
  return {
    app: inPage<App>(page, "/tests/support/app.page.ts", "app"),
    files: inPage<DeviceFiles>(page, "/tests/support/browser-device.page.ts", "files"),
    kill: async () => {
      const dead = page.waitForEvent("crash");
      debug.send("Page.crash").catch(() => {}); // nobody is left to answer
      await dead;
    },
  };
}

/** Names of what only an unfinished change needs. */
async function leftovers(files: DeviceFiles, folder = "quillmere-v1"): Promise<readonly string[]> {
  const found: string[] = [];
  for (const { name, kind } of await files.list(folder)) {
    if (/\.(creating|deleting)-|intent\.json|staged/.test(name)) found.push(`${folder}/${name}`);
    else if (kind === "folder") found.push(...(await leftovers(files, `${folder}/${name}`)));
  }
  return found;
}
