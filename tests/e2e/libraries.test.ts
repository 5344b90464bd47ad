/*
 * Takes material and skill libraries through the app on a narrow screen, with scripted replies in
 * place of a model. The first test goes on from each state it made: libraries are created, an
 * agent proposes changes, a work binds and uses them, and at the end they are deleted, so the
 * order of the steps matters. The second fills the device's files with a large library beforehand
 * and is about browsing, binding and the agent's settings. Replies are queued before the prompt
 * that consumes them, one for each request to the model.
 */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  closeDrawer,
  createWork,
  expectToast,
  field,
  manuscript,
  menuItem,
  radio,
  showPage,
  tab,
  waitForDocument,
  waitForNoOverlay,
} from "../support/browser/author";
import {
  chooseApprovalMode,
  messageList,
  promptField,
  sendPrompt,
  startChat,
  waitForRunEnd,
} from "../support/browser/chat";
import {
  chooseRowAction,
  createEntry,
  createLibraryProject,
  tickLibrary,
} from "../support/browser/library-author";
import { browserForTests } from "../support/browser/pages";
import type { ModelServer, ScriptedReply } from "../support/models/server";
import { addEntry, addLibrary, STYLE_SKILLS } from "../support/storage/libraries";
import { appStorageOn } from "../support/storage/workspace";

const browser = browserForTests();

const NARROW = { width: 360, height: 740 };
const SKILL = "---\nname: 冷峻\ndescription: 写动作时\n---\n\n少用形容词。";

/**
 * A model reply that asks for one tool call; the app runs the tool and sends its result with the
 * next request.
 */
const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
const openDrawer = (page: Page) => button(page, "打开导航").click();
/**
 * The status is part of the accessible name, so waiting for a card also waits for its outcome.
 */
const card = (page: Page, status: string) =>
  page.getByRole("group", { name: `资料库修改提案，雨夜，${status}` });

const readRain = call("read_material_entry", { name: "雨夜" });
const appendToRain = (body: string) => [
  readRain,
  call("edit_material_entry", { name: "雨夜", mode: "append", body }),
];

/** Runs a prompt whose reply proposes a change of "雨夜", and opens that proposal's card. */
async function propose(page: Page, server: ModelServer, prompt: string, replies: ScriptedReply[]) {
  // The closing line names the prompt, so the wait below can't be met by the reply of an earlier
  // round.
  server.reply(...replies, `${prompt}：请过目。`);
  await sendPrompt(page, prompt);
  await messageList(page).getByText(`${prompt}：请过目。`).waitFor();
  await waitForRunEnd(page);
  await messageList(page).getByText("● 1 项待审阅").waitFor();
  await messageList(page).getByRole("button", { name: "雨夜", exact: true }).last().click();
}

/**
 * Expects the entry to be open on the writing page, polls because an accepted change may reach the
 * editor late, and goes back to the chat, where the callers carry on.
 */
async function expectEntryText(page: Page, text: string): Promise<void> {
  await showPage(page, "写作");
  await expect.poll(() => manuscript(page).inputValue()).toBe(text);
  await showPage(page, "聊天");
}

test("libraries are made, kept by their agent, bound to a work, used there and deleted", async () => {
  const { page, server } = await startChat(await browser.newDevice(NARROW));
  await chooseApprovalMode(page, "请求批准");

  await openDrawer(page);
  await page.getByText("还没有技能库").waitFor();
  // Typed with spaces around it; later steps find the library as 文风, so they must be cut off.
  await createLibraryProject(page, "文风写作技能库", " 文风 ");
  await createLibraryProject(page, "剧情素材库", "片段");
  await createEntry(page, "文风", "冷峻");
  await button(page, "打开冷峻").click();
  await waitForDocument(page, "冷峻");
  await manuscript(page).click();
  await manuscript(page).fill(SKILL);

  await openDrawer(page);
  await button(page, "剧情，已折叠").click();
  await chooseRowAction(page, "片段", "修改库名称");
  // A blank name is refused, and the field stays open: the next name goes in without choosing the
  // action again.
  await field(page, "库或条目名称").fill(" ");
  await button(page, "保存").click();
  await expectToast(page, /名称不能为空。/);
  await field(page, "库或条目名称").fill("桥段");
  await button(page, "保存").click();
  await createEntry(page, "桥段", "雨夜");
  await chooseRowAction(page, "桥段", "新建素材条目");
  await field(page, "库或条目名称").fill("雨夜");
  await button(page, "创建").click();
  await expectToast(page, /当前栏目已有同名条目，请修改标题。/);
  await expectAccessible(page);
  await button(page, "取消").click();
  await menuItem(page, "修改库名称").waitFor();
  await expectAccessible(page);
  await page.keyboard.press("Escape");
  await button(page, "打开雨夜").click();
  await waitForDocument(page, "雨夜");
  await manuscript(page).click();
  await manuscript(page).fill("雨下了一夜。");
  await showPage(page, "聊天");

  // The library's agent: accepted and undone, rejected, and overtaken by the author's typing.
  await propose(page, server, "补一句", appendToRain("天亮时停了。"));
  await expectAccessible(page);
  await button(page, "接受").click();
  await card(page, "已接受").waitFor();
  await expectEntryText(page, "雨下了一夜。\n\n天亮时停了。");
  await button(page, "撤销修改").click();
  await button(page, "确认撤销").click();
  await card(page, "已撤销").waitFor();
  await expectEntryText(page, "雨下了一夜。");

  await propose(page, server, "换一句", appendToRain("雷声不断。"));
  await button(page, "拒绝").click();
  await card(page, "已拒绝").waitFor();
  await expectEntryText(page, "雨下了一夜。");

  const rain = { original_text: "雨下了一夜。", new_text: "大雨下了一夜。" };
  const change = { name: "雨夜", mode: "replace_fragments", replacements: [rain] };
  // The entry is typed over while the proposal waits, so accepting it finds other text than the
  // agent read.
  await propose(page, server, "改一句", [readRain, call("edit_material_entry", change)]);
  await showPage(page, "写作");
  await manuscript(page).click();
  await manuscript(page).fill("雨下了三天。");
  await showPage(page, "聊天");
  await button(page, "接受").click();
  await card(page, "内容已变化").waitFor();
  await expectAccessible(page);
  await expectEntryText(page, "雨下了三天。");
  await button(page, "重新确认").click();
  await card(page, "内容已变化").waitFor({ state: "detached" });
  // Both changes are in: the agent's 大 at the front and the author's 三天 in place of 一夜.
  await expectEntryText(page, "大雨下了三天。");

  await openDrawer(page);
  await chooseRowAction(page, "雨夜来客", "资料绑定");
  await tickLibrary(page, "素材库", "桥段");
  await tickLibrary(page, "技能库", "文风");
  // Two elements carry this name: the first is the area around the dialog, the last, pressed
  // further down, closes it after saving. With unsaved ticks the press must leave the dialog and
  // both choices in place.
  await button(page, "关闭资料绑定")
    .first()
    .click({ position: { x: 5, y: 5 } }); // beside the dialog
  await expectToast(page, /内容尚未保存/);
  await page.getByText("已选 2 个库 · 有未保存的变更").waitFor();
  await button(page, "保存绑定").click();
  await page.getByText("已选 2 个库 · 绑定已同步").waitFor();
  await button(page, "文风的条目预览").click();
  await page.getByText("• 文风 · 冷峻").waitFor();
  await expectAccessible(page);
  await button(page, "关闭资料绑定").last().click();
  await closeDrawer(page);
  await showPage(page, "写作");
  await button(page, /^切换空间，/).click();
  await button(page, /^创作空间，/).click();
  await radio(page, /^雨夜来客/).click();
  await waitForNoOverlay(page);
  await showPage(page, "聊天");

  await promptField(page).pressSequentially("/");
  await button(page, /：.*冷峻$/).click();
  // fill would replace the skill chosen before; typing adds to it.
  await promptField(page).pressSequentially("@");
  await button(page, /：.*雨夜$/).waitFor();
  await expectAccessible(page);
  await button(page, /：.*雨夜$/).click();
  const references = await promptField(page).inputValue();
  expect(references).toMatch(/^\/.*冷峻 @.*雨夜 $/);
  server.reply(
    call("load_skill", { name: "冷峻" }),
    call("query_linked_material_entries", { mode: "read", entry_name: "雨夜" }),
    "都读过了。",
  );
  await sendPrompt(page, `${references}照着写`);
  await messageList(page).getByText("都读过了。").waitFor();
  await waitForRunEnd(page);
  // A request carries the conversation so far, so the last one holds the results of both tool
  // calls: the skill's text, then the entry's.
  const told = server.requests.at(-1)?.body?.messages.filter(({ role }) => role === "tool");
  expect(told?.map(({ content }) => content)).toEqual([
    expect.stringContaining("少用形容词。"),
    expect.stringContaining("雨下了三天。"),
  ]);

  // The library's id is made while the app runs, so this reply is a function that picks the first
  // one out of the request it answers.
  const delegate: ScriptedReply = ({ body }) => {
    const libraryId = JSON.stringify(body).match(/materiallib[-_][\w-]+/)?.[0];
    const task = { subagent_id: "builtin:material-manager", library_id: libraryId, task: "记下来" };
    return call("spawn_subagent", { tasks: [task] });
  };
  // Five replies in order: the work's agent delegates, the subagent reads, edits and ends with
  // 记下了。, and the line queued by propose ends the outer run.
  await propose(page, server, "记到素材库", [delegate, ...appendToRain("河水涨了。"), "记下了。"]);
  await expectAccessible(page);
  await button(page, "接受").click();
  await card(page, "已接受").waitFor();
  await button(page, "跳转文件").click();
  await waitForDocument(page, "雨夜");
  expect(await manuscript(page).inputValue()).toBe("大雨下了三天。\n\n河水涨了。");

  await openDrawer(page);
  await chooseRowAction(page, "雨夜", "删除");
  await button(page, "确认删除").click();
  await button(page, "打开雨夜").waitFor({ state: "detached" });
  for (const library of ["桥段", "文风"]) {
    // The material tree is open from the steps before; the skill tree is folded and hides the row
    // until it is opened.
    if (library === "文风") await button(page, "文风写作技能库，已折叠").click();
    await chooseRowAction(page, library, "删除");
    await page.getByText(`库“${library}”？库内全部条目`).waitFor();
    await button(page, "确认删除").click();
    await button(page, `${library}更多操作`).waitFor({ state: "detached" });
  }
  // After a reload only what reached storage is shown.
  await page.reload();
  await openDrawer(page);
  await page.getByText("还没有技能库").waitFor();
  await chooseRowAction(page, "雨夜来客", "资料绑定");
  // The work still counts the deleted library, listed as lost. Unticking it leaves 1 of the 2
  // bound: the skill library, also deleted.
  await tab(page, /^剧情，已选 1/).click();
  await page.getByRole("checkbox", { name: /^已丢失的素材库.*当前不可用$/ }).waitFor();
  await page.getByRole("group", { name: "资料诊断" }).waitFor();
  await expectAccessible(page);
  await page.getByRole("checkbox").click();
  await page.getByText("已选 1 个库 · 有未保存的变更").waitFor();
}, 240_000);

test("a grouped library of many entries is browsed in both trees, and bound to another work", async () => {
  const device = await browser.newDevice(NARROW);
  await withAppFiles(device, async (files) => {
    // Storage from memory except for the files, which are the device's, so the page opened later
    // finds this library.
    const storage = appStorageOn({ ...memoryPlatform(), files });
    const library = await addLibrary(storage, STYLE_SKILLS);
    for (let number = 1; number <= 80; number++) await addEntry(storage, library, `技法${number}`);
    const members = { style: library.libraryId };
    await storage.projects.libraries.createGroup({ domain: "skill", title: "悬疑包", members });
  });
  const page = await device.newPage();
  await page.goto(inject("app"));
  await createWork(page, "短篇", "旧稿");
  await createWork(page, "短篇", "新稿");

  // The dialog takes the store's resource state, which the chat's menus need back.
  await openDrawer(page);
  await chooseRowAction(page, "旧稿", "资料绑定");
  await tickLibrary(page, "技能库", "文风");
  await button(page, "保存绑定").click();
  await expectToast(page, "成功：“旧稿”的资料绑定已保存。");
  await page.keyboard.press("Escape");
  await button(page, "保存绑定").waitFor({ state: "detached" });
  await closeDrawer(page);
  await promptField(page).pressSequentially("/");
  // Waits for the menu first: a loading mark that has not appeared yet would count as detached.
  await page.getByText(/^\/ /).waitFor();
  await page.getByRole("group", { name: "正在加载资源列表" }).waitFor({ state: "detached" });
  await promptField(page).fill("");

  await openDrawer(page);
  await button(page, "悬疑包，已折叠").click();
  await button(page, "文风，已折叠").click();
  await button(page, "打开库说明").waitFor();
  // Of 80 entries only the rows near the visible part may be in the page.
  expect(await button(page, /^打开技法/).count()).toBeLessThan(45);
  // Far more than the list's height, so it stops at the end and brings the last rows into being.
  await page.getByTestId("drawer-works").evaluate((area) => area.scrollBy(0, 100_000));
  await button(page, "打开技法78").click();
  await waitForDocument(page, "技法78");
  await openDrawer(page);
  // A row that isn't rendered has no box and counts as Infinity, so the poll goes on until the
  // drawer has scrolled to the open entry.
  const currentTop = async () => (await button(page, "打开技法78").boundingBox())?.y ?? Infinity;
  await expect.poll(currentTop).toBeLessThan(NARROW.height);
  await button(page, "打开技法72").waitFor();
  await expectAccessible(page);

  await button(page, "打开设置").click();
  await button(page, /^常规/).click();
  await page.getByRole("switch", { name: "展开左侧目录" }).click();
  await button(page, "返回设置").click();
  await button(page, "返回工作区").click();
  await openDrawer(page);
  await page.getByLabel("通用技能库，0").waitFor();
  await expectAccessible(page);
  await button(page, "打开文风智能体").click();
  await waitForNoOverlay(page);
  expect(await tab(page, "聊天").getAttribute("aria-selected")).toBe("true");
  await showPage(page, "写作");
  await waitForDocument(page, "技法78");

  await openDrawer(page);
  await chooseRowAction(page, "文风", "技能库管理智能体配置");
  await field(page, "技能库管理智能体系统提示词").fill("只整理，不发挥。");
  await page.getByText("未保存", { exact: true }).waitFor();
  await expectAccessible(page);
  await button(page, "返回设置").click();
  await page.getByRole("dialog", { name: "放弃未保存的填写？" }).waitFor();
  // Staying keeps the prompt; it is saved together with the skill below and read again at the end.
  await button(page, "取消").click();
  await button(page, "可用技能").click();
  await button(page, "添加技能").click();
  await field(page, "方法技能名称").fill(" 查重 ");
  await expectAccessible(page);
  await button(page, "保存技能库配置").click();
  await expectToast(page, "成功：技能库管理智能体配置已保存。");
  expect(await field(page, "方法技能名称").inputValue()).toBe("查重");
  await button(page, "作品内委派").click();
  await expectAccessible(page);
  await field(page, "技能管理子智能体调用说明").fill("只在我说时");
  // Leaves the typed field's tab, so the question must also heed input that is no longer on view.
  await button(page, "可用技能").click();
  await button(page, "返回设置").click();
  await button(page, "放弃填写").click();
  await waitForDocument(page, "库说明");

  await page.goto(`${inject("app")}/settings`);
  await button(page, "技能库管理智能体").click();
  const prompt = field(page, "技能库管理智能体系统提示词");
  expect(await prompt.inputValue()).toBe("只整理，不发挥。");
  await button(page, "恢复默认").click();
  await button(page, "替换为默认").click();
  await expect.poll(() => prompt.inputValue()).not.toBe("只整理，不发挥。");
}, 180_000);
