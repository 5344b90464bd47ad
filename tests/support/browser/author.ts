import type { BrowserContext, FileChooser, Locator, Page } from "playwright-core";
import { inject } from "vitest";
import { required } from "../required";

const control = (role: Parameters<Page["getByRole"]>[0]) => (page: Page, name: string | RegExp) =>
  page.getByRole(role, { name, exact: true });

export const button = control("button");
export const field = control("textbox");
export const menuItem = control("menuitem");
export const radio = control("radio");
export const toggle = control("switch");
export const tab = control("tab");
export const manuscript = (page: Page) => field(page, /Markdown 文本$/);

/**
 * Taps the same place twice, whatever has appeared there meanwhile. The page itself makes the second
 * tap: on a busy machine one from here would come later than asked.
 */
export async function doubleTap(control: Locator, pauseMs: number): Promise<void> {
  const page = control.page();
  const { x, y, width, height } = required(await control.boundingBox());
  const place = { left: x + width / 2, top: y + height / 2, pauseMs };
  const second = await page.evaluateHandle(({ left, top, pauseMs }) => {
    const tap = new Promise<void>((tapped) => {
      const tapAgain = () => {
        const click = new MouseEvent("click", { bubbles: true, cancelable: true });
        document.elementFromPoint(left, top)?.dispatchEvent(click);
        tapped();
      };
      const onTap = () => setTimeout(tapAgain, pauseMs);
      document.addEventListener("click", onTap, { capture: true, once: true });
    });
    return { tap };
  }, place);
  await page.mouse.click(place.left, place.top);
  await second.evaluate(({ tap }) => tap);
}

/** Taps a control, and the same place again at the very moment when the next button can be pressed. */
export async function doubleTapInto(control: Locator, next: string): Promise<void> {
  const page = control.page();
  await control.click({ trial: true }); // once it stands still, and in view
  const { x, y, width, height } = required(await control.boundingBox());
  const place = { left: x + width / 2, top: y + height / 2, next };
  const second = await page.evaluateHandle(({ left, top, next }) => {
    const tap = new Promise<void>((tapped) => {
      const observer = new MutationObserver(() => {
        if (!document.querySelector(`[aria-label="${next}"]:not([aria-disabled=true])`)) return;
        observer.disconnect();
        const found = document.elementFromPoint(left, top);
        if (found instanceof HTMLElement) found.click();
        tapped();
      });
      observer.observe(document, { attributes: true, childList: true, subtree: true });
    });
    return { tap };
  }, place);
  await page.mouse.click(place.left, place.top);
  await second.evaluate(({ tap }) => tap);
}

/** Waits for a toast. Every open modal renders it, and the last one is on top. */
export const expectToast = (page: Page, message: string | RegExp) =>
  control("alert")(page, message).last().waitFor();

/** Waits until no drawer, menu or dialog is open. */
export const waitForNoOverlay = (page: Page) =>
  page.locator("[role=dialog], [role=menu]").first().waitFor({ state: "detached" });

/** Waits until the document with this title is open and nothing covers it. */
export async function waitForDocument(page: Page, title: string): Promise<void> {
  await field(page, new RegExp(`^${title}.* Markdown 文本$`)).waitFor();
  await waitForNoOverlay(page);
}

/** Opens the app and goes from the chat page, on which it starts, to the writing page. */
export async function openApp(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(inject("app"));
  await showPage(page, "写作");
  return page;
}

/** Loads the app anew, and returns to the writing page. */
export async function reloadApp(page: Page): Promise<void> {
  await page.reload();
  await showPage(page, "写作");
}

/** Presses the page's tab and waits until the page has slid into place. */
export async function showPage(page: Page, name: "聊天" | "写作"): Promise<void> {
  await tab(page, name).click();
  await page.locator(".workspace-pages").evaluate(async (pages) => {
    await Promise.allSettled(pages.getAnimations().map(({ finished }) => finished));
  });
}

/** Closes the page like its close button: unload events fire, but nothing is awaited. */
export async function closeWindow(page: Page): Promise<void> {
  await Promise.all([page.waitForEvent("close"), page.close({ runBeforeUnload: true })]);
}

export async function createWork(
  page: Page,
  type: "短篇" | "剧本" | "长篇",
  title: string,
): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, "新建书籍").click();
  await menuItem(page, `新建${type}`).click();
  await field(page, `${type}作品名称`).fill(title);
  await button(page, "创建").click();
  await waitForNoOverlay(page);
}

export async function openDocument(page: Page, title: string): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, title).click();
  await waitForDocument(page, title);
}

/** Presses a row of the drawer that leads to another screen. */
export async function openFromDrawer(page: Page, row: string | RegExp): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, row).click();
}

export async function closeDrawer(page: Page): Promise<void> {
  await button(page, "关闭导航").last().click();
  await waitForNoOverlay(page);
}

/** Presses a button that opens the file picker. */
export async function openFilePicker(page: Page, name: string): Promise<FileChooser> {
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    button(page, name).click(),
  ]);
  return chooser;
}

/** Types at the end of the open document, key by key. */
export async function write(page: Page, text: string, delay = 0): Promise<void> {
  await manuscript(page).click();
  await page.keyboard.press("Control+End");
  await page.keyboard.type(text, { delay });
}

/** Starts an IME composition and leaves it uncommitted. */
export async function composePinyin(page: Page, pinyin: string): Promise<void> {
  const debug = await page.context().newCDPSession(page);
  for (let end = 1; end <= pinyin.length; end += 1) {
    const text = pinyin.slice(0, end);
    await debug.send("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
  }
}
