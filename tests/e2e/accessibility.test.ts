/*
 * Walks through the app in a browser and checks the accessibility of the pages on the way. `visit`
 * presses one control, waits for something that the press should bring up, and then checks the
 * page, so one visit often opens what the next one presses. Plain clicks move on without a check.
 * `dismiss` closes the topmost dialog, so that the path goes on from what lies below. Each test
 * asks for a new device of its own.
 */
import type { Page } from "playwright-core";
import { inject, test } from "vitest";
import { legacyLongWritingContextTemplate } from "@/domain/novels/long-writing-context";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  createWork,
  field,
  menuItem,
  openApp,
  radio,
  tab,
} from "../support/browser/author";
import { configureAuthorCard } from "../support/browser/author-card";
import { startChat } from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";
import { generatedNovel } from "../support/works/novel";
import { writeOpenNovel } from "../support/works/open-novel";

const browser = browserForTests();

type Control = ReturnType<typeof button>;

/** Presses a control, waits for a control of what it opens, and checks the page. */
async function visit(opener: Control, opened: Control): Promise<void> {
  await opener.click();
  // More than one element may match, and waiting on a locator with several matches throws, hence
  // `first`.
  await opened.first().waitFor();
  await expectAccessible(opened.page());
}

async function dismiss(page: Page): Promise<void> {
  const dialogs = page.locator("dialog");
  // Counted before the key press: with two dialogs open, index 1 is the one to wait for. A count
  // taken afterwards could miss the closing dialog and wait for one that stays.
  const count = await dialogs.count();
  await page.keyboard.press("Escape");
  await dialogs.nth(count - 1).waitFor({ state: "detached" });
}

async function openNovel(): Promise<Page> {
  const device = await browser.newDevice();
  const novel = generatedNovel({ chapters: 40, volumes: 2, characters: 1, recorded: 0 });
  const documentId = "file_chapter_7:body";
  const texts = { [documentId]: "灯塔亮了。\n\n".repeat(100) };
  // The files must be in place before the app opens, because it is expected to start with this
  // chapter in the editor.
  await withAppFiles(device, (files) => writeOpenNovel(files, { novel, documentId, texts }));
  return openApp(device);
}

test("the editor, its pickers and the chapter dialogs are accessible", async () => {
  const page = await openNovel();
  await expectAccessible(page);
  await visit(button(page, "替换"), field(page, "替换为"));
  await visit(tab(page, "预览"), page.getByRole("region", { name: /正文预览$/ }));

  await visit(button(page, /^切换空间，/), button(page, /^创作空间，/));
  await visit(button(page, /^创作空间，/), radio(page, /^守塔人/));
  await dismiss(page);
  await visit(button(page, /^本书目录，/), radio(page, "第 7 章"));
  await dismiss(page);

  await visit(button(page, "更多操作"), menuItem(page, "修改"));
  await visit(menuItem(page, "修改"), field(page, "章节标题"));
  await visit(button(page, "选择章卡的主剧情点"), radio(page, "未关联剧情点"));
  // The picker lies over the chapter dialog, so it takes two rounds to get back to the editor.
  await dismiss(page);
  await dismiss(page);
  await button(page, "更多操作").click();
  await visit(menuItem(page, "删除"), button(page, "确认删除"));
});

test("the drawer and the dialogs of a short story are accessible", async () => {
  const page = await openApp(await browser.newDevice());
  await expectAccessible(page);
  await visit(button(page, "打开导航"), page.getByText("还没有作品"));
  await visit(button(page, "新建书籍"), menuItem(page, "新建短篇"));
  await visit(menuItem(page, "新建短篇"), field(page, "短篇作品名称"));
  await field(page, "短篇作品名称").fill("雨夜来客");
  await visit(button(page, "创建"), button(page, /^切换章节文档，/));

  // A locator is looked up again at each use, so this one can be made before the drawer shows the
  // work and still serve when the menu is reopened.
  const more = button(page, "雨夜来客更多操作");
  // The creation dialog may still be closing when the editor's button is already there; the drawer
  // is opened only after it is gone.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await visit(button(page, "打开导航"), more);
  await visit(more, menuItem(page, "修改名称"));
  await visit(menuItem(page, "修改名称"), field(page, "新的作品名称"));
  await dismiss(page);
  await more.click();
  await visit(menuItem(page, "删除作品"), button(page, "永久删除"));
  await dismiss(page);

  await more.click();
  await visit(menuItem(page, "结构管理"), radio(page, "条目样式"));
  // Choosing the other style is not enough: the button for a new character is expected only after
  // the conversion is confirmed.
  await visit(radio(page, "条目样式"), button(page, "确认转换"));
  await visit(button(page, "确认转换"), button(page, "新建人物"));
  await visit(button(page, "新建人物"), field(page, "人物条目名称"));
  await visit(tab(page, "剧情结构管理"), button(page, "新建结构"));
  await visit(button(page, "新建结构"), field(page, "剧情结构说明"));
  await visit(tab(page, "短篇上下文"), field(page, "短篇上下文内容"));
});

test("the structure dialogs of a novel are accessible", async () => {
  const page = await openNovel();
  await createWork(page, "长篇", "群山之间");
  await button(page, "打开导航").click();
  await button(page, "群山之间更多操作").click();
  await visit(menuItem(page, "结构管理"), button(page, "新建世界观分类"));
  await visit(button(page, "加载其他书籍世界观"), button(page, "核对同步影响"));
  await dismiss(page);
  await visit(button(page, "新建世界观分类"), field(page, "世界观分类名称"));
  await button(page, "取消").click();
  await visit(tab(page, "人物类型"), button(page, "新建人物类型"));
  await visit(tab(page, "功能配置"), radio(page, "左侧树形结构"));
  await visit(tab(page, "长篇上下文"), field(page, "长篇上下文"));
  // The upgrade needs a text in the legacy format to work on: once it is saved, the upgrade button
  // is waited for, and its preview leads to the confirmation.
  await field(page, "长篇上下文").fill(legacyLongWritingContextTemplate("群山之间"));
  await visit(button(page, "保存长篇上下文"), button(page, "预览升级"));
  await visit(button(page, "预览升级"), button(page, "确认升级"));
});

test("the sheets and dialogs of the chat, the teams and the analysis are accessible", async () => {
  const { page } = await startChat(await browser.newDevice());
  await visit(button(page, "添加文件"), page.getByRole("dialog"));
  await dismiss(page);
  await visit(button(page, /^模型配置/), radio(page, /^主力/));
  await dismiss(page);
  await visit(button(page, /^选择正文修改权限/), radio(page, /^请求批准/));
  await dismiss(page);

  await page.goto(`${inject("app")}/settings/agent-teams`);
  await button(page, "配置短篇智能体团队").click();
  await visit(button(page, "添加子智能体"), radio(page, "联网配置：一直开启"));
  // Loading another address also drops the dialog that is still open, so no `dismiss` is needed
  // before it.
  await page.goto(`${inject("app")}/short-analysis`);
  await visit(button(page, "新建"), radio(page, "多本联合"));
  await dismiss(page);
  await visit(button(page, "粘贴正文"), page.getByRole("dialog"));
});

test("the settings and the compact drawer are accessible", async () => {
  const page = await openApp(await browser.newDevice());
  const back = button(page, "返回设置");
  await createWork(page, "短篇", "雨夜来客");
  await button(page, "打开导航").click();
  await visit(button(page, "打开设置"), button(page, /^常规，/));
  await visit(button(page, /^常规，/), radio(page, "预览"));
  await page.getByRole("switch", { name: /^展开左侧目录，/ }).click();
  await back.click();
  await visit(button(page, /^外观，/), radio(page, "深色"));
  await back.click();
  await visit(button(page, /^短篇智能体管理，/), field(page, "剧情结构1名称"));
  await visit(tab(page, "人物结构"), radio(page, "条目样式"));
  await back.click();
  await visit(button(page, /^长篇智能体管理，/), field(page, "世界观分类1名称"));
  // This edit stays unsaved while the tabs change, so that going back has to ask whether to
  // discard it.
  await field(page, "世界观分类1名称").fill("天道");
  await visit(tab(page, "人物类型"), field(page, "人物类型1名称"));
  await visit(tab(page, "默认布局"), radio(page, "左侧树形结构"));
  await visit(back, button(page, "放弃修改"));
  await button(page, "放弃修改").click();
  await button(page, "返回工作区").click();
  // The one work counted is the short story created at the start.
  await visit(button(page, "打开导航"), button(page, "收起短篇，1 部作品"));
});

test("the author's menu and its dialogs are accessible", async () => {
  const device = await browser.newDevice();
  await configureAuthorCard(device, { wechatId: "linshen", appreciationCode: "/favicon.ico" });
  const page = await openApp(device);
  const menu = button(page, "作者，打开作者菜单");
  await visit(button(page, "打开导航"), menu);
  for (const title of ["联系作者", "赞赏作者"]) {
    await visit(menu, button(page, title));
    await visit(button(page, title), button(page, `关闭${title}窗口`));
    // The drawer has to stay open behind the dialog, since the next round presses the menu button
    // in it again.
    await button(page, "关闭").click();
  }
});

test("the kit's controls, Markdown and the start-up failure are accessible", async () => {
  const device = await browser.newDevice();
  const page = await device.newPage();
  await page.goto(`${inject("app")}/kit-gallery`);
  await visit(button(page, "更多操作"), menuItem(page, "重命名"));
  await dismiss(page);
  await visit(button(page, "错误"), page.getByRole("alert"));
  await visit(button(page, "打开面板"), field(page, "附言"));

  await page.goto(`${inject("app")}/markdown-compare`);
  // Nothing is pressed here, so `visit` doesn't fit; the table is the sign that the text has been
  // rendered.
  await page.getByRole("table").waitFor();
  await expectAccessible(page);

  const second = await device.newPage();
  // The first page is still open when the same device loads the app again, and this second page is
  // expected to end at the failure with its reload button.
  await second.goto(inject("app"));
  await button(second, "重新加载").waitFor();
  await expectAccessible(second);
});
