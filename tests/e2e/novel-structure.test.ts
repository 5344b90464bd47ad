/*
 * Drives the structure dialog of a novel in a browser and checks both what it shows and what ends
 * up on disk. The device is seeded by building two novels on a memory platform and copying its
 * texts into the app files of a new browser context. The tests then work through visible labels
 * and toasts. Where the stored result matters, the page is closed and the index, the worldbuilding
 * texts and AGENTS.md are read back from the files. The last group changes the novel behind the
 * open dialog, to tell a stale structure from a chapter that is merely unsaved.
 */
import type { BrowserContext, Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { composeApp } from "@/application/compose";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  DEFAULT_LONG_WRITING_CONTEXT_V1,
  legacyLongWritingContextTemplate,
} from "@/domain/novels/long-writing-context";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  doubleTapInto,
  expectToast,
  field,
  reloadApp,
  showPage,
  tab,
} from "../support/browser/author";
import { browserForTests } from "../support/browser/pages";
import { storageOn, textsIn } from "../support/storage/files";
import { novelSeed, novelsOn, openedDocument } from "../support/storage/novels";
import { smallNovel } from "../support/works/small-novel";
import { smallNovelManifest } from "../support/works/small-novel-manifest";

const browser = browserForTests();
const NOVEL = smallNovel();
const NOVELS = "quillmere-v1/catalog-projects/long-books";

/** Two novels: 守塔人 is open at its first chapter, 群山之间 has a single worldbuilding category. */
async function deviceWithNovels({ autoSave = true } = {}): Promise<BrowserContext> {
  // The seed is made through the novel store and the composed app, so the files, the preferences
  // and the open document get the layout that the app itself writes. What is copied to the browser
  // below is the finished text of that store.
  const seedDevice = memoryPlatform();
  await seedDevice.claimWorkspace();
  const { novels } = novelsOn(seedDevice);
  // Shares its content with the first novel except for the id and the worldbuilding, which is cut
  // to one category. The copy test relies on this difference: 2 categories come in and 1 goes out.
  const other = {
    ...NOVEL,
    bookId: "longbook_other",
    worldbuilding: NOVEL.worldbuilding.slice(0, 1),
  };
  for (const [title, novel] of [
    ["守塔人", NOVEL],
    ["群山之间", other],
  ] as const) {
    const seed = novelSeed({ ...smallNovelManifest(), id: novel.bookId, title }, novel);
    // The older template is stored on purpose, since the upgrade preview is offered for exactly
    // this text. As the last entry of the map it replaces an AGENTS.md that the seed may already
    // hold.
    const agentsMd = legacyLongWritingContextTemplate(title);
    await novels.create({ ...seed, files: new Map([...seed.files, ["AGENTS.md", agentsMd]]) });
  }
  // This runs after the novels exist, because the document to open belongs to one of them. The
  // preference and the selection land in the same memory store and so travel with the copied
  // texts.
  const app = composeApp(seedDevice).getState();
  await app.initialize();
  await app.updatePreferences({ autoSave });
  await app.selectWorkspaceDocument(openedDocument(NOVEL, "file_chapter_1:body"));

  const device = await browser.newDevice();
  const texts = Object.entries(await textsIn(storageOn(seedDevice).backend));
  await withAppFiles(device, async (files) => {
    for (const [path, text] of texts) await files.writeText(`quillmere-v1/${path}`, text);
  });
  return device;
}

async function openApp(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(inject("app"));
  await showPage(page, "写作");
  await button(page, "打开导航").click();
  return page;
}

async function openStructure(page: Page, title = "守塔人"): Promise<void> {
  await button(page, `${title}更多操作`).click();
  await page.getByRole("menuitem", { name: "结构管理" }).click();
  await tab(page, "基础结构").waitFor();
}

/**
 * Gives the label of the focused element, or nothing when that element has none. The reorder test
 * uses it to check that the focus follows the button of the moved row.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

/** Reads what is on the disk of a novel, once the app is closed. */
async function storedNovel(device: BrowserContext, page: Page, id = NOVEL.bookId) {
  await page.close();
  return withAppFiles(device, async (files) => {
    const read = (path: string) => files.readText(`${NOVELS}/${id}/${path}`);
    const index: LongWorkspaceIndex = JSON.parse(await read("long/index.json"));
    const worldbuilding = await Promise.all(
      index.worldbuilding.map(async (category) => {
        // One row per category: its title, then its text or overview, then its items in index
        // order. A list category with two items thus gives four entries, a text category two.
        const listed = category.format === "list" ? category.items.map(({ file }) => file) : [];
        const first = category.format === "text" ? category.file : category.overview;
        const texts = await Promise.all([first, ...listed].map((file) => read(file?.path ?? "")));
        return [category.title, ...texts];
      }),
    );
    // Counted from the folder and not from the index, so a file that a deletion or a copy leaves
    // behind shows up even though no category refers to it any longer.
    const fileCount = await countFiles(files, `${NOVELS}/${id}/long/worldbuilding`);
    return { index, worldbuilding, fileCount, agentsMd: await read("AGENTS.md") };
  });
}

/**
 * A file counts as 1 and a folder as the promise of its own count. Promise.all takes both kinds,
 * and an empty folder gives 0.
 */
async function countFiles(files: DeviceFiles, folder: string): Promise<number> {
  const counts = (await files.list(folder)).map(({ name, kind }) =>
    kind === "folder" ? countFiles(files, `${folder}/${name}`) : 1,
  );
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
}

/**
 * True when the centre of the element is the topmost thing at that point. It is false when
 * something covers the centre or when it lies outside the window, where elementFromPoint gives
 * null.
 */
function isSeen(element: Element): boolean {
  const { left, top, width, height } = element.getBoundingClientRect();
  return document.elementFromPoint(left + width / 2, top + height / 2) === element;
}

describe("the foundation of a novel", () => {
  test("has categories that are created, converted, ordered and deleted with their texts", async () => {
    const device = await deviceWithNovels();
    const page = await openApp(device);
    await openStructure(page);

    await button(page, "新建世界观分类").click();
    // The spaces belong to the test: the name has to be trimmed before it is compared, or the
    // second “势力” would pass as a new name.
    await field(page, "世界观分类名称").fill(" 势力 ");
    await button(page, "保存").click();
    await expectToast(page, "错误：“势力”已经存在。");
    await field(page, "世界观分类名称").fill(" 历法 ");
    await field(page, "世界观分类名称").press("Enter"); // its format is still to be chosen
    expect(await page.getByRole("radio", { name: "条目列表" }).isEnabled()).toBe(true);
    await button(page, "保存").click();
    await expectToast(page, "成功：世界观分类已创建。");

    // Turns a text category into a list. The old text has to become the overview, which is why the
    // stored row of 势力 further down still holds its content and has no items.
    await button(page, "编辑势力").click();
    await page.getByRole("radio", { name: "条目列表" }).click();
    await button(page, "保存").click();
    await page.getByText("当前连续文本会完整保留为该分类的概览。").waitFor();
    await button(page, "确认转换").click();
    await expectToast(page, "成功：世界观分类已更新。");

    // The order is now 势力, 地理, 历法, so the first can't go up and the last can't go down.
    expect(await button(page, "上移势力").isDisabled()).toBe(true);
    expect(await button(page, "下移历法").isDisabled()).toBe(true);
    // One move puts 历法 between 势力 and 地理. If the second click counted too, it would come first and
    // the stored order below would be reversed.
    await button(page, "上移历法").dblclick(); // moves it once
    await expectToast(page, "成功：世界观分类顺序已更新。");
    await expect.poll(() => focused(page)).toBe("上移历法");
    // The first button belongs to the row, the second to the question that it opens.
    await button(page, "删除地理").click();
    await button(page, "删除").click();
    await expectToast(page, "成功：世界观分类已删除。");

    const { worldbuilding, fileCount } = await storedNovel(device, page);
    expect(worldbuilding).toEqual([
      ["势力", "file_world_1:content"],
      ["历法", "# 历法\n\n"],
    ]);
    // Four files at the start (one of 势力, the overview and two items of 地理), one more for 历法, and
    // three fewer once 地理 is deleted: 4 + 1 - 3 = 2.
    expect(fileCount).toBe(2);
  });

  test("has character types, whose characters go to another one when theirs is deleted", async () => {
    const device = await deviceWithNovels();
    const page = await openApp(device);
    await openStructure(page);
    await tab(page, "人物类型").click();
    await button(page, "删除路人").click();
    await page.getByText("其中 2 个人物会移动到“主角”。人物 Markdown 内容不会被删除。").waitFor();
    await button(page, "删除").click();
    await expectToast(page, "成功：人物类型已删除。");
    // The two characters of the deleted type are counted with 主角 now, which makes three.
    await page.getByText("连续文本 · 3 人").waitFor();
  });

  test("is copied from another novel after its exact impact is shown", async () => {
    const device = await deviceWithNovels();
    const page = await openApp(device);
    await openStructure(page, "群山之间");
    await button(page, "加载其他书籍世界观").click();
    await page.getByRole("radio", { name: "守塔人，2 个分类" }).waitFor();
    // The window is made low so that the text of the impact could end up outside it. The author
    // has to see what will be overwritten before confirming, which the check with isSeen demands.
    await page.setViewportSize({ width: 412, height: 400 });
    await doubleTapInto(button(page, "核对同步影响"), "确认按上述影响覆盖");
    // The source has 势力 with one text and 地理 with an overview and two items, hence 2 categories
    // and 4 texts. The category to be deleted is the single one of 群山之间.
    const impact = page.getByText("将新增 2 个分类、删除 1 个现有分类，并写入 4 份正文。");
    // Polled, since the view may still be moving when the text is already in the page.
    await expect.poll(() => impact.evaluate(isSeen)).toBe(true);
    await button(page, "确认按上述影响覆盖").click();
    await expectToast(page, "成功：已加载来源长篇的世界观。");
    await button(page, "编辑地理").waitFor();

    const { worldbuilding, fileCount } = await storedNovel(device, page, "longbook_other");
    expect(worldbuilding).toEqual([
      ["势力", "file_world_1:content"],
      ["地理", "file_world_2:overview", "file_worlditem_1:content", "file_worlditem_2:content"],
    ]);
    // The same four texts that were announced. A fifth file would mean that the replaced category
    // of this novel was left on the disk.
    expect(fileCount).toBe(4);
  });
});

test("layouts and the writing method of a novel are kept", async () => {
  const device = await deviceWithNovels();
  const page = await openApp(device);
  await openStructure(page);
  await tab(page, "功能配置").click();
  const layouts = page.getByRole("radiogroup", { name: "剧情设计条目样式" });
  await layouts.getByRole("radio", { name: "左侧树形结构" }).click();
  await expectToast(page, "成功：剧情设计条目样式已更新。");

  await tab(page, "长篇上下文").click();
  const text = field(page, "长篇上下文");
  const template = await text.inputValue();
  // One added character is enough to make the text the author's own, and then no upgrade is
  // offered that would replace it.
  await text.fill(`${template}。`);
  expect(await button(page, "预览升级").count()).toBe(0);
  // Each emoji is one character but two UTF-16 units, so this is 10,001 characters in 20,002
  // units. The field has to report the excess and block saving.
  await text.fill("😀".repeat(10_001));
  await page.getByText("已超过最大字符数，请精简后保存。").waitFor();
  expect(await button(page, "保存长篇上下文").isDisabled()).toBe(true);
  // With the exact template back in the field the offer returns, so it depends on the text as it
  // stands in the field.
  await text.fill(template);
  await button(page, "预览升级").click();
  // The first heading, with the title of the novel, comes from the old template and the second
  // from the new one: the preview shows both.
  await page.getByText("# 守塔人 · 长篇写作约束", { exact: true }).waitFor();
  await page.getByText("# 长篇上下文", { exact: true }).waitFor();
  // The field is locked during the preview, so the text that is replaced is the one that was
  // compared.
  expect(await text.isEditable()).toBe(false);
  await button(page, "确认升级").click();
  await expectToast(page, "成功：长篇上下文已保存。");
  expect(await text.inputValue()).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
  expect(await button(page, "预览升级").count()).toBe(0);

  const { index, agentsMd } = await storedNovel(device, page);
  // Spreading the seeded settings shows that changing one layout leaves the other feature settings
  // as they were.
  expect(index.featureSettings).toEqual({
    ...NOVEL.featureSettings,
    plotItemLayout: "left-tree",
  });
  expect(agentsMd).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
});

test("Escape closes one window at a time, even when nothing has the focus", async () => {
  const page = await openApp(await deviceWithNovels());
  await openStructure(page);
  await button(page, "加载其他书籍世界观").click();
  const structure = page.getByRole("dialog", { name: "守塔人 · 结构管理" });
  const load = page.getByRole("dialog", { name: "加载其他书籍世界观" });
  // Without focus the key goes to the body of the page and not to an element inside the window, so
  // a listener on the window alone would miss it.
  await load.getByRole("radio").first().blur();
  await page.keyboard.press("Escape");
  // Waiting until the upper window is gone makes the count meaningful: the same key press must
  // have left the lower one open.
  await load.waitFor({ state: "detached" });
  expect(await structure.count()).toBe(1);
});

describe("a novel that was changed since its structure was read", () => {
  const chapter = (page: Page) => page.locator("textarea.writing-field");

  test("refuses a change and keeps what the author typed, until it is read again", async () => {
    const device = await deviceWithNovels();
    const page = await openApp(device);
    await openStructure(page);
    // The dialog has read the structure by now, so this save makes its knowledge of the novel
    // outdated.
    await saveChapterBelow(page);

    await button(page, "新建世界观分类").click();
    await field(page, "世界观分类名称").fill("历法");
    await button(page, "保存").click();
    await expectToast(page, "错误：长篇结构已在其他操作中更新，请刷新后重试。");
    // The refusal must leave the form open with its text, so that the name needn't be typed again.
    expect(await field(page, "世界观分类名称").inputValue()).toBe("历法");

    // Closing and opening the dialog reads the structure again. The refused category must not be
    // there, and the next change has to go through.
    await button(page, "关闭结构管理").click();
    await openStructure(page);
    expect(await button(page, "编辑历法").count()).toBe(0);
    await button(page, "下移势力").click();
    await expectToast(page, "成功：世界观分类顺序已更新。");
  });

  /** The store writes to the novel while the dialog is open, as it does for an agent. */
  async function saveChapterBelow(page: Page): Promise<void> {
    // The value is set inside the page because the dialog lies over the chapter and should keep
    // the focus. The bubbling input event is what tells the app of the new text.
    await chapter(page).evaluate((area: HTMLTextAreaElement) => {
      area.value = "灯塔亮了。";
      area.dispatchEvent(new Event("input", { bubbles: true }));
    });
    // The mark has to be seen first, otherwise the wait for its absence could end before the save
    // has begun. Attached is enough, as the dialog may hide it. The pattern of the second wait
    // covers both the unsaved and the saving state.
    await page.getByText("未保存").waitFor({ state: "attached" });
    await page.getByText(/^(未保存|保存中)$/).waitFor({ state: "detached" });
  }

  test("takes a change when only the author's own unsaved chapter came between", async () => {
    // Without automatic saving the typed chapter doesn't reach the stored novel, so the structure
    // that the dialog read is still current and its change must be accepted.
    const device = await deviceWithNovels({ autoSave: false });
    const page = await device.newPage();
    await page.goto(inject("app"));
    await showPage(page, "写作");
    // The chapter is filled before the navigation is opened, which is why this test doesn't use
    // openApp.
    await chapter(page).fill("灯塔亮了。");
    await button(page, "打开导航").click();
    await openStructure(page);
    await button(page, "新建世界观分类").click();
    await field(page, "世界观分类名称").fill("历法");
    await button(page, "保存").click();
    await expectToast(page, "成功：世界观分类已创建。");

    // Changing the structure must not drop the unsaved chapter: its text is still there after a
    // reload.
    await reloadApp(page);
    expect(await chapter(page).inputValue()).toBe("灯塔亮了。");
  });
});
