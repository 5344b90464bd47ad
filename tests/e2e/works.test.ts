import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { withAppFiles } from "../support/browser/app-files";
import { button, createWork, openApp } from "../support/browser/author";
import { configureAuthorCard } from "../support/browser/author-card";
import { fillDisk, holdDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";

const browser = browserForTests();

const drawer = (page: Page) => page.getByRole("dialog", { name: "导航" });
const work = (page: Page, title: string) =>
  drawer(page).getByRole("button", { name: new RegExp(`^${title}，`) });

async function chooseForWork(page: Page, title: string, action: string): Promise<void> {
  await button(page, `${title}更多操作`).click();
  await page.getByRole("menuitem", { name: action }).click();
}

const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

describe("a work", () => {
  test.each(["短篇", "剧本", "长篇"] as const)(
    "of the type %s is opened once it is created, and stays",
    async (type) => {
      const page = await openApp(await browser.newDevice());
      await createWork(page, type, "群山之间");
      await page.reload();
      await button(page, "打开导航").click();
      expect(await work(page, "群山之间").getAttribute("aria-label")).toContain(
        `群山之间，${type}`,
      );
      expect(await work(page, "群山之间").getAttribute("aria-current")).toBe("true");
    },
  );

  test("needs a name that is more than blanks", async () => {
    const page = await openApp(await browser.newDevice());
    await button(page, "打开导航").click();
    await button(page, "新建书籍").click();
    await page.getByRole("menuitem", { name: "新建短篇" }).click();
    const title = page.getByRole("textbox", { name: "短篇作品名称" });
    await title.fill("　 ");
    expect(await button(page, "创建").isDisabled()).toBe(true);
    await title.press("Enter");
    await title.fill(" 雨夜来客 ");
    await title.press("Enter");
    await drawer(page).waitFor({ state: "detached" });
    await button(page, "打开导航").click();
    await button(page, "雨夜来客更多操作").waitFor();
  });

  test("is renamed and deleted from its menu, with all its files", async () => {
    const device = await browser.newDevice();
    const page = await openApp(device);
    await createWork(page, "短篇", "雨夜来客");
    await createWork(page, "长篇", "群山之间");
    await button(page, "打开导航").click();

    await chooseForWork(page, "群山之间", "修改名称");
    const name = page.getByRole("textbox", { name: "新的作品名称" });
    expect(await name.inputValue()).toBe("群山之间");
    await name.fill("群山之间 ");
    expect(await button(page, "保存").isDisabled()).toBe(true);
    await name.fill("群山之外");
    await button(page, "保存").click();
    await page.getByRole("alert", { name: "成功：作品名称已更新。" }).waitFor();

    await chooseForWork(page, "群山之外", "删除作品");
    await page
      .getByText("该作品的全部正文、设定和对话记录都将被永久删除，此操作无法撤销。")
      .waitFor();
    await button(page, "永久删除").click();
    await page.getByRole("alert", { name: "成功：“群山之外”已删除。" }).waitFor();
    expect(await work(page, "雨夜来客").getAttribute("aria-current")).toBe("true");
    expect(await work(page, "群山之外").count()).toBe(0);

    await page.close();
    const novels = await withAppFiles(device, (files) =>
      files.list("quillmere-v1/catalog-projects/long-books"),
    );
    const left = novels.filter(({ name }) => !name.includes(".deleting-")); // what is being cleared
    expect(left).toEqual([]);
  });

  test("keeps its dialog open until its new name is saved, through a failure too", async () => {
    const page = await openApp(await browser.newDevice());
    await createWork(page, "短篇", "雨夜来客");
    await button(page, "打开导航").click();
    await chooseForWork(page, "雨夜来客", "修改名称");
    const renaming = page.getByRole("dialog", { name: "修改作品名称" });
    const name = page.getByRole("textbox", { name: "新的作品名称" });
    await name.fill("雪夜来客");

    const restoreWrites = await fillDisk(page);
    await name.press("Enter");
    await renaming.getByRole("alert", { name: /^错误：/ }).waitFor();
    expect(await name.inputValue()).toBe("雪夜来客");
    await restoreWrites();

    const freeDisk = await holdDisk(page);
    await button(page, "保存").click();
    await expect.poll(() => button(page, "雨夜来客更多操作").isDisabled()).toBe(true);
    await page.keyboard.press("Escape");
    expect(await renaming.count()).toBe(1);
    await freeDisk();
    await renaming.waitFor({ state: "detached" });
    await expect.poll(() => focused(page)).toBe("雪夜来客更多操作");
  });
});

test("the drawer's footer shows the publisher's contact, when one is configured", async () => {
  const device = await browser.newDevice();
  await configureAuthorCard(device, { wechatId: "linshen" });
  const page = await openApp(device);
  await button(page, "打开导航").click();
  await button(page, "作者，打开作者菜单").click();
  await button(page, "联系作者").waitFor();
  expect(await button(page, "赞赏作者").count()).toBe(0);
  await button(page, "联系作者").click();
  await page.getByRole("dialog", { name: "联系作者" }).getByText("linshen").waitFor();
  await button(page, "关闭").click();
  await expect.poll(() => focused(page)).toBe("作者，打开作者菜单");
});

test("the compact drawer lists only the works, grouped by type", async () => {
  const device = await browser.newDevice();
  const preferences = { ...DEFAULT_USER_PREFERENCES, expandSidebarDirectories: false };
  await withAppFiles(device, (files) =>
    files.writeText("quillmere-v1/preferences.json", JSON.stringify(preferences)),
  );
  const page = await openApp(device);
  await createWork(page, "短篇", "雨夜来客");
  await createWork(page, "长篇", "群山之间");
  await button(page, "打开导航").click();
  await button(page, "收起短篇，1 部作品").waitFor();
  await button(page, "雨夜来客").click();
  await drawer(page).waitFor({ state: "detached" });
  await button(page, "打开导航").click();
  expect(await button(page, "雨夜来客").getAttribute("aria-current")).toBe("true");
});

describe("the drawer and the layers above it", () => {
  const closings: readonly [string, (page: Page) => Promise<unknown>][] = [
    ["Escape", (page) => page.keyboard.press("Escape")],
    ["the back button", (page) => page.goBack()],
    ["a press beside it", (page) => page.mouse.click(405, 880)],
  ];

  test.each(closings)("are closed one by one by %s, and the focus goes back", async (_, close) => {
    const page = await openApp(await browser.newDevice());
    await createWork(page, "短篇", "雨夜来客");
    const address = page.url();

    await button(page, "打开导航").click();
    await expect.poll(() => focused(page)).toBe("关闭导航");
    await button(page, "雨夜来客更多操作").click();
    await expect.poll(() => focused(page)).toBe("结构管理");
    await close(page);
    await page.getByRole("menu").waitFor({ state: "detached" });
    await expect.poll(() => focused(page)).toBe("雨夜来客更多操作");

    await chooseForWork(page, "雨夜来客", "修改名称");
    const renaming = page.getByRole("dialog", { name: "修改作品名称" });
    await renaming.waitFor();
    await close(page);
    await renaming.waitFor({ state: "detached" });
    await expect.poll(() => focused(page)).toBe("雨夜来客更多操作");

    await close(page);
    await drawer(page).waitFor({ state: "detached" });
    await expect.poll(() => focused(page)).toBe("打开导航");
    expect(page.url()).toBe(address);
  });

  test("are gone when the author comes back from the settings", async () => {
    const page = await openApp(await browser.newDevice());
    await button(page, "打开导航").click();
    // Not `dblclick`, whose second click may land on a row of the new page.
    await button(page, "打开设置").evaluate((row: HTMLElement) => {
      row.click();
      row.click();
    });
    await page.getByRole("heading", { name: "设置" }).waitFor();
    await page.goBack();
    await button(page, "打开导航").click();
    await drawer(page).waitFor();
  });

  test("keep the keyboard out of the page below", async () => {
    const page = await openApp(await browser.newDevice());
    await button(page, "打开导航").click();
    await expect.poll(() => focused(page)).toBe("关闭导航");
    for (let at = 0; at < 12; at++) {
      await page.keyboard.press("Tab");
      expect(await focused(page)).not.toBe("打开导航");
    }
  });
});
