/*
 * Checks that the breadcrumb shows where the user is and leads to other works and texts, and that
 * a chapter can be changed and deleted from its menu. A test either starts with an empty device or
 * lets openNovel write a generated novel to the disk and then start the app at one of its
 * chapters. It moves on through buttons and radios, and expectTrail waits until the labels have
 * followed. NOVEL is the small default; the test of long lists passes a larger novel.
 */
import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  createWork,
  expectToast,
  openApp,
  radio,
  reloadApp,
} from "../support/browser/author";
import { browserForTests } from "../support/browser/pages";
import { generatedNovel } from "../support/works/novel";
import { writeOpenNovel } from "../support/works/open-novel";

const browser = browserForTests();
const NOVEL = generatedNovel({ chapters: 12, volumes: 2, characters: 1, recorded: 0 });

/** The app on a device where a novel is open at the text of one of its chapters. */
async function openNovel(chapter: number, novel = NOVEL): Promise<Page> {
  const device = await browser.newDevice();
  // The chapter has to exist in the novel that is passed: 7 fits the 12 chapters of NOVEL, while
  // 2895 needs a longer one.
  const documentId = `file_chapter_${chapter}:body`;
  const texts = { [documentId]: "灯塔亮了。", "file_world_1:content": "塔下是海。" };
  await withAppFiles(device, (files) => writeOpenNovel(files, { novel, documentId, texts }));
  return openApp(device);
}

const directory = (page: Page) => button(page, /^本书目录，/);
/**
 * Takes the whole text of the focused element, so a title and its count come joined, as in 第 1 章9.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent);

/** Waits until the breadcrumb shows these labels. */
const expectTrail = (page: Page, ...labels: readonly string[]) =>
  expect
    .poll(() => button(page, /^(切换空间|切换作品|本书目录|切换章节文档)，/).allTextContents(), {
      timeout: 30_000,
    })
    .toEqual(labels);

describe("the breadcrumb", () => {
  test("leads to every text and work, with what was typed saved before", async () => {
    const page = await openNovel(7);
    await createWork(page, "短篇", "雨夜来客");
    // The labels are compared as a complete list in order, so a missing or an extra one fails. A
    // text without sibling documents, such as 设定 1 further down, gives three.
    await expectTrail(page, "创作空间", "雨夜来客", "导语", "正文");

    const text = page.getByRole("textbox", { name: /Markdown 文本$/ });
    await text.click();
    await page.keyboard.type("他推开门。");
    // No wait for a save stands between the typing and this switch. The typed text is checked
    // after the way back, so leaving must not lose it.
    await button(page, "切换章节文档，当前为正文").click();
    await radio(page, "人物状态，导语").click();
    await expectTrail(page, "创作空间", "雨夜来客", "导语", "人物状态");
    await directory(page).click();
    // The directory marks 导语, to which the open 人物状态 belongs. Choosing it again opens its 正文.
    expect(await radio(page, "导语").getAttribute("aria-checked")).toBe("true");
    await radio(page, "导语").click();
    await expectTrail(page, "创作空间", "雨夜来客", "导语", "正文");
    expect(await text.inputValue()).toBe("他推开门。");

    await button(page, "切换作品，当前为雨夜来客").click();
    await radio(page, "守塔人，长篇").click();
    // The novel opens at 设定 1, although its chapter 7 was open before the short story was made.
    await expectTrail(page, "创作空间", "守塔人", "设定 1");
    await button(page, "切换空间，当前为创作空间").click();
    // The two works are the novel from the disk and the short story made above. Going up a level
    // and in again has to lead to the same list.
    await button(page, "创作空间，2 部作品").click();
    await button(page, "返回上一级").click();
    await button(page, "创作空间，2 部作品").click();
    await radio(page, "雨夜来客，短篇").click();
    await expectTrail(page, "创作空间", "雨夜来客", "人物设计");
  });

  test("truncates a very long title, and none of the short ones beside it", async () => {
    const page = await openApp(await browser.newDevice({ width: 360, height: 640 }));
    // Nine characters ten times over make 90, far too many for a window 360 pixels wide.
    const title = "守塔人写给远方的信".repeat(10);
    await createWork(page, "短篇", title);
    await expectTrail(page, "创作空间", title, "导语", "正文");
    // A label that is cut off is wider than its box: scrollWidth covers the whole text,
    // clientWidth the part that has room.
    const isTruncated = (label: string) =>
      button(page, /^(切换|本书目录)/)
        .getByText(label, { exact: true })
        .evaluate(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
    expect(await Promise.all([title, "导语", "正文"].map(isTruncated))).toEqual([
      true,
      false,
      false,
    ]);
  });

  test("opens the directory of a long novel at the present chapter, and renders only nearby rows", async () => {
    const page = await openNovel(2895, generatedNovel());
    await directory(page).click();
    await expect.poll(() => focused(page)).toBe("第 2895 章");
    const rows = page.getByTestId(/^conversation-stage-tree-node-/);
    expect(await rows.count()).toBeLessThan(80);

    // Arrow keys reach only rendered rows, and the list renders in batches, so wait for the target.
    const walkDown = async (steps: number, title: string, count = "") => {
      await rows.getByText(title, { exact: true }).first().waitFor({ state: "attached" });
      for (let step = 0; step < steps; step += 1) await page.keyboard.press("ArrowDown");
      // The search above uses the title alone, but the focused text includes the count, so 连续性账本
      // and 29,000 are compared as one string.
      await expect.poll(() => focused(page)).toBe(title + count);
    };
    await walkDown(1, "第 2896 章");
    await walkDown(7, "连续性账本", "29,000");
    // Unfolds 连续性账本, whose first row is then one step further down.
    await page.keyboard.press("ArrowRight");
    await walkDown(1, "第 1 章", "9");
    expect(await rows.count()).toBeLessThan(80);
  });
});

describe("a chapter", () => {
  test("gets another name and plot point from its menu", async () => {
    const page = await openNovel(7);
    await button(page, "更多操作").click();
    await page.getByRole("menuitem", { name: "修改" }).click();
    const title = page.getByRole("textbox", { name: "章节标题" });
    expect(await title.inputValue()).toBe("第 7 章");
    // As long as nothing has changed, there is nothing to save.
    expect(await button(page, "保存").isDisabled()).toBe(true);
    // The blanks are cut on saving: the trail below shows 雨夜 without them.
    await title.fill(" 雨夜 ");
    await button(page, "选择章卡的主剧情点").click();
    await radio(page, "剧情点 5").click();
    await page.getByText("主剧情点：剧情点 4 → 剧情点 5").waitFor();
    await button(page, "保存").click();
    await expectToast(page, "成功：章节修改已保存。");

    await expectTrail(page, "创作空间", "守塔人", "雨夜");
    await button(page, "打开导航").click();
    await page.getByRole("dialog", { name: "导航" }).getByText("雨夜", { exact: true }).waitFor();
    // After the reload both changes have to come from the disk, the title in the trail and the
    // plot point in the form.
    await reloadApp(page);
    await expectTrail(page, "创作空间", "守塔人", "雨夜");
    await button(page, "更多操作").click();
    await page.getByRole("menuitem", { name: "修改" }).click();
    await button(page, "选择章卡的主剧情点").getByText("剧情点 5").waitFor();
  });

  test("is deleted with all that belongs to it, and another text opens", async () => {
    const page = await openNovel(7);
    await button(page, "更多操作").click();
    await page.getByRole("menuitem", { name: "删除" }).click();
    await page
      .getByText(
        "本章的章卡、正文和连续性文件将永久删除，关联的叙事落点和伏笔触点也会移除，此操作无法撤销。",
      )
      .waitFor();
    // The first round is cancelled and has to leave the chapter open.
    await button(page, "取消").click();
    await expectTrail(page, "创作空间", "守塔人", "第 7 章");

    await button(page, "更多操作").click();
    await page.getByRole("menuitem", { name: "删除" }).click();
    await button(page, "确认删除").click();
    await expectToast(page, "成功：章节已删除。");
    await expectTrail(page, "创作空间", "守塔人", "设定 1");
    // The text that opens instead is no chapter and doesn't have this menu.
    expect(await button(page, "更多操作").count()).toBe(0);
    await reloadApp(page);
    await directory(page).click();
    // 12 chapters less the deleted one, read from the disk after the reload.
    await button(page, "正文，11 个文档").waitFor();
  });
});
