import { type Browser, chromium, type Page } from "playwright-core";
import { findChromium } from "../tests/support/browser/chromium";
import { PHONE } from "../tests/support/browser/pages";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { type Preview, withPreview } from "./preview-with-novel";
import type { Bench } from "./run";
import { typeAndDelete } from "./type-and-delete";

const LETTERS = 15;
const ROUNDS = 40;
const CHAPTER = 2900;

/** How long a letter takes from the key to the screen, with a novel of 3,000 chapters open. */
const typing: Bench = (compare) =>
  withPreview(async (preview) => {
    const browser = await chromium.launch({
      executablePath: findChromium(),
      args: ["--disable-frame-rate-limit", "--disable-gpu-vsync"], // or all keys would wait for the same frame
    });
    for (const length of [5_000, 20_000, 100_000]) {
      const text = generatedChapterText(CHAPTER, length);
      const editor = await openEditor(browser, text, preview);
      const plain = await openPlainField(browser, text, await lookOfField(editor), editor.url());
      await compare({
        what: `type and delete ${LETTERS} letters in a chapter of ${length.toLocaleString("en")}`,
        ours: ["the editor", () => editor.evaluate(typeAndDelete, LETTERS)],
        beside: ["a plain text area", () => plain.evaluate(typeAndDelete, LETTERS)],
        rounds: ROUNDS,
      });
      await editor.context().close();
      await plain.context().close();
    }
    await browser.close();
  });

async function openEditor(browser: Browser, text: string, preview: Preview): Promise<Page> {
  const device = await browser.newContext({ viewport: PHONE });
  const documentId = `file_chapter_${CHAPTER}:body`;
  const novel = generatedNovel({ recorded: CHAPTER - 1 });
  const page = await preview.openNovel(device, {
    novel,
    documentId,
    texts: { [documentId]: text },
  });
  await beginInTheMiddle(page);
  await page.keyboard.type("a");
  await page.getByRole("status").waitFor({ state: "detached" }); // until it is saved
  return page;
}

function lookOfField(page: Page): Promise<string> {
  return page.locator("textarea.writing-field").evaluate((area) => {
    const { font, letterSpacing, padding, overflow } = getComputedStyle(area);
    return `font: ${font}; letter-spacing: ${letterSpacing}; padding: ${padding};
      width: ${area.clientWidth}px; height: ${area.clientHeight}px; overflow: ${overflow};
      box-sizing: border-box; border: 0; outline: 0; resize: none; scrollbar-width: thin`;
  });
}

/**
 * The baseline: a plain text area with the same text, font and lines. It has the same URL too,
 * since "about:blank" saves the browser 0.1 ms for each key.
 */
async function openPlainField(
  browser: Browser,
  text: string,
  look: string,
  address: string,
): Promise<Page> {
  const page = await (await browser.newContext({ viewport: PHONE })).newPage();
  const body = `<html lang="zh-Hans"><body style="margin: 0"><textarea></textarea>`;
  await page.route("**", (route) => route.fulfill({ contentType: "text/html", body }), {
    times: 1,
  });
  await page.goto(address);
  await page.locator("textarea").evaluate((area, style) => {
    area.style.cssText = style;
  }, look);
  await page.locator("textarea").fill(text);
  await beginInTheMiddle(page);
  return page;
}

async function beginInTheMiddle(page: Page): Promise<void> {
  const field = page.locator("textarea").last();
  await field.click();
  await field.evaluate((area: HTMLTextAreaElement) => {
    area.setSelectionRange(area.value.length / 2, area.value.length / 2);
    area.scrollTop = area.scrollHeight / 2;
  });
}

export default typing;
