import { chromium, type Page } from "playwright-core";
import { buildSite } from "../preview/build";
import { startPreviewHost } from "../preview/host";
import { withAppFiles } from "../tests/support/app-files";
import { PHONE } from "../tests/support/browser";
import { findChromium } from "../tests/support/chromium";
import { generatedChapterText, generatedNovel } from "../tests/support/novel";
import { writeOpenNovel } from "../tests/support/open-novel";
import { serveSources } from "../tests/support/sources";
import type { Bench } from "./run";

/** From the press to the first frame that shows the open chapter in the middle of the drawer. */
const drawerOpening: Bench = async (compare) => {
  const host = await startPreviewHost(process.env.SITE ?? (await buildSite()), 0);
  const sources = await serveSources();
  const browser = await chromium.launch({ executablePath: findChromium() });

  async function openNovel(chapters: number, chapter: number): Promise<Page> {
    const device = await browser.newContext({ viewport: PHONE });
    const documentId = `file_chapter_${chapter}:body`;
    const novel = generatedNovel({ chapters, volumes: 3, recorded: chapter - 1 });
    const texts = { [documentId]: generatedChapterText(chapter) };
    await withAppFiles(device, (files) => writeOpenNovel(files, { novel, documentId, texts }), {
      app: host.address,
      sources: sources.address,
    });
    const page = await device.newPage();
    await page.goto(host.address);
    await page.getByRole("button", { name: "打开导航" }).waitFor();
    return page;
  }

  const [large, small] = [await openNovel(3000, 2900), await openNovel(150, 125)];
  await compare({
    what: "open the drawer on chapter 2,900 of 3,000, in a volume of 1,000",
    ours: ["3,000 chapters", () => openAndClose(large)],
    beside: ["150 chapters", () => openAndClose(small)],
    rounds: 15,
  });
  await browser.close();
  await sources.close();
  await host.close();
};

async function openAndClose(page: Page): Promise<number> {
  const time = await page.evaluate(async () => {
    const begun = performance.now();
    document.querySelector<HTMLElement>('[aria-label="打开导航"]')?.click();
    while (!document.querySelector('[data-testid="drawer-works"]')?.scrollTop) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - begun;
  });
  await page.keyboard.press("Escape");
  await page.getByTestId("drawer-works").waitFor({ state: "detached" });
  return time;
}

export default drawerOpening;
