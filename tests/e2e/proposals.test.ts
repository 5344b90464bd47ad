/*
 * Follows proposals of the agent from the model's reply to the manuscript, in the chat of a
 * running app. A scripted model server supplies replies and tool calls, and many replies are held
 * by a promise so that a test can look at the page or type at a known moment of the run. The tests
 * accept, reject and undo changes, type into the same text meanwhile, and reload to see what was
 * stored. Two of them prepare the files of the device directly, for a damaged record and for a
 * conversation from another device.
 */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { DeviceFiles } from "@/platform/platform";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";
import {
  reply,
  retry,
  second,
  toolEnd,
  toolStart,
  toolStep,
} from "../support/agent/process-events";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  closeWindow,
  composePinyin,
  expectToast,
  field,
  manuscript,
  menuItem,
  showPage,
  tab,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import {
  chooseApprovalMode,
  distanceFromEnd,
  messageList,
  sendPrompt,
  startChat,
  waitForRunEnd,
} from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";
import { rewriteOpenSection } from "../support/models/section-edits";
import type { RecordedRequest, ScriptedReply } from "../support/models/server";
import { writeOpenNovel } from "../support/works/open-novel";
import { smallNovel } from "../support/works/small-novel";

const browser = browserForTests();

const OLD_TEXT = "那天下着雨。\n\n门外有人。";
const NEW_TEXT = "雨下了一夜，檐水滴到天明，巷口那盏灯始终没有熄。\n\n门外有人。\n\n他没有敲门。";

/**
 * Takes the first match, since the same words can stand both in a message and in a card.
 */
const shown = (page: Page, text: string | RegExp) =>
  messageList(page).getByText(text, { exact: true }).first().waitFor();
/**
 * The status is part of the accessible name, so waiting for a card is also waiting for its status.
 */
const card = (page: Page, status: string) =>
  page.getByRole("group", { name: `写作修改提案，导语，${status}` });
/**
 * Polled, because a change reaches the text field some time after the chat has reported it.
 */
const expectManuscript = (page: Page, text: string) =>
  expect.poll(() => manuscript(page).inputValue()).toBe(text);
const changeRow = (page: Page, title: string | RegExp = "导语") =>
  messageList(page).getByRole("button", { name: title, exact: true });

/**
 * Begins with approval by hand and a known text in the open section, and ends on the chat page,
 * where the prompts are sent.
 */
async function startWithText() {
  const { page, server } = await startChat(await browser.newDevice());
  await chooseApprovalMode(page, "请求批准");
  await showPage(page, "写作");
  await write(page, OLD_TEXT);
  await showPage(page, "聊天");
  return { page, server };
}

/**
 * The menu opens on a long press. The button is held until the menu is there, so the test needn't
 * know how long the press has to last.
 */
async function openMenu(page: Page, prompt: string): Promise<void> {
  await button(page, prompt).hover();
  await page.mouse.down();
  await button(page, "编辑").waitFor();
  await page.mouse.up();
}

test("a proposal is watched, reviewed, accepted and undone, and survives a restart", async () => {
  const { page, server } = await startWithText();
  // Both are replaced while the replies are being set up, since the function given to a promise
  // runs at once. Calling them later lets the held replies go on.
  let thought = () => {};
  let written = () => {};
  server.reply(
    ...rewriteOpenSection(NEW_TEXT, {
      thinking: "先读一遍导语，再决定从哪里改起。",
      holdUntil: new Promise<void>((resolve) => (thought = resolve)),
    }),
    {
      text: "改好了，**请过目**。",
      holdUntil: new Promise<void>((resolve) => (written = resolve)),
    },
  );
  await sendPrompt(page, "重写开头");
  // The first reply is still held here, so the thoughts can be read while they are live.
  await button(page, "思考中，展开处理步骤").click();
  await button(page, "思考中，展开").click();
  await shown(page, "先读一遍导语，再决定从哪里改起。");
  thought();

  await shown(page, "请过目");
  await button(page, "执行完成，展开工具调用").click();
  await button(page, "已读取文件，展开详情").click();
  await shown(page, "调用参数");
  await button(page, "修改结果已生成，展开详情").waitFor();
  await expectAccessible(page);
  // The last reply is held now, so the proposal can already be looked at during the run.
  await card(page, "待审阅").getByRole("button", { name: "查看变更" }).click();
  // The first line is replaced, and an empty line and “他没有敲门。” are added at the end: 3 new lines,
  // 1 removed.
  await page.getByRole("group", { name: "文件差异，新增 3 行，删除 1 行" }).waitFor();
  await expectAccessible(page);
  written();
  await waitForRunEnd(page);

  // The process folds, and what was open in it is still open.
  await shown(page, "● 1 项待审阅");
  // The card lies inside the folded process, so it is gone from the page until its row is opened.
  expect(await card(page, "待审阅").count()).toBe(0);
  // The duration differs from run to run, hence the pattern.
  await button(page, /^已处理 \d+s，展开运行过程$/).click();
  await button(page, "已读取文件，收起详情").waitFor();
  await button(page, /^已处理 \d+s，收起运行过程$/).click();

  await changeRow(page).click();
  await page.getByRole("group", { name: "文件差异，新增 3 行，删除 1 行" }).waitFor();
  await expectAccessible(page);
  await button(page, "接受并保存").click();
  await expectToast(page, "成功：提案已应用。");
  await shown(page, "● 全部已保存");
  await expectAccessible(page);
  await button(page, "跳转文件：导语").click();
  // Jumping to the file has to switch to the writing page as well, so the tab is checked for being
  // the selected one.
  await tab(page, "写作").and(page.locator("[aria-selected=true]")).waitFor();
  await expectManuscript(page, NEW_TEXT);

  // After the reload nothing is left in memory, so the undo has to work from what was stored with
  // the proposal.
  await page.reload();
  await changeRow(page).click();
  await button(page, "撤销修改").click();
  await page.getByRole("dialog", { name: "撤销这次修改？" }).waitFor();
  await expectAccessible(page);
  await button(page, "确认撤销").click();
  await expectToast(page, "成功：已撤销这次修改。");

  await page.reload();
  await shown(page, "重写开头");
  await shown(page, "请过目");
  // The process, with its steps and thoughts, is stored too and can be unfolded again after the
  // restart.
  await button(page, /^已处理 \d+s，展开运行过程$/).click();
  await button(page, "处理完成，展开处理步骤").click();
  await button(page, "思考过程，展开").click();
  await shown(page, "先读一遍导语，再决定从哪里改起。");
  await changeRow(page).click();
  await card(page, "已撤销").waitFor();
  // A change that has been undone can't be undone a second time.
  expect(await button(page, "撤销修改").count()).toBe(0);
  await showPage(page, "写作");
  await expectManuscript(page, OLD_TEXT);
});

test("a word being composed stays when an agent replaces the text around it", async () => {
  const { page, server } = await startWithText();
  await chooseApprovalMode(page, "替我审批");
  let composed = () => {};
  // Holds back the change until the author is in the middle of a composition.
  const holdUntil = new Promise<void>((resolve) => (composed = resolve));
  server.reply(...rewriteOpenSection("天亮了。\n\n门外有人。", { holdUntil }), "改好了。");
  await sendPrompt(page, "重写开头");
  await showPage(page, "写作");
  await manuscript(page).click();
  // Presses the key and reads the caret in one step. It is repeated until the caret is at the end,
  // since the page may still be settling after the switch and could move it.
  const caretAtEnd = async () => {
    await page.keyboard.press("Control+End");
    return manuscript(page).evaluate((area: HTMLTextAreaElement) => area.selectionEnd);
  };
  await expect.poll(caretAtEnd).toBe(OLD_TEXT.length);
  // The composition is left open, so the text field holds letters that aren't confirmed when the
  // change arrives.
  await composePinyin(page, "shishui");
  const running = page.getByText("智能体运行中");
  await running.waitFor();
  composed();
  // The end of the run is awaited on the writing page, because leaving that page would end the
  // composition too early.
  await running.waitFor({ state: "hidden" });
  await showPage(page, "聊天");
  await shown(page, "● 全部已保存");
  await showPage(page, "写作");
  await expectManuscript(page, "天亮了。\n\n门外有人。shishui"); // the composition ended with the page
});

test("typed words stay: beside a change, and in a conflict until its card has shown them", async () => {
  const { page, server } = await startWithText();
  server.reply(...rewriteOpenSection(NEW_TEXT), "请过目。");
  await sendPrompt(page, "重写开头");
  await shown(page, "● 1 项待审阅");
  await waitForRunEnd(page);
  await openMenu(page, "重写开头");
  // Editing an earlier prompt would discard what follows it, so it is blocked while a change still
  // waits for a decision.
  expect(await button(page, "编辑").isDisabled()).toBe(true);
  await page.getByText("处理完待审阅的修改和问题后可编辑。").waitFor();
  await page.keyboard.press("Escape");

  // “昨夜，” goes into the line that the proposal rewrites and causes the conflict. “是谁” goes to the
  // end of a line that the proposal leaves alone.
  const typed = "昨夜，那天下着雨。\n\n门外有人。是谁";
  await showPage(page, "写作");
  await write(page, "是谁");
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("昨夜，");
  await showPage(page, "聊天");
  await changeRow(page).click();
  await button(page, "接受并保存").click();
  // The first attempt must fail and change nothing: the author hasn't yet seen that typed words
  // would be lost.
  await expectToast(page, /^错误：/);
  await card(page, "内容已变化").waitFor();
  await shown(page, "昨夜，那天下着雨。"); // as the line that goes
  await button(page, "重新确认").waitFor();
  await expectAccessible(page);
  await showPage(page, "写作");
  await expectManuscript(page, typed);

  // The conflict is found again after a reload, and confirming it from there works.
  await page.reload();
  await changeRow(page).click();
  await button(page, "重新确认").click();
  await expectToast(page, "成功：提案已应用。");
  await showPage(page, "写作");
  // The rewritten line wins, so “昨夜，” is gone after the card has shown it. “是谁” lies beside the
  // change and is kept.
  await expectManuscript(page, NEW_TEXT.replace("门外有人。", "门外有人。是谁"));

  await showPage(page, "聊天");
  server.reply(...rewriteOpenSection("换一个开头。"), "请再过目。");
  await sendPrompt(page, "换个开头");
  await shown(page, "● 1 项待审阅");
  await waitForRunEnd(page);
  await showPage(page, "写作");
  await write(page, "呢");
  await showPage(page, "聊天");
  // The proposal accepted before has a row with the same title, so the last one is meant.
  await changeRow(page).last().click();
  await button(page, "接受并保存").click();
  await card(page, "内容已变化").waitFor();
  // A rejection settles a conflict too, and with nothing left to decide the prompt can be edited
  // again.
  await button(page, "拒绝").click();
  await card(page, "已拒绝").waitFor();
  await openMenu(page, "换个开头");
  expect(await button(page, "编辑").isEnabled()).toBe(true);
});

test.each(["短篇", "长篇"] as const)(
  "under automatic approval, the author of a %s types on in the text that is changed",
  async (work) => {
    const { page, server } = await startChat(
      await browser.newDevice({ width: 360, height: 640 }),
      work,
    );
    // The id of the open text is made by the app, so the script finds it in the request: the first
    // id in the messages that belongs to a section or a chapter.
    const idOf = ({ body }: RecordedRequest) =>
      /(?:section_id=|id=)((?:section|chapter)_\w+)/.exec(JSON.stringify(body?.messages))?.[1];
    const call = (name: string, args: object) => (request: RecordedRequest) => {
      const target = { id: idOf(request), document: "body" };
      // For a novel this is false, and spreading false adds nothing, so the kind is sent for a
      // short work alone.
      const kind = work === "短篇" && { kind: "draft_section" };
      return { toolCalls: [{ name, arguments: { ...kind, ...target, ...args } }] };
    };
    const replace = (original_text: string, new_text: string) =>
      call("edit", { replacements: [{ original_text, new_text }] });
    // Each held reply adds its release here at the moment its request arrives, not when the script
    // is written.
    const resume: (() => void)[] = [];
    const pause = () => new Promise<void>((resolve) => resume.push(resolve));
    // Waits until a request is really held and then lets it go. This ties the typing to the edit
    // that is about to be written.
    const letGo = async () => {
      await expect.poll(() => resume.length, { timeout: 30_000 }).toBe(1);
      resume.shift()?.();
    };
    const held = (step: ReturnType<typeof call>) => (request: RecordedRequest) => ({
      ...step(request),
      holdUntil: pause(),
    });
    // One read is enough, however much is typed between the edits.
    const edits = [replace("甲。", "甲下着雨。"), replace("丙。", "丙走了。")].map(held);
    // The second edit names its old text, “丙。”, from the first read. It still fits, because what
    // was typed in between lies elsewhere.
    server.reply(call("read", {}), ...edits, "改好了。");
    await showPage(page, "写作");
    await manuscript(page).fill("甲。\n\n乙。\n\n丙。");
    await showPage(page, "聊天");
    await sendPrompt(page, "改两处");

    await showPage(page, "写作");
    await manuscript(page).click();
    await page.keyboard.press("Control+Home");
    // From the first line two down, over the empty line, and to the end: the caret stands behind
    // “乙。”.
    for (const key of ["ArrowDown", "ArrowDown", "End"]) await page.keyboard.press(key);
    // Keys go on while the change is written and shown: none may be lost, or land elsewhere.
    const [first, second] = ["一二三四五六七八九十", "子丑寅卯辰巳午未申酉"];
    await letGo();
    await page.keyboard.type(first, { delay: 100 });
    // The edit above the caret makes the text three characters longer. The caret has to move along
    // with it, or the words would be split or land in another line.
    await expectManuscript(page, `甲下着雨。\n\n乙。${first}\n\n丙。`);
    await letGo();
    await page.keyboard.type(second, { delay: 100 });
    const text = `甲下着雨。\n\n乙。${first}${second}\n\n丙走了。`;
    await expectManuscript(page, text);
    await showPage(page, "聊天");
    await shown(page, "● 全部已保存");
    // What was typed and what was changed must both have been saved, not merely shown.
    await page.reload();
    await showPage(page, "写作");
    await expectManuscript(page, text);
  },
);

test("an earlier prompt is copied, edited across a look at the text, and sent again", async () => {
  const device = await browser.newDevice();
  // Reading the clipboard from a script needs this permission, or the checks below would be
  // refused.
  await device.grantPermissions(["clipboard-read", "clipboard-write"]);
  const { page, server } = await startChat(device);
  for (const turn of ["一", "二", "三"]) {
    server.reply(`第${turn}答`);
    await sendPrompt(page, `第${turn}问`);
    await shown(page, `第${turn}答`);
    await waitForRunEnd(page);
  }
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  await button(page, "复制回复").first().click();
  await button(page, "已复制").waitFor();
  expect(await clipboard()).toBe("第一答");
  // The keyboard opens the same menu as the long press.
  await button(page, "第一问").press("Enter");
  await button(page, "复制").click();
  await expectToast(page, "成功：✓ 已复制消息");
  expect(await clipboard()).toBe("第一问");

  const editor = field(page, "修改历史问题");
  await openMenu(page, "第二问");
  await expectAccessible(page);
  await button(page, "编辑").click();
  // The composed letters are replaced by the confirmed character, so the question ends in 雨 with
  // no trace of yu.
  await composePinyin(page, "yu");
  await page.keyboard.insertText("雨");
  expect(await editor.inputValue()).toBe("第二问雨");
  await expectAccessible(page);
  // The draft has to survive the change of pages. It is opened again through the right mouse
  // button, the third way to the menu.
  await showPage(page, "写作");
  await showPage(page, "聊天");
  await button(page, "第二问").click({ button: "right" });
  await button(page, "编辑").click();
  // The first cancel raises the question whether to discard, and cancelling that question must
  // bring back the draft unchanged.
  await button(page, "取消").click();
  const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
  await question.getByRole("button", { name: "取消" }).click(); // the editor has one too
  expect(await editor.inputValue()).toBe("第二问雨");

  // The reply stays open after its text, so the run has to be stopped by hand, and the part
  // received must be kept.
  server.reply({ text: "新的回答", cut: "hang" });
  await button(page, "重新发送").click();
  const dialog = page.getByRole("dialog", { name: "修改并重新发送？" });
  await dialog.waitFor();
  await expectAccessible(page);
  // The first button with this name belongs to the editor, this one to the question. Sending
  // starts after the second one.
  await dialog.getByRole("button", { name: "重新发送", exact: true }).click();
  await shown(page, "新的回答");
  expect(await dialog.or(editor).count()).toBe(0);
  await button(page, "停止生成").click();
  await waitForRunEnd(page);

  await page.reload();
  await shown(page, "新的回答");
  const turns = await messageList(page)
    .getByText(/^第.[问答]/)
    .allTextContents();
  // The old second answer and the whole third turn are gone, and the edited question stands in
  // place of the old one. The new answer doesn't match the pattern, and sorting makes the order in
  // the page irrelevant.
  expect(turns.toSorted()).toEqual(["第一答", "第一问", "第二问雨"]);
});

test("a new chapter's plan stays while its text waits, and a deletion names what waits", async () => {
  const { page, server } = await startChat(
    await browser.newDevice({ width: 360, height: 740 }),
    "长篇",
  );
  await chooseApprovalMode(page, "请求批准");
  const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
  // A new volume or chapter gets its id from the app. The script reads it from the latest message,
  // which holds the result of the call before.
  const createdId = ({ body }: RecordedRequest) =>
    /id=(\w+)/.exec(JSON.stringify(body?.messages.at(-1)))?.[1];
  // Each step builds on the one before: a volume, a chapter in that volume, and the text of that
  // chapter. This gives three proposals that depend on each other.
  server.reply(
    call("create", { kind: "volume", meta: { title: "北境" } }),
    (request) =>
      call("create", {
        kind: "chapter_card",
        content: "船靠岸。",
        meta: { title: "归航", volume_id: createdId(request) },
      }),
    (request) => call("edit", { id: createdId(request), document: "body", content: NEW_TEXT }),
    "请过目。",
  );
  await sendPrompt(page, "再写一卷");
  await shown(page, "● 3 项待审阅");
  await waitForRunEnd(page);
  await changeRow(page, "北境").click();
  // The volume can't be rejected while the text of its chapter waits, since that text would have
  // no place left. The error names the change that is in the way.
  await button(page, "拒绝").click();
  await expectToast(page, /^错误：另一项修改「归航 · 正文」要用到它。/);

  await button(page, "历史对话").click();
  await button(page, /^对话操作/).click();
  await menuItem(page, "删除对话").click();
  // Deleting the conversation would discard the waiting proposals, so the question has to give
  // their number.
  await page.getByText(/其中 3 项待审阅的修改也会丢弃/).waitFor();
  await expectAccessible(page);
});

test("a novel's new chapter is opened after its run, and deleting its volume stays in the novel", async () => {
  const { page, server } = await startChat(
    await browser.newDevice({ width: 360, height: 640 }),
    "长篇",
  );
  const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
  const createdId = ({ body }: RecordedRequest) =>
    /id=(\w+)/.exec(JSON.stringify(body?.messages.at(-1)))?.[1];
  // Kept from the first run, since the deletion further down needs the same volume.
  let volumeId: string | undefined;
  let written = () => {};
  server.reply(
    call("create", { kind: "volume", meta: { title: "北境" } }),
    (request) => {
      volumeId = createdId(request);
      return call("create", {
        kind: "chapter_card",
        meta: { title: "归航", volume_id: volumeId },
      });
    },
    (request) => call("edit", { id: createdId(request), document: "body", content: NEW_TEXT }),
    { text: "写好了。", holdUntil: new Promise<void>((resolve) => (written = resolve)) },
  );
  await sendPrompt(page, "再写一卷");
  // The approval mode isn't touched in this test, and the changes are saved without a decision.
  for (const title of ["北境", "归航 · 正文"]) {
    await page.getByRole("group", { name: `写作修改提案，${title}，已自动保存` }).waitFor();
  }
  // The last reply is still held, so the run isn't over. Opening the text must be refused with a
  // message until then.
  await button(page, "跳转文件：归航 · 正文").click();
  await expectToast(page, /请在当前生成结束后打开文本。/);
  written();
  await waitForRunEnd(page);
  await changeRow(page, "归航 · 正文").click();
  await button(page, "跳转文件：归航 · 正文").click();
  await expectManuscript(page, NEW_TEXT);

  await showPage(page, "聊天");
  let confirmed = () => {};
  // The call is built here, after the first run has filled in the id of the volume.
  server.reply(call("delete", { id: volumeId }), {
    text: "请确认。",
    holdUntil: new Promise<void>((resolve) => (confirmed = resolve)),
  });
  await sendPrompt(page, "删掉这一卷");
  await shown(page, "其中 1 章的正文会一并删除：归航。"); // without a tap
  confirmed();
  await shown(page, "● 1 项待审阅"); // also under automatic approval
  await waitForRunEnd(page);
  // The warning has to be on the card as well, where the decision is made.
  await changeRow(page, "删除：北境").click();
  await shown(page, "其中 1 章的正文会一并删除：归航。");
  await button(page, "接受并保存").click();
  await expectToast(page, "成功：提案已应用。");
  // After the deletion the chat of the same novel is still there.
  await shown(page, "请确认。");

  // The chat opens at its end, although its cards are loaded after its messages.
  await page.reload();
  await shown(page, "1 项变更");
  // Polled, as cards that load later push the end down. A distance under 2 pixels allows for
  // rounding.
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);
});

test("a proposal whose record is damaged does not blank the chat", async () => {
  const device = await browser.newDevice();
  const { page: first, server } = await startChat(device, "长篇");
  await chooseApprovalMode(first, "请求批准");
  // Each reply makes one volume, with its title repeated in the outline so that the card has
  // something to show.
  const createVolume = (title: string): ScriptedReply => ({
    toolCalls: [
      { name: "create", arguments: { kind: "volume", meta: { title }, content: `${title}的梗概` } },
    ],
  });
  server.reply(...["北境", "南海", "西山"].map(createVolume), "三卷都建好了。");
  await sendPrompt(first, "再建三卷");
  await shown(first, "● 3 项待审阅");
  await waitForRunEnd(first);
  // The page is closed first: the records are changed on the disk, and a new page has to read them
  // from there.
  await closeWindow(first);

  await withAppFiles(device, async (files) => {
    const records = await storedProposals(files);
    // The file names say nothing of the content, so a proposal is found by the title in its
    // operations.
    const of = (title: string) =>
      records.find(({ proposal }) => JSON.stringify(proposal.operations).includes(title));
    const [unreadable, incomplete] = [of("南海"), of("西山")];
    const batch = incomplete?.proposal.longOperationBatch;
    // Without this check a missing record would leave the files intact, and the test would fail
    // later for a reason that is hard to see.
    if (!unreadable || !incomplete || !batch) throw new Error("The proposals were not stored.");
    // No longer JSON, so nothing of this proposal can be shown except that it is unavailable.
    await files.writeText(unreadable.path, "{");
    // The result gets the index of the base with merely the newer time. The record can still be
    // parsed, but its result lacks the volume that the operations create.
    const resultIndexFragment = {
      ...batch.baseIndexFragment,
      updatedAt: batch.resultIndexRevision,
    };
    const longOperationBatch = { ...batch, resultIndexFragment };
    await files.writeText(
      incomplete.path,
      JSON.stringify({ ...incomplete.proposal, longOperationBatch }),
    );
  });

  const page = await device.newPage();
  await page.goto(inject("app"));
  await shown(page, "三卷都建好了。");
  await shown(page, "1 个提案详情暂时不可用。");
  await changeRow(page, "分卷").click(); // its title was lost with its preview
  await button(page, "接受并保存").waitFor();
  // The undamaged proposal between the messages must still show its full content.
  await changeRow(page, "北境").click();
  await shown(page, "北境的梗概");
  await expectAccessible(page);
});

test("a reply from another device shows its sources, its summary and read-only proposals", async () => {
  const createdAt = second(1);
  const checkpoint = { summary: "前情：雨夜有人来访。", tokensBefore: 900, createdAt };
  // Seven proposals, two more than the list shows at first. The first is pending, so that the
  // missing button is due to the other device and not to a decision already made.
  const proposals = [1, 2, 3, 4, 5, 6, 7].map((n) => ({
    id: `remote_${n}`,
    title: `第 ${n} 章`,
    summary: "润色",
    status: n === 1 ? ("pending" as const) : ("accepted" as const),
    additions: 3,
    deletions: 1,
  }));
  const found = "联网搜索：灯塔\n共 1 条结果。\n[1] 灯塔的历史\nhttps://example.com/a";
  // The parts refer to each other by id: “c” ties the step to the compaction, “w” ties the other
  // step to the start and the end of the search.
  const message = reply({
    status: "complete",
    content: "查到了。",
    remote: { recordHash: "0".repeat(64), device: "书房电脑", proposals },
    contextCompactions: [
      { id: "c", status: "completed", reason: "manual", level: "summary", createdAt, checkpoint },
    ],
    processingSteps: [
      { id: "c", type: "compaction", compactionId: "c", createdAt },
      toolStep(3, "w"),
    ],
    agentEvents: [
      retry(2, 3),
      toolStart(3, "w", "web_search"),
      toolEnd(4, "w", "web_search", found),
    ],
  });
  const conversation = { ...createEmptyConversation(createdAt), messages: [message] };
  const device = await browser.newDevice();
  await withAppFiles(device, (files) =>
    writeOpenNovel(files, {
      novel: smallNovel([]),
      documentId: "file_chapter_1:body",
      texts: { "file_chapter_1:body": OLD_TEXT },
      conversation,
    }),
  );
  const page = await device.newPage();
  await page.goto(inject("app"));
  await shown(page, /^\d\d:\d\d · 来自书房电脑$/);
  await shown(page, "● 在书房电脑上待审核");
  // Five of the seven rows are shown, and the button names the other two.
  expect(await changeRow(page, /^第 \d 章$/).count()).toBe(5);
  await button(page, "展开其余 2 项变更").click();
  await changeRow(page, "第 7 章").waitFor();
  await changeRow(page, "第 1 章").click();
  await shown(page, "这个提案只能在书房电脑上审核。");
  // The proposal is still pending, yet it can be decided on the other device alone.
  expect(await button(page, "接受并保存").count()).toBe(0);
  await expectAccessible(page);

  // Folds the list of changes again before the process is opened.
  await button(page, "7 项变更").click();
  await button(page, "已处理 1s，展开运行过程").click();
  await button(page, "处理完成，展开处理步骤").click();
  await button(page, "执行完成，展开工具调用").click();
  await button(page, "已联网搜索「灯塔」· 1 条结果，展开详情").click();
  // The result of the search is plain text. Title and address are taken from it, and the link is
  // named after the title and the host.
  await page.getByRole("link", { name: "灯塔的历史，example.com" }).waitFor();
  await expectAccessible(page);
  await button(page, "查看上下文压缩摘要").click();
  await page.getByText(checkpoint.summary).waitFor();
  await expectAccessible(page);
  await button(page, "关闭摘要").click();
  // Closing the summary must not leave a layer over the chat.
  await waitForNoOverlay(page);
});

/**
 * Reads the proposals with their paths, so that a test can write a changed record back to its
 * place. It looks into the first novel alone, which is enough for a device with one.
 */
async function storedProposals(files: DeviceFiles) {
  const novels = `${WORKSPACE_ROOT_DIRECTORY}/catalog-projects/long-books`;
  const [novel] = await files.list(novels);
  const folder = `${novels}/${novel?.name}/agent/proposals`;
  const paths = (await files.list(folder)).map(({ name }) => `${folder}/${name}`);
  return Promise.all(
    paths.map(async (path) => {
      const proposal: AgentProposal = JSON.parse(await files.readText(path));
      return { path, proposal };
    }),
  );
}
