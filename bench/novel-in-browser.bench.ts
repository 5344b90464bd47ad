import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Locator, type Page } from "playwright-core";
import { findChromium } from "../tests/support/browser/chromium";
import { PHONE } from "../tests/support/browser/pages";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { type Preview, withPreview } from "./preview-with-novel";
import type { Bench } from "./run";

/** From a press to the screen that answers it, in the preview, with its files on a real disk. */
const novelInBrowser: Bench = (compare) =>
  withPreview(async (preview) => {
    const [large, small] = [await authorWith(3000, preview), await authorWith(300, preview)];
    const tasks = [
      ["open another chapter", "openOther"],
      ["rename a chapter", "rename"],
      ["start the app", "start"],
    ] as const;
    for (const [what, task] of tasks) {
      await compare({
        what: `${what} in the browser`,
        ours: ["3,000 chapters", large[task]],
        beside: ["300", small[task]],
        rounds: 9,
      });
    }
    await Promise.all([large.leave(), small.leave()]);
  });

async function authorWith(chapters: number, preview: Preview) {
  const profile = await mkdtemp(join(tmpdir(), "quillmere-"));
  const device = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    viewport: PHONE,
  });
  const novel = generatedNovel({ chapters, volumes: chapters / 100, recorded: chapters - 10 });
  const bodyOf = (chapter: number) => `file_chapter_${chapter}:body`;
  const texts = Object.fromEntries(
    [chapters - 1, chapters].map((chapter) => [bodyOf(chapter), generatedChapterText(chapter)]),
  );
  const page = await preview.openNovel(device, { novel, documentId: bodyOf(chapters), texts });

  const button = (name: string) => page.getByRole("button", { name, exact: true }).last();
  const closed = () => page.getByRole("dialog").waitFor({ state: "detached" });
  let count = 0;
  return {
    async openOther() {
      count += 1;
      const title = `第 ${chapters - (count % 2)} 章`;
      await button("打开导航").click();
      const time = await timeToShow(button(title), `textarea[aria-label^="${title}"]`);
      await closed();
      return time;
    },
    async rename() {
      count += 1;
      await button("更多操作").click();
      await page.getByRole("menuitem", { name: "修改" }).click();
      await page.getByRole("textbox", { name: "章节标题" }).fill(`灯塔 ${count}`);
      const time = await timeToShow(button("保存"), `textarea[aria-label^="灯塔 ${count}"]`);
      await closed();
      return time;
    },
    start: () => timeToStart(page),
    async leave() {
      await device.close();
      await rm(profile, { recursive: true });
    },
  };
}

/** Presses a control, and measures in the page until `shown` has been painted. */
async function timeToShow(control: Locator, shown: string): Promise<number> {
  await control.hover();
  return control.evaluate(async (pressed: HTMLElement, selector) => {
    const begun = performance.now();
    pressed.click();
    while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
    await new Promise((drawn) => setTimeout(drawn));
    return performance.now() - begun;
  }, shown);
}

async function timeToStart(page: Page): Promise<number> {
  await page.reload({ waitUntil: "commit" });
  const shownAt = await page.waitForFunction(
    () => document.querySelector("textarea") && performance.now(),
  );
  return Number(await shownAt.jsonValue());
}

export default novelInBrowser;
