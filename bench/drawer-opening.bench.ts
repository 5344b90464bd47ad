import { chromium, type Page } from "playwright-core";
import { findChromium } from "../tests/support/browser/chromium";
import { PHONE } from "../tests/support/browser/pages";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { withPreview } from "./preview-with-novel";
import type { Bench } from "./run";

/** From the press to the first frame that shows the open chapter in the middle of the drawer. */
const drawerOpening: Bench = (compare) =>
  withPreview(async (preview) => {
    const browser = await chromium.launch({ executablePath: findChromium() });

    async function openNovel(chapters: number, chapter: number): Promise<Page> {
      const device = await browser.newContext({ viewport: PHONE });
      const documentId = `file_chapter_${chapter}:body`;
      const novel = generatedNovel({ chapters, volumes: 3, recorded: chapter - 1 });
      const texts = { [documentId]: generatedChapterText(chapter) };
      return preview.openNovel(device, { novel, documentId, texts });
    }

    const [large, small] = [await openNovel(3000, 2900), await openNovel(150, 125)];
    await compare({
      what: "open the drawer on chapter 2,900 of 3,000, in a volume of 1,000",
      ours: ["3,000 chapters", () => openAndClose(large)],
      beside: ["150 chapters", () => openAndClose(small)],
      rounds: 15,
    });
    await browser.close();
  });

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
