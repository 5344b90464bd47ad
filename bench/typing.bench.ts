import { type Browser, chromium, type Page } from "playwright-core";
import { buildSite } from "../preview/build";
import { startPreviewHost } from "../preview/host";
import { withAppFiles } from "../tests/support/app-files";
import { PHONE } from "../tests/support/browser";
import { findChromium } from "../tests/support/chromium";
import { generatedChapterText, generatedNovel } from "../tests/support/novel";
import { writeOpenNovel } from "../tests/support/open-novel";
import { serveSources } from "../tests/support/sources";
import type { Bench } from "./run";

const LETTERS = 50;
const CHAPTER = 2900;

/** How long a letter takes from the key to the screen, with a novel of 3,000 chapters open. */
const typing: Bench = async (compare) => {
  const host = await startPreviewHost(process.env.SITE ?? (await buildSite()), 0);
  const sources = await serveSources();
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ["--disable-frame-rate-limit", "--disable-gpu-vsync"], // or all wait for the same frame
  });
  for (const length of [5_000, 20_000, 100_000]) {
    const text = generatedChapterText(CHAPTER, length);
    const at = { app: host.address, sources: sources.address };
    const editor = await openEditor(browser, text, at);
    const plain = await openPlainField(browser, text);
    await compare({
      what: `type and delete ${LETTERS} letters in a chapter of ${length.toLocaleString("en")}`,
      ours: ["the editor", () => editor.evaluate(typeAndDelete, LETTERS)],
      beside: ["a plain text area", () => plain.evaluate(typeAndDelete, LETTERS)],
    });
    await editor.context().close();
    await plain.context().close();
  }
  await browser.close();
  await sources.close();
  await host.close();
};

async function openEditor(
  browser: Browser,
  text: string,
  at: { readonly app: string; readonly sources: string },
): Promise<Page> {
  const device = await browser.newContext({ viewport: PHONE });
  const documentId = `file_chapter_${CHAPTER}:body`;
  const novel = generatedNovel({ recorded: CHAPTER - 1 });
  await withAppFiles(
    device,
    (files) => writeOpenNovel(files, { novel, documentId, texts: { [documentId]: text } }),
    at,
  );
  const page = await device.newPage();
  await page.goto(at.app);
  await beginInTheMiddle(page);
  await page.keyboard.type("a");
  await page.getByRole("status").waitFor({ state: "detached" }); // the first save takes the index along
  return page;
}

/** The same text in the same letters and lines, and nothing else. */
async function openPlainField(browser: Browser, text: string): Promise<Page> {
  const page = await (await browser.newContext({ viewport: PHONE })).newPage();
  await page.setContent(
    `<textarea style="box-sizing: border-box; width: 100%; height: 740px; padding: 16px 20px;
      font: 17px/31px serif; letter-spacing: 0.35px"></textarea>`,
  );
  await page.locator("textarea").fill(text);
  await beginInTheMiddle(page);
  return page;
}

async function beginInTheMiddle(page: Page): Promise<void> {
  const field = page.locator("textarea");
  await field.click();
  await field.evaluate((area: HTMLTextAreaElement) => {
    area.setSelectionRange(area.value.length / 2, area.value.length / 2);
    area.scrollTop = area.scrollHeight / 2;
  });
}

/** Runs in the page: each change is on the screen before the next one begins. */
async function typeAndDelete(letters: number): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  const field = document.activeElement;
  for (let at = 0; at < 2 * letters; at += 1) {
    const [key, command] = at < letters ? ["a", "insertText"] : ["Backspace", "delete"];
    field?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    document.execCommand(command, false, "夜");
    field?.dispatchEvent(new KeyboardEvent("keyup", { key, bubbles: true }));
    await new Promise((drawn) => {
      port1.onmessage = drawn;
      requestAnimationFrame(() => port2.postMessage(null)); // answered once the frame is done
    });
  }
}

export default typing;
