/*
 * Drives the settings screens in a browser, finding controls by their names and checking what is
 * shown, saved and restored. Each test starts on a new device, so nothing saved by one reaches
 * another. Within a test, the device's storage outlives reloads and navigations, while a disk
 * broken by patching the page lasts only as long as the current document. Waiting for a page's
 * heading is what separates one step from the next.
 */
import type { BrowserContext, Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { withAppFiles } from "../support/browser/app-files";
import { button, createWork, expectToast, radio } from "../support/browser/author";
import { browserForTests } from "../support/browser/pages";

const browser = browserForTests();

/**
 * Waits for the heading to be visible and rejects on timeout, so it serves as both a pause and an
 * assertion.
 */
const title = (page: Page, name: string) =>
  page.getByRole("heading", { name, level: 1, exact: true }).waitFor();

/** The settings as the author reaches them, opened over the workspace. */
async function openSettings(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(inject("app"));
  await button(page, "打开导航").click();
  await button(page, "打开设置").click();
  await title(page, "设置");
  return page;
}

/**
 * A row's name is its title, a full-width comma and its current value, as in "外观，深色". Matching
 * only up to the comma finds the row whatever its value. The title goes into the pattern
 * unescaped, so it must hold no regular expression characters.
 */
async function openPage(page: Page, row: string): Promise<void> {
  await page.getByRole("button", { name: new RegExp(`^${row}，`) }).click();
  await title(page, row);
}

/** Makes every write fail; returns the function that undoes this. */
async function breakDisk(page: Page): Promise<() => Promise<void>> {
  // A function can't be serialised out of the page, so a handle keeps the restorer there, closed
  // over the original put.
  const restore = await page.evaluateHandle(() => {
    const { put } = IDBObjectStore.prototype;
    // Replacing the method on the prototype also reaches stores the app obtains later.
    IDBObjectStore.prototype.put = () => {
      throw new DOMException("The disk is full.", "QuotaExceededError");
    };
    return () => {
      IDBObjectStore.prototype.put = put;
    };
  });
  return () => restore.evaluate((run) => run());
}

/**
 * Backgrounds aren't inherited in computed styles, so this climbs from the heading past
 * transparent elements to the first painted one. A transparent heading in a white body gives
 * "rgb(255, 255, 255)"; with no heading or no painted ancestor the result is null.
 */
const background = (page: Page) =>
  page.evaluate(() => {
    const heading = document.querySelector("h1");
    let place: Element | null = heading;
    while (place && getComputedStyle(place).backgroundColor === "rgba(0, 0, 0, 0)") {
      place = place.parentElement;
    }
    return place && getComputedStyle(place).backgroundColor;
  });

const WHITE = "rgb(255, 255, 255)";
const NIGHT = "rgb(23, 25, 28)";

describe("appearance settings", () => {
  test("change everywhere at once and survive a restart", async () => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "外观");
    expect(await background(page)).toBe(WHITE);
    await radio(page, "深色").click();
    expect(await background(page)).toBe(NIGHT);

    // The button's name carries the current font, so finding it also proves the starting value.
    await button(page, "正文字体，当前为 宋体").click();
    await radio(page, "楷体").click();
    // Three presses must end at 20, the value in the next control's name; ArrowUp then makes it
    // 21.
    for (let presses = 0; presses < 3; presses++) await button(page, "增大正文字号").click();
    await page.getByRole("spinbutton", { name: "正文字号，当前 20 像素" }).press("ArrowUp");
    await page.getByRole("spinbutton", { name: "正文字号，当前 21 像素" }).waitFor();

    await button(page, "返回设置").click();
    await button(page, "外观，深色").waitFor();
    // A full load drops the state in memory, so the font and size below have to come from storage.
    await page.goto(inject("app"));
    await page.getByRole("tab", { name: "写作" }).click();
    const text = page.getByRole("textbox", { name: /Markdown 文本$/ });
    expect(
      await text.evaluate((field) => {
        const { fontFamily, fontSize } = getComputedStyle(field);
        return { fontSize, isKai: fontFamily.includes("Kai") };
      }),
    ).toEqual({ fontSize: "21px", isKai: true });
    await page.goto(`${inject("app")}/settings`);
    await title(page, "设置");
    expect(await background(page)).toBe(NIGHT);
  });

  test("keep the size within its bounds, and the themes readable in a narrow window", async () => {
    const page = await openSettings(await browser.newDevice({ width: 320, height: 640 }));
    await openPage(page, "外观");
    // Only the start of the name is matched, because the rest changes with the size on every
    // press.
    const size = page.getByRole("spinbutton", { name: /^对话字号/ });
    for (let presses = 0; presses < 6; presses++) await size.press("ArrowDown");
    expect(await size.getAttribute("aria-valuenow")).toBe("10");
    expect(await button(page, "减小对话字号").isDisabled()).toBe(true);

    // Equal left edges mean the two options share a column instead of standing side by side.
    const leftOf = async (theme: string) => (await radio(page, theme).boundingBox())?.x;
    expect(await leftOf("深色")).toBe(await leftOf("浅色"));
  });

  test("go back to what was saved when the disk fails", async () => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "外观");
    await breakDisk(page);
    await radio(page, "深色").click();
    // The toast marks the failed save; checking earlier could catch the choice before it is rolled
    // back.
    await expectToast(page, "错误：外观设置未能保存，请重试。");
    expect(await radio(page, "跟随系统").getAttribute("aria-checked")).toBe("true");
    expect(await background(page)).toBe(WHITE);
  });
});

test("general settings hold until the author changes them, or the disk fails", async () => {
  const page = await openSettings(await browser.newDevice());
  await openPage(page, "常规");
  await radio(page, /^请求批准，/).click();
  await radio(page, "预览").click();
  // The locator is resolved anew at each use, so it still works after the reload below.
  const autoSave = page.getByRole("switch", { name: /^自动保存，/ });
  await autoSave.click();
  await expect.poll(() => autoSave.getAttribute("aria-checked")).toBe("false");
  await button(page, "返回设置").click();
  await button(page, "常规，请求批准").waitFor();

  await page.reload();
  await openPage(page, "常规");
  expect(await autoSave.getAttribute("aria-checked")).toBe("false");
  expect(await radio(page, "预览").getAttribute("aria-checked")).toBe("true");

  // Broken only after the reload, which would have brought the original put back.
  await breakDisk(page);
  await autoSave.click();
  await expectToast(page, "错误：常规设置未能保存，请重试。");
  // The click would have turned the switch on; a failed save leaves it at the stored "false".
  expect(await autoSave.getAttribute("aria-checked")).toBe("false");
  await button(page, "返回设置").click();
  await title(page, "设置");
});

test("going back restores the keyboard focus", async () => {
  const page = await openSettings(await browser.newDevice());
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
  // Pressing through the locator focuses the row first, which makes it the element to return to.
  await button(page, "外观，跟随系统").press("Enter");
  await title(page, "外观");
  await button(page, "返回设置").press("Enter");
  await expect.poll(focused).toBe("外观，跟随系统");
  await button(page, "返回工作区").press("Enter");
  await expect.poll(focused).toBe("打开导航");
});

test("a page is left by one press, however it was opened", async () => {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(`${inject("app")}/settings/general`);
  await button(page, "返回设置").click();
  // Both clicks run in one task, before a new page could take the row away. The double opening
  // must still cost a single press to leave.
  await button(page, "外观，跟随系统").evaluate((row: HTMLElement) => {
    row.click();
    row.click();
  });
  await button(page, "返回设置").click();
  await button(page, "返回工作区").click();
  await button(page, "打开导航").waitFor();
});

describe("the template of new works", () => {
  test("shapes the next one and none that exists", async () => {
    const device = await browser.newDevice();
    const page = await device.newPage();
    await page.goto(inject("app"));
    // This work exists before the template changes, so its manifest must stay without the new
    // stage.
    await createWork(page, "短篇", "旧作");
    await button(page, "打开导航").click();
    await button(page, "打开设置").click();
    await openPage(page, "短篇智能体管理");

    await button(page, "新增剧情结构").click();
    // The added stage is the seventh, following six built-in ones.
    await page.getByRole("textbox", { name: "剧情结构7名称" }).fill("伏笔清单");
    expect(await page.getByText("未保存", { exact: true }).count()).toBe(1);
    await button(page, "保存默认结构").click();
    await expectToast(page, "成功：默认结构已保存，仅影响以后新建的作品。");
    await page.getByText("已保存", { exact: true }).waitFor();
    await button(page, "返回设置").click();
    await button(page, "返回工作区").click();
    await createWork(page, "短篇", "新作");
    await page.close();

    // Each work keeps a manifest in its own folder; the result tells, per work, whether it
    // contains the new stage.
    const stagesOf = await withAppFiles(device, async (files) => {
      const folder = "quillmere-v1/catalog-projects/books";
      const manifests = await Promise.all(
        (await files.list(folder)).map(({ name }) =>
          files.readText(`${folder}/${name}/quillmere.json`),
        ),
      );
      return manifests.map((manifest) => manifest.includes("伏笔清单"));
    });
    // Sorting removes the dependence on listing order: one work without the stage, one with it.
    expect(stagesOf.toSorted()).toEqual([false, true]);
  });

  test("can't be saved without an enabled plot stage", async () => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "剧本智能体管理");
    const on = page.getByRole("switch", { checked: true });
    // Each click takes a switch out of the match, so the first one is always the next still on,
    // and the loop ends at zero.
    while (await on.count()) await on.first().click();
    await button(page, "保存").click();
    await expectToast(page, "提醒：至少需要启用一个剧情结构项。");
    await page.getByText("未保存", { exact: true }).waitFor();
  });

  test("stays on its page when the disk fails, guarded as before", async () => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "短篇智能体管理");
    const first = page.getByRole("textbox", { name: "剧情结构1名称" });
    // Leaving with unsaved changes opens a dialog, and its button saves before going back. Running
    // this twice shows that a failed save keeps the guard in place.
    const saveAndLeave = async () => {
      await button(page, "返回设置").click();
      await button(page, "保存并离开").click();
    };
    await first.fill("天道");
    const restoreWrites = await breakDisk(page);
    await saveAndLeave();
    await expectToast(page, "错误：默认结构未能保存，请重试。");
    expect(await first.inputValue()).toBe("天道");

    await restoreWrites();
    await saveAndLeave();
    await openPage(page, "短篇智能体管理");
    expect(await first.inputValue()).toBe("天道");

    await button(page, "恢复默认").click();
    await expectToast(page, "提示：已恢复内置默认值，保存后生效。");
    // Restoring defaults changes only the form; the page stays marked unsaved until it is saved.
    expect(await first.inputValue()).toBe("世界观");
    await page.getByText("未保存", { exact: true }).waitFor();
  });

  test("renders the visible entries at any scroll position of a long list", async () => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "长篇智能体管理");
    for (let added = 0; added < 60; added++) {
      // Clicking inside the page skips the scrolling and checks that a locator click would repeat
      // sixty times.
      await button(page, "新增世界观分类").evaluate((add: HTMLElement) => add.click());
    }
    const titleOf = (place: number) =>
      page.getByRole("textbox", { name: `世界观分类${place}名称`, exact: true });
    // Wheel events go to whatever lies under the pointer, so it must rest on the list first.
    await titleOf(1).hover();
    const wheel = (distance: number) => page.mouse.wheel(0, distance);
    // Sixty additions to seven initial entries make 67 the last. Every poll scrolls again, since
    // the end moves as the list grows.
    const lastRendered = () => wheel(100_000).then(() => titleOf(67).count());
    await expect.poll(lastRendered, { timeout: 30_000 }).toBe(1); // the list grows batch by batch
    // At the bottom the middle entry is absent from the document; scrolling back up must render it
    // again.
    expect(await titleOf(34).count()).toBe(0);
    await wheel(-7500);
    await titleOf(34).waitFor();
  });

  const ways: readonly [string, (page: Page) => Promise<unknown>][] = [
    ["its own back button", (page) => button(page, "返回设置").click()],
    ["the browser's", (page) => page.goBack()],
  ];
  test.each(ways)("is not lost by %s without being asked", async (_, leave) => {
    const page = await openSettings(await browser.newDevice());
    await openPage(page, "长篇智能体管理");
    const dialog = page.getByRole("dialog", { name: "默认结构尚未保存" });
    const first = page.getByRole("textbox", { name: "世界观分类1名称" });

    await first.fill("天道");
    await leave(page);
    await button(page, "继续编辑").click();
    await dialog.waitFor({ state: "detached" });
    expect(await first.inputValue()).toBe("天道");

    await leave(page);
    await button(page, "放弃修改").click();
    await title(page, "设置");
    await openPage(page, "长篇智能体管理");
    // Discarding brings back the stored name, not the one typed before.
    expect(await first.inputValue()).toBe("规则");

    // This name already belongs to another entry of the same list, so saving is refused and the
    // page stays open.
    await first.fill("势力");
    await leave(page);
    await button(page, "保存并离开").click();
    await expectToast(page, "提醒：同类条目的名称和标识不能重复。");
    await first.fill("天道");
    await leave(page);
    await button(page, "保存并离开").click();
    await title(page, "设置");
    // One press must still reach the workspace, even after the interrupted attempts to leave.
    await button(page, "返回工作区").click();
    await button(page, "打开导航").waitFor();
    await page.goto(`${inject("app")}/settings/long-agent`);
    expect(await first.inputValue()).toBe("天道");
  });
});
