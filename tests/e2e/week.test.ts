import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { browserForTests } from "../support/browser";

const browser = browserForTests();

const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).last();
const field = (page: Page, name: string | RegExp) => page.getByRole("textbox", { name }).last();
const manuscript = (page: Page) => field(page, /Markdown 文本$/);
const tells = (page: Page, message: string) =>
  page.getByRole("alert", { name: message }).last().waitFor();
const menuItem = (page: Page, name: string) => page.getByRole("menuitem", { name });

async function create(page: Page, type: string, title: string): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, "新建书籍").click();
  await menuItem(page, `新建${type}`).click();
  await field(page, `${type}作品名称`).fill(title);
  await button(page, "创建").click();
  await manuscript(page).waitFor();
}

async function open(page: Page, document: string): Promise<void> {
  await button(page, "打开导航").click();
  await button(page, document).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

async function write(page: Page, text: string): Promise<void> {
  await manuscript(page).click();
  await page.keyboard.press("Control+End");
  await page.keyboard.insertText(text);
}

test("a week of writing", async () => {
  const device = await browser.newDevice();
  device.setDefaultTimeout(5000); // to say which step it was
  let page = await device.newPage();
  const comeBack = async () => {
    await page.waitForTimeout(300); // the way of a hand from the keys to the window's cross
    await page.close({ runBeforeUnload: true });
    page = await device.newPage();
    await page.goto(inject("app"));
    await manuscript(page).waitFor();
  };
  await page.goto(inject("app"));

  // Monday: a short story, begun before there is any work, and left in the middle of a sentence.
  await create(page, "短篇", "雨夜来客");
  await write(page, "雨下到半夜，有人敲门。沈砚没有");
  await comeBack();
  expect(await manuscript(page).inputValue()).toMatch(/雨下到半夜，有人敲门。沈砚没有$/);

  // Tuesday: the next section, and the opening goes behind it.
  await write(page, "动。");
  await open(page, "第一节");
  await write(page, "沈砚开了门。沈砚看见一把伞。");
  await button(page, "打开导航").click();
  await button(page, "第一节").press("Alt+ArrowUp");
  await tells(page, "成功：顺序已保存。");
  await page.keyboard.press("Escape");

  // Wednesday: another name for the hero, everywhere in the section; one regret takes all back.
  await button(page, "替换").click();
  await field(page, "查找").fill("沈砚");
  await field(page, "替换为").fill("林深");
  await button(page, "全部替换").click();
  await tells(page, "成功：已替换 2 处文字");
  expect(await manuscript(page).inputValue()).toContain("林深开了门。林深看见一把伞。");
  await button(page, "撤销").click();
  expect(await manuscript(page).inputValue()).toContain("沈砚开了门。沈砚看见一把伞。");

  // Thursday: the idea outgrows the story.
  await create(page, "长篇", "群山之间");
  await write(page, "山里的灯塔，已经十年没有亮过。");
  await button(page, "更多操作").click();
  await menuItem(page, "修改").click();
  await field(page, "章节标题").fill("灯塔");
  await button(page, "保存").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // Friday: a world for it.
  await button(page, "打开导航").click();
  await button(page, "群山之间更多操作").click();
  await menuItem(page, "结构管理").click();
  await button(page, "新建世界观分类").click();
  await field(page, /分类名称$/).fill("灯塔的规矩");
  await button(page, /^(保存|创建)/).click();
  await page.getByText("灯塔的规矩").first().waitFor();
  await page.keyboard.press("Escape");

  // Saturday: dark at night.
  await button(page, "设置").click();
  await page.getByRole("button", { name: /^外观/ }).click();
  await page.getByRole("radio", { name: "深色" }).click();
  await comeBack();

  // Sunday: everything is where it was left.
  expect(await page.evaluate(() => getComputedStyle(document.documentElement).colorScheme)).toBe(
    "dark",
  );
  expect(await manuscript(page).inputValue()).toContain("山里的灯塔，已经十年没有亮过。");
  await button(page, "打开导航").click();
  await button(page, "灯塔").waitFor();
  await button(page, "雨夜来客更多操作").click();
  await menuItem(page, "删除作品").click();
  await button(page, "永久删除").click();
  await tells(page, "成功：“雨夜来客”已删除。");
});
