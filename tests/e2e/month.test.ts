// With QUILLMERE_SCREENSHOTS=docs/screenshots, this journey also takes the README's pictures.
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import type { DeviceFiles } from "@/platform/platform";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";
import { startWebSearchServer } from "../../preview/web-search-server";
import { startWebDavServer } from "../../preview/webdav-server";
import {
  CHAPTERS,
  chaptersWithLedger,
  ENDINGS,
  type Exchange,
  enableDrawTeam,
  FIRST_DRAFT,
  type Hands,
  HEROINE,
  handoff,
  installPublishedSkill,
  LAMP_OIL,
  NOTE,
  NOVEL,
  POLISH,
  READ_LIBRARY,
  SEARCH,
  SKILL,
  serveDraw,
  USE_SKILL,
  WORLD,
} from "../support/apps/month";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  closeDrawer,
  closeWindow,
  createWork,
  expectToast,
  field,
  manuscript,
  menuItem,
  openFilePicker,
  openFromDrawer,
  radio,
  showPage,
  tab,
  toggle,
  waitForDocument,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import {
  addModel,
  chooseApprovalMode,
  distanceFromEnd,
  messageList,
  sendPrompt,
  waitForRunEnd,
} from "../support/browser/chat";
import {
  chooseRowAction,
  createEntry,
  createLibraryProject,
  tickLibrary,
} from "../support/browser/library-author";
import { startOfficialHost } from "../support/browser/official-host";
import { browserForTests } from "../support/browser/pages";
import { docxOf, paragraph } from "../support/documents/builders";
import { followScript } from "../support/models/scripted";
import { startModelServer } from "../support/models/server";
import { PASSWORD, publishedSkill } from "../support/servers/publications";

const browser = browserForTests();

const SEARCH_KEY = "sk-search";
const ANALYSIS = "先给动作，再给原因。";
const LAST_WORDS = "（第一卷完）";

/**
 * Takes the first alert because several may be shown at once. Waiting for it to be detached
 * therefore ends when no alert is left.
 */
const toasts = (page: Page) => page.getByRole("alert").first();

/**
 * Derived from the setup's return value, so whatever startMonth adds is available to every step.
 */
type Month = Awaited<ReturnType<typeof startMonth>>;

// One Month is handed from step to step, and the order matters. The ten chapters need the first
// one, the analysis is saved into the library that keepLibrary makes, and the move to a second
// device checks what the earlier steps left. The timeout is 15 minutes for the whole journey.
test("a month with a novel", { timeout: 900_000 }, async () => {
  const month = await startMonth();
  await planWorld(month);
  await writeFirstChapter(month);
  await writeTenChapters(month);
  await keepLibrary(month);
  await searchWeb(month);
  await attachDocument(month);
  await analyseStory(month);
  await installSkill(month);
  await drawEnding(month);
  await moveToSecondDevice(month);
  // Page errors from both devices are gathered in one list and checked once, after the last step.
  expect(month.crashes).toEqual([]);
});

/** A stand-in for every outside service, and a device with a model and an empty novel. */
async function startMonth() {
  const model = await startModelServer({ apiKey: "sk-test" });
  const search = await startWebSearchServer(SEARCH_KEY);
  const webDav = await startWebDavServer();
  onTestFinished(
    async () => void (await Promise.all([model, search, webDav].map((s) => s.close()))),
  );
  const { service, app } = await startOfficialHost({}, search.reroute);
  const crashes: Error[] = [];
  async function newDevice(): Promise<Page> {
    const device = await browser.newDevice();
    device.setDefaultTimeout(90_000); // a run of a dozen proposals, on a busy machine
    // The listener is attached while the page is still blank, so errors during the app's first
    // load are caught as well. Adding it returns the page itself.
    return (await device.newPage()).on("pageerror", (error) => crashes.push(error));
  }
  const page = await newDevice();
  // The device has its model before any step sends a prompt.
  await addModel(page, "DeepSeek", model.baseUrl, app, "deepseek-v4-pro");
  await createWork(page, "长篇", NOVEL);
  return { page, model, webDav, service, app, crashes, newDevice };
}

async function planWorld(month: Month): Promise<void> {
  const { page } = month;
  // In this mode proposals wait for the author, so the answer leaves four of them pending.
  await chooseApprovalMode(page, "请求批准");
  await ask(month, WORLD);
  await shown(page, "● 4 项待审阅");
  // Each pass opens the first closed row still waiting, accepts it and waits for the new count: 4
  // becomes 3, 2, 1, then all saved. Waiting for the count keeps the next pass from choosing a row
  // that has just been accepted.
  for (const state of ["3 项待审阅", "2 项待审阅", "1 项待审阅", "全部已保存"]) {
    const waiting = messageList(page).getByRole("button", { expanded: false });
    await waiting
      .filter({ hasText: /待审阅$/ })
      .first()
      .click();
    await button(page, "接受并保存").click();
    await shown(page, `● ${state}`);
  }
}

async function writeFirstChapter(month: Month): Promise<void> {
  const { page } = month;
  await showPage(page, "写作");
  await manuscript(page).click();
  await manuscript(page).fill(FIRST_DRAFT);
  await button(page, "更多操作").click();
  await menuItem(page, "修改").click();
  await field(page, "章节标题").fill("第一章 雾港");
  await button(page, "保存").click();
  await waitForNoOverlay(page);
  // The draft and its title are in place before the model is asked to polish them, so the proposal
  // is a change to existing text: one line added and one removed.
  await showPage(page, "聊天");
  await ask(month, POLISH);
  await button(page, "第一章 雾港 · 正文").click();
  await page.getByRole("group", { name: "文件差异，新增 1 行，删除 1 行" }).last().waitFor();
  // The wheel acts on whatever lies under the pointer, so the pointer is first put over the
  // conversation.
  await button(page, "接受并保存").hover();
  await page.mouse.wheel(0, 1000);
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);
  await messageList(page).evaluate((list) => list.scrollBy(0, -56)); // up to the prompt
  await screenshot(page, "proposal");
  await button(page, "接受并保存").click();
  await expectToast(page, "成功：提案已应用。");
  await showPage(page, "写作");
  await expectManuscript(page, CHAPTERS[0]?.text);
  await screenshot(page, "editor");
  await showPage(page, "聊天");
}

async function writeTenChapters(month: Month): Promise<void> {
  const { page } = month;
  // Proposals are now approved without the author, which is why no accept button is pressed from
  // here on.
  await chooseApprovalMode(page, "替我审批");
  // Two runs cover chapters 1 to 4 and 5 to 10. Each leaves a ledger record, and the last step
  // looks for exactly these two.
  await ask(month, chaptersWithLedger(1, 4));
  await ask(month, chaptersWithLedger(5, 10));
  await button(page, "打开导航").click();
  await button(page, "第十章 归航").waitFor();
  await screenshot(page, "drawer");
  await closeDrawer(page);
}

async function keepLibrary(month: Month): Promise<void> {
  const { page } = month;
  await button(page, "打开导航").click();
  await createLibraryProject(page, "剧情素材库", "海港见闻");
  await createEntry(page, "海港见闻", "出海的规矩");
  await button(page, "打开出海的规矩").click();
  await waitForDocument(page, "出海的规矩");
  await manuscript(page).click();
  await manuscript(page).fill(NOTE);
  await bindLibrary(page, "素材库", "海港见闻");
  // The library note was the open document until now. Chapter ten has to be open again, as the
  // closing words are later written into whatever the writing page shows.
  await openChapter(page, "第十章 归航");
  await showPage(page, "聊天");
  await ask(month, READ_LIBRARY);
}

async function searchWeb(month: Month): Promise<void> {
  const { page } = month;
  await button(page, /^模型配置/).click();
  await page.getByRole("link", { name: "前往联网搜索设置" }).click();
  await page.getByLabel("联网搜索 API Key").fill(SEARCH_KEY);
  await button(page, "保存联网搜索设置").click();
  await expectToast(page, "成功：联网搜索设置已保存。");
  await button(page, "返回设置").click();
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2); // the chat is where it was left
  await button(page, /^模型配置/).click();
  await toggle(page, "联网").click();
  await button(page, "关闭").click();
  await waitForNoOverlay(page);
  await ask(month, SEARCH);
}

async function attachDocument({ page, model }: Month): Promise<void> {
  // The document is built in memory around one known sentence, which is then looked for in the
  // request. Its MIME type is the generic one, so it does not tell the app that this is a Word
  // document.
  const buffer = Buffer.from(docxOf(paragraph("第六章的节奏偏快。")));
  await button(page, "添加文件").click();
  const picker = await openFilePicker(page, "选择文件");
  await picker.setFiles({ name: "编辑意见.docx", mimeType: "application/octet-stream", buffer });
  await button(page, "移除附件 编辑意见.docx").waitFor();
  model.reply("编辑希望第六章慢下来。");
  await sendPrompt(page, "编辑怎么说？");
  await shown(page, "编辑希望第六章慢下来。");
  await waitForRunEnd(page);
  // The run has ended, so the last request is the one for this prompt, and its last message must
  // carry the attachment's text.
  const sent = model.requests.at(-1)?.body?.messages.at(-1);
  expect(JSON.stringify(sent)).toContain("第六章的节奏偏快。");
}

async function analyseStory({ page, model }: Month): Promise<void> {
  await openFromDrawer(page, /^短篇拆书分析/);
  await button(page, "粘贴正文").click();
  await field(page, "短篇书名").fill("雨夜来信");
  await field(page, "短篇完整正文").fill("雨停了。她没有回头。");
  await button(page, "添加短篇").click();
  await expectToast(page, "成功：已添加《雨夜来信》");
  await radio(page, /^雨夜来信，/).click();
  const result = { name: "告别的写法", description: "写告别时", content: ANALYSIS };
  // The model answers with a tool call instead of prose, and the arguments become the result that
  // the page lists. The reply is set before the analysis starts.
  model.reply({ toolCalls: [{ name: "write_analysis_result", arguments: result }] });
  await button(page, "开始分析").click();
  await button(page, "查看结果").click();
  await button(page, /^告别的写法，/).click();
  await button(page, "保存到素材库").click();
  // The label includes the count, so it matches only while the library holds the single entry made
  // in keepLibrary.
  await radio(page, "海港见闻，1 条内容").click();
  await page.getByText(/^已保存到素材库，/).waitFor();
  await button(page, "关闭分析结果").click();
  await button(page, "返回工作区").click();
  await waitForNoOverlay(page);
}

async function installSkill(month: Month): Promise<void> {
  const { page, service } = month;
  // The skill is published under an account on the service before the market page is opened, so
  // the listing can show it.
  service.skills.seed(service.accounts.add("ann", PASSWORD), publishedSkill("白描", SKILL));
  await openFromDrawer(page, /^技能广场/);
  await installPublishedSkill(handsOn(page));
  await bindLibrary(page, "技能库", "我的技能库");
  await ask(month, USE_SKILL);
}

async function drawEnding({ page, model, app }: Month): Promise<void> {
  await openFromDrawer(page, /^智能体团队/);
  await enableDrawTeam(handsOn(page));
  await expectToast(page, "成功：团队已启用。");
  // Loads the app afresh to leave the team page for the chat, where the mode is chosen. Enabling
  // the team alone does not switch the conversation to it.
  await page.goto(app);
  await button(page, "选择智能体运行模式，当前为普通模式").click();
  await radio(page, /^团队模式，允许/).click();
  await waitForNoOverlay(page);

  // The replies for the candidates and for the closing answer have to be ready before the prompt
  // goes out.
  serveDraw(model, "就用这一版收尾。");
  await sendPrompt(page, "给第一卷抽几个不同的结尾。");
  await tab(page, /^候选 2，侧重：怅然/).click();
  await screenshot(page, "draw");
  await button(page, "采用候选 2").click();
  await shown(page, "就用这一版收尾。");
  await waitForRunEnd(page);
  // Candidate 2 on the page is index 1 here. The model must receive the text of the ending that
  // was adopted, not merely its number.
  expect(model.requests.at(-1)?.body?.messages.at(-1)?.content).toContain(ENDINGS[1]);
}

async function moveToSecondDevice(month: Month): Promise<void> {
  const { page: first, app } = month;
  await showPage(first, "写作");
  await write(first, LAST_WORDS); // the sync has to save this
  // The first device creates the space and uploads; the second finds that space on the server and
  // downloads. Swapping them would leave the second with nothing to choose.
  await syncForFirstTime(first, month, "建立新的写作空间", "上传本机修改");
  const second = await month.newDevice();
  await second.emulateMedia({ colorScheme: "dark" });
  await second.goto(app);
  await syncForFirstTime(second, month, /^我的写作空间，/, "下载远端更新");

  await openChapter(second, "第十章 归航");
  await expectManuscript(second, `${CHAPTERS[9]?.text}${LAST_WORDS}`);
  await showPage(second, "聊天");
  await button(second, "历史对话").click();
  await button(second, `打开对话：${WORLD.prompt}`).click();
  await waitForNoOverlay(second);
  await shown(second, "就用这一版收尾。");
  // It asks the model with the key that it was sent, and has the skill bound to the novel.
  await ask(
    { ...month, page: second },
    { ...USE_SKILL, prompt: "再查一遍。", answer: "仍然没有。" },
  );
  await screenshot(second, "dark");

  // Reading closes the app's window, so it comes after the last check on the pages. The two
  // devices are read one after the other.
  const [sent, received] = [await storedTexts(first, app), await storedTexts(second, app)];
  expect(received).toEqual(sent);
  const chapters = CHAPTERS.map(({ text }) => text);
  const ledger = [handoff(4), handoff(10)];
  // Looks for each text inside a file instead of comparing whole files, since chapter ten also has
  // the closing words at its end.
  for (const text of [...chapters, ...ledger, LAMP_OIL, HEROINE, NOTE, ANALYSIS, SKILL]) {
    expect(Object.values(received)).toContainEqual(expect.stringContaining(text));
  }
  expect(Object.keys(received).filter((path) => path.includes("/ledger/"))).toHaveLength(2);
}

/** Connects to the WebDAV server, and syncs everything, the novel's conversation included. */
async function syncForFirstTime(
  page: Page,
  { webDav }: Month,
  space: string | RegExp,
  transfer: string,
) {
  await openFromDrawer(page, /^双端同步/);
  await button(page, "其他 WebDAV").click();
  await field(page, "WebDAV 服务器地址").fill(webDav.endpoint);
  await field(page, "网盘账号").fill(webDav.username);
  await page.getByLabel("网盘应用密码").fill(webDav.password);
  // These four buttons are the same on both devices except for the second, which creates a space
  // or picks the existing one.
  for (const step of ["连接并继续", space, "预览首次同步", "确认并开始首次同步"]) {
    await button(page, step).click();
  }
  await expectToast(page, /^成功：已上传 \d+ 项/);
  await button(page, "同步范围").click();
  // No conversation is included at first, as the 0 in the label shows. The novel's is switched on
  // here and travels in a second sync.
  await button(page, /^对话记录，已启用 0/).click();
  await toggle(page, `同步 ${NOVEL}`).click();
  await button(page, "待同步").click();
  // The check after the second sync accepts any success message, so the first one has to be gone
  // or it would pass too early.
  await toasts(page).waitFor({ state: "detached" }); // the first sync's
  await button(page, transfer).click();
  await expectToast(page, /^成功：/);
  await button(page, "返回").click();
}

/**
 * Closes the app, and reads the texts and ledger records of its works and libraries. They are keyed
 * by their paths inside a project, as each device names a library's folder in its own way.
 */
async function storedTexts(page: Page, app: string): Promise<Record<string, string>> {
  await closeWindow(page);
  const texts: Record<string, string> = {};
  async function read(files: DeviceFiles, folder: string): Promise<void> {
    for (const { name, kind } of await files.list(folder)) {
      const path = `${folder}/${name}`;
      // Drops the first four parts of the path: a/b/c/d/e/f.md is stored under e/f.md.
      const key = path.split("/").slice(4).join("/");
      if (kind === "folder") await read(files, path);
      else if (/\.md$|\/ledger\//.test(path)) texts[key] = await files.readText(path);
    }
  }
  const projects = `${WORKSPACE_ROOT_DIRECTORY}/catalog-projects`;
  const origins = { app, sources: inject("sources") };
  await withAppFiles(page.context(), (files) => read(files, projects), origins);
  return texts;
}

/**
 * One full exchange. The script is set up before the prompt is sent, as the model may be asked at
 * once, and the function it returned is called after the answer is shown and the run has ended.
 */
async function ask({ page, model }: Month, { prompt, script, answer }: Exchange): Promise<void> {
  const rethrow = followScript(model, script, answer);
  await sendPrompt(page, prompt);
  await shown(page, answer);
  await waitForRunEnd(page);
  rethrow();
}

/**
 * Wraps a page in the three actions that the shared month helpers use, so they need not know about
 * Playwright. Names and labels must match exactly, and a press means a button unless another role
 * is given.
 */
function handsOn(page: Page): Hands {
  return {
    press: (name, role = "button") => page.getByRole(role, { name, exact: true }).click(),
    type: (label, text) => page.getByLabel(label, { exact: true }).fill(text),
    see: (text) => page.getByText(text).first().waitFor(),
  };
}

async function bindLibrary(page: Page, domain: "素材库" | "技能库", title: string): Promise<void> {
  await button(page, "打开导航").click();
  await chooseRowAction(page, NOVEL, "资料绑定");
  await tickLibrary(page, domain, title);
  await button(page, "保存绑定").click();
  // The count has to be at least 1, so a binding that saved no library does not pass.
  await page.getByText(/^已选 [1-9] 个库 · 绑定已同步/).waitFor();
  await button(page, "关闭资料绑定").last().click();
  await closeDrawer(page);
}

/** Goes down the drawer's tree, in which the rows on the way may be open already. */
async function openChapter(page: Page, title: string): Promise<void> {
  await button(page, "打开导航").click();
  // Goes from the novel to its chapters to the first volume, as a row can be found once its parent
  // is open. The second name includes the count, so this works only after all ten chapters exist.
  for (const name of [new RegExp(`^${NOVEL}，`), "正文，10", /^第一卷/]) {
    const row = button(page, name);
    // Pressing an open row would close it. A row without the attribute counts as closed and is
    // pressed.
    if ((await row.getAttribute("aria-expanded")) !== "true") await row.click();
  }
  await button(page, title).click();
  await waitForDocument(page, title);
}

function shown(page: Page, text: string): Promise<void> {
  // The same words may stand earlier in the conversation, so the latest match is the one waited
  // for.
  return messageList(page).getByText(text, { exact: true }).last().waitFor();
}

async function expectManuscript(page: Page, text: string | undefined): Promise<void> {
  // Polls because the text may arrive after the page does. An undefined text can never match, so a
  // missing chapter fails here.
  await expect.poll(() => manuscript(page).inputValue()).toBe(text);
}

async function screenshot(page: Page, name: string): Promise<void> {
  const folder = process.env.QUILLMERE_SCREENSHOTS;
  // An ordinary run stops here, and the waits and pointer moves below happen only when pictures
  // are wanted.
  if (!folder) return;
  await toasts(page).waitFor({ state: "detached" });
  // Moves the pointer to the corner, so that the control last pressed is not pictured in its hover
  // state.
  await page.mouse.move(0, 0);
  await page.screenshot({ path: join(folder, `${name}.png`), animations: "disabled" });
}
