import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  closeWindow,
  composePinyin,
  createWork,
  expectToast,
  field,
  manuscript,
  menuItem,
  openApp,
  openDocument,
  reloadApp,
  waitForDocument,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import { browserForTests } from "../support/browser/pages";
import { generatedNovel } from "../support/works/novel";
import { writeOpenNovel } from "../support/works/open-novel";

const browser = browserForTests();

test("a week of writing", { timeout: 300_000 }, async () => {
  const device = await browser.newDevice();
  device.setDefaultTimeout(60_000); // the large novel, on a busy machine
  let page = await openApp(device);
  const written = () => manuscript(page).inputValue();
  const closeAndComeBack = async () => {
    await closeWindow(page);
    page = await openApp(device);
  };

  // Monday: a short story, left in the middle of a sentence, and then in the middle of a word.
  await createWork(page, "短篇", "雨夜来客");
  await write(page, "雨下到半夜，有人敲门。沈砚没有");
  await closeAndComeBack();
  expect(await written()).toBe("雨下到半夜，有人敲门。沈砚没有");
  await write(page, "动。他");
  await composePinyin(page, "ting");
  await closeAndComeBack();
  // The browser may commit the unfinished composition as plain letters.
  expect(await written()).toMatch(/^雨下到半夜，有人敲门。沈砚没有动。他(ting)?$/);

  // Tuesday: the next section, and the opening goes behind it.
  await openDocument(page, "第一节");
  await write(page, "沈砚开了门。沈砚看见一把伞。");
  await button(page, "打开导航").click();
  await button(page, "第一节").press("Alt+ArrowUp");
  await expectToast(page, "成功：顺序已保存。");
  await closeAndComeBack();
  await button(page, "打开导航").click();
  const sections = page.getByTestId(/^workspace-reorder-row-/);
  await sections.nth(1).waitFor();
  expect(await sections.allTextContents()).toEqual(["第一节", "导语"]);
  await page.keyboard.press("Escape");
  await waitForNoOverlay(page);

  // Wednesday: the hero is renamed everywhere; that is undone, then redone.
  await button(page, "替换").click();
  await field(page, "查找文字").fill("沈砚");
  await page.getByLabel(/^匹配结果 \d\/2$/).waitFor();
  await field(page, "替换为").fill("林深");
  await button(page, "全部替换").click();
  await expectToast(page, "成功：已替换 2 处文字");
  await button(page, "撤销").click();
  expect(await written()).toBe("沈砚开了门。沈砚看见一把伞。");
  await button(page, "还原").click();
  await reloadApp(page);
  expect(await written()).toBe("林深开了门。林深看见一把伞。");

  // Thursday: a novel, with a new worldbuilding category.
  await createWork(page, "长篇", "群山之间");
  await write(page, "山里的灯塔，已经十年没有亮过。");
  await renameChapter(page, "灯塔");
  await button(page, "打开导航").click();
  await button(page, "群山之间更多操作").click();
  await menuItem(page, "结构管理").click();
  await button(page, "新建世界观分类").click();
  await field(page, /分类名称$/).fill("灯塔的规矩");
  await button(page, /^(保存|创建)/).click();
  await expectToast(page, "成功：世界观分类已创建。");
  await closeWindow(page);

  // Friday: a novel of 3,000 chapters is copied onto the device and edited near its end.
  const texts = { "file_chapter_2950:body": "船到了。", "file_chapter_2953:body": "雾散了。" };
  const novel = generatedNovel({ recorded: 2890 });
  await withAppFiles(device, (files) =>
    writeOpenNovel(files, { novel, documentId: "file_chapter_2950:body", texts }),
  );
  page = await openApp(device);
  await openDocument(page, "第 2953 章");
  await write(page, "岸上有人");
  await renameChapter(page, "归航");
  await write(page, "在等");
  await closeAndComeBack();
  expect(await written()).toBe("雾散了。岸上有人在等");
  await openDocument(page, "第 2950 章");
  expect(await written()).toBe("船到了。");
  await openDocument(page, "归航");
  expect(await written()).toBe("雾散了。岸上有人在等");

  // Saturday: the dark theme, with the window closed right after choosing it.
  await button(page, "打开导航").click();
  await button(page, "打开设置").click();
  await page.getByRole("button", { name: /^外观/ }).click();
  await page.getByRole("radio", { name: "深色" }).click();
  await closeAndComeBack();

  // Sunday: everything is as it was left, and the short story is deleted.
  expect(await page.evaluate(() => getComputedStyle(document.documentElement).colorScheme)).toBe(
    "dark",
  );
  await button(page, "打开导航").click();
  await button(page, "归航").hover();
  await page.mouse.wheel(0, -100_000);
  for (const row of [/^群山之间，/, "世界观，8"]) await button(page, row).click();
  await button(page, /^灯塔的规矩/).waitFor();
  for (const row of ["世界观，8", "正文，1", /^第一卷/, "灯塔"]) await button(page, row).click();
  await waitForDocument(page, "灯塔");
  expect(await written()).toBe("# 第一章\n\n山里的灯塔，已经十年没有亮过。");

  await button(page, "打开导航").click();
  await button(page, "雨夜来客更多操作").click();
  await menuItem(page, "删除作品").click();
  await button(page, "永久删除").click();
  await expectToast(page, "成功：“雨夜来客”已删除。");
});

async function renameChapter(page: Page, title: string): Promise<void> {
  await button(page, "更多操作").click();
  await menuItem(page, "修改").click();
  await field(page, "章节标题").fill(title);
  await button(page, "保存").click();
  await waitForNoOverlay(page);
}
