/*
 * Checks how the app starts, when it refuses to, and how it comes back. The tests interfere from
 * outside: they hold back the workspace lock, open a second window, let IndexedDB fail or change
 * the size of the window. The navigation button serves as the sign that the workspace is open,
 * either in the page itself or in the phone frame that wide windows get.
 */
import type { FrameLocator, Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { withAppFiles } from "../support/browser/app-files";
import { manuscript, showPage } from "../support/browser/author";
import { browserForTests, PHONE } from "../support/browser/pages";
import { generatedNovel } from "../support/works/novel";
import { writeOpenNovel } from "../support/works/open-novel";

const browser = browserForTests();
const app = inject("app");

/** The workspace is ready when its navigation button is there. */
const workspaceIn = (window: Page | FrameLocator) =>
  window.getByRole("button", { name: "打开导航" });

/** Delays the workspace lock until the test calls `grantLock()` in the page. */
const HOLD_WORKSPACE = `{
  const { request } = LockManager.prototype;
  const granted = new Promise((resolve) => { window.grantLock = resolve; });
  LockManager.prototype.request = async function (name, _patience, work) {
    await granted;
    return request.call(this, name, work);
  };
}`;

test("while the works are opened the app says so, and then shows them", async () => {
  const device = await browser.newDevice();
  const page = await device.newPage();
  // The script runs before those of the page, so the lock is patched before the app asks for it.
  // The wrapper expects the call with three arguments and passes on the name and the work, so the
  // options in between have no effect here.
  await page.addInitScript(HOLD_WORKSPACE);
  await page.goto(app);
  const opening = page.getByText("正在打开本地工作区…");
  await opening.waitFor();
  // The workspace must not be shown while the lock is still awaited.
  expect(await workspaceIn(page).count()).toBe(0);
  // Passed as text because the function exists on the window of the page and is unknown to the
  // types here.
  await page.evaluate("grantLock()");
  await workspaceIn(page).waitFor();
  expect(await opening.count()).toBe(0);
});

test("a browser that can't promise to keep the works opens them all the same", async () => {
  const page = await (await browser.newDevice()).newPage();
  // With the property gone from the prototype, navigator.storage is undefined, so the start must
  // not depend on it.
  await page.addInitScript("delete Navigator.prototype.storage"); // as in WebKitGTK
  await page.goto(app);
  await workspaceIn(page).waitFor();
});

test("a second window shows that the workspace is in use, and opens when that is closed", async () => {
  const device = await browser.newDevice();
  const first = await device.newPage();
  await first.goto(app);
  await workspaceIn(first).waitFor();

  const second = await device.newPage();
  await second.goto(app);
  const refusal = second.getByRole("alert").filter({ hasText: "已在另一个窗口中打开。" });
  const reload = second.getByRole("button", { name: "重新加载" });
  await refusal.waitFor();
  // The first window is still open, so trying again must lead to the same refusal.
  await reload.click();
  await refusal.waitFor();

  // The browser releases the lock of a page that is closed, which is what lets the second window
  // in. This time the button is pressed by keyboard.
  await first.close();
  await reload.press("Enter");
  await workspaceIn(second).waitFor();
  // A window that reloads gives up its own lock as well and must not be refused because of itself.
  await second.reload();
  await workspaceIn(second).waitFor();
});

test("a disk that is gone in the middle of a change stops the app, until it is back", async () => {
  const device = await browser.newDevice();
  const novel = generatedNovel({ chapters: 3, volumes: 1, characters: 0, recorded: 0 });
  const documentId = "file_chapter_1:body";
  // The files are written before a page exists, so the app finds this chapter open when it starts.
  await withAppFiles(device, (files) =>
    writeOpenNovel(files, { novel, documentId, texts: { [documentId]: "雨下了一夜。" } }),
  );
  const page = await device.newPage();
  await page.goto(app);
  await workspaceIn(page).click();
  // Patched once the app has opened, so its start isn't disturbed. The handle refers to a function
  // that stays in the page, which the test calls later to undo the patch.
  const bringBack = await page.evaluateHandle(() => {
    const { transaction } = IDBDatabase.prototype;
    let isGone = false;
    IDBDatabase.prototype.transaction = function (names, mode, options) {
      // The first transaction that wants to write makes the disk disappear, and from then on
      // reading fails as well. This puts the failure inside the change and not before it.
      isGone ||= mode === "readwrite";
      if (isGone) throw new DOMException("The disk is gone.", "UnknownError");
      return transaction.call(this, names, mode, options);
    };
    return () => {
      IDBDatabase.prototype.transaction = transaction;
    };
  });
  // Moves the chapter by keyboard, which needs a write and so sets off the failure.
  await page.getByRole("button", { name: "第 1 章", exact: true }).press("Alt+ArrowDown");
  const reload = page.getByRole("button", { name: "重新加载" });
  await reload.waitFor();
  // Without a text field nothing can be typed that couldn't be saved.
  expect(await page.getByRole("textbox").count()).toBe(0);

  // The disk has to be back before the button is pressed, or opening the works would fail again.
  await bringBack.evaluate((run) => run());
  await reload.click();
  await showPage(page, "写作");
  // The text from before the failed change is unharmed, and the navigation and the settings work
  // again.
  expect(await manuscript(page).inputValue()).toBe("雨下了一夜。");
  await workspaceIn(page).click();
  await page.getByRole("button", { name: "打开设置", exact: true }).click();
  await page.getByRole("heading", { name: "设置", exact: true }).waitFor();
});

test("on a wide window the app is shown in a phone frame and keeps its screen over a reload", async () => {
  const device = await browser.newDevice({ width: 1280, height: 960 });
  const page = await device.newPage();
  await page.goto(`${app}/settings?from=a-link`);
  const phone = page.frameLocator("iframe");
  const settings = phone.getByRole("heading", { name: "设置", exact: true });
  await settings.waitFor();
  // The frame must have the position and the size of the phone, not merely exist.
  expect(await page.locator("iframe").boundingBox()).toMatchObject(PHONE);
  // The route of the frame, with its query, is kept in the hash of the outer address. That is
  // where the reload below finds the screen again.
  expect(new URL(page.url()).hash).toBe("#/settings?from=a-link");
  await page.reload();
  await settings.waitFor();

  // The frame stays when the window shrinks, and fills it instead of keeping its phone size.
  await page.setViewportSize({ width: 360, height: 700 });
  expect(await page.locator("iframe").boundingBox()).toMatchObject({ width: 360, height: 700 });
});

test("a window that is widened later keeps what the app is doing", async () => {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(app);
  await workspaceIn(page).waitFor();
  // A mark on the body that is lost as soon as the page is loaded again.
  await page.evaluate(() => document.body.setAttribute("data-loaded-once", ""));
  await page.setViewportSize({ width: 1280, height: 960 });
  // Something that should not happen can't be waited for, so any reaction to the new size gets a
  // short time to show itself.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)));
  expect(await page.locator("body[data-loaded-once]").count()).toBe(1);
});

test("an unknown, outdated or foreign address opens the workspace", async () => {
  const device = await browser.newDevice();
  const page = await device.newPage();
  for (const address of ["gone", "assistant"]) {
    await page.goto(`${app}/${address}`);
    await workspaceIn(page).waitFor();
    // The address is replaced as well, so a later reload doesn't ask for the unknown route again.
    expect(page.url()).toBe(`${app}/`);
  }

  // The hash is read as the route of the frame. A complete address of another site in it must not
  // be loaded there: the frame still has to show the workspace.
  await page.goto(`${app}/phone#https://evil.example/`);
  await page.reload();
  await workspaceIn(page.frameLocator("iframe")).waitFor();
});
