/*
 * Drives the chat in a real browser while a local model server plays the replies that a test has
 * queued with server.reply. Most tests open a device of their own, let startChat set up the page
 * and the server, queue a reply, send a prompt, and wait for its text and for the end of the run.
 * They then check what the author sees, or what the server received in server.requests. A reply
 * has to be queued before the request that will use it. Reloading, or opening another page on the
 * same device, shows what the app had stored.
 */
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { expectAccessible } from "../support/browser/accessibility";
import {
  button,
  closeWindow,
  composePinyin,
  createWork,
  doubleTap,
  expectToast,
  field,
  menuItem,
  radio,
  showPage,
} from "../support/browser/author";
import {
  addModel,
  chooseApprovalMode,
  messageList,
  promptField,
  sendPrompt,
  startChat,
  waitForRunEnd,
} from "../support/browser/chat";
import { fillDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import { type RecordedRequest, startModelServer } from "../support/models/server";

const browser = browserForTests();

/**
 * The text matches as a substring, so a prompt and its reply may both contain it. Waiting on a
 * locator with several matches would throw, hence first().
 */
const shown = (page: Page, text: string) => messageList(page).getByText(text).first().waitFor();
/**
 * Turns the whole body into one string, so that a test can look for a text wherever it sits in the
 * request. If no such request was made the result is undefined, and the check that uses it fails.
 */
const sent = (request: RecordedRequest | undefined) => JSON.stringify(request?.body);
/**
 * Numbers the paragraphs from 1: paragraphs(2, "甲") gives 甲第1段 and 甲第2段 with a blank line between.
 * A test can thus wait for the last one by its number.
 */
const paragraphs = (count: number, name: string) =>
  Array.from({ length: count }, (_, at) => `${name}第${at + 1}段，雨还在下。`).join("\n\n");

/**
 * Reads the three values in one call, so that they belong to the same moment even while a reply is
 * growing. With a height of 2000, a visible part of 600 and a top of 1400, toEnd is 0.
 */
const scrollState = (page: Page) =>
  messageList(page).evaluate(({ scrollTop, scrollHeight, clientHeight }) => ({
    top: scrollTop,
    height: scrollHeight,
    toEnd: scrollHeight - clientHeight - scrollTop,
  }));
/**
 * Allows a rest below 2 pixels, because scrollTop can be a fraction while the two heights are
 * rounded. It polls, since the list may scroll a little after its content changes.
 */
const expectAtEnd = (page: Page) =>
  expect.poll(async () => (await scrollState(page)).toEnd).toBeLessThan(2);

test("without a model the app opens on the chat, leads to the settings and sends nothing", async () => {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(inject("app"));
  await expectToast(page, "提示：请先到设置页新增模型并保存 API Key。");
  await page.getByRole("link", { name: "添加模型" }).click();
  await button(page, "新增").waitFor();
  await page.goBack();
  expect(await promptField(page).getAttribute("placeholder")).toBe("先在自定义模型页完成配置…");
  // Text is typed first so that an empty field can't be the reason for the disabled button below.
  await promptField(page).fill("写一个开头");
  expect(await button(page, "发送消息").isDisabled()).toBe(true);
  await expectAccessible(page);
  await button(page, "历史对话").click();
  await page.getByText("还没有聊天记录").waitFor();
  await expectAccessible(page);
});

test("a prompt typed in pinyin is answered, and both are there after a restart", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The usage adds up to 49,990 + 10 = 50,000, the figure that the context display must show after
  // the reload.
  server.reply({ text: "雨下了一夜。", usage: { input: 49_990, output: 10 } });
  await promptField(page).click();
  for (const [pinyin, word] of [
    ["xie", "写"],
    ["kaitou", "开头"],
  ] as const) {
    await composePinyin(page, pinyin);
    await page.keyboard.insertText(word);
  }
  // The exact value also proves that no pinyin letters were left behind by the two compositions.
  expect(await promptField(page).inputValue()).toBe("写开头");
  await button(page, "发送消息").click();
  await shown(page, "雨下了一夜。");
  await waitForRunEnd(page);
  expect(sent(server.requests[0])).toContain("写开头");
  expect(await promptField(page).inputValue()).toBe("");
  await expectAccessible(page);

  await page.reload();
  await shown(page, "写开头");
  await shown(page, "雨下了一夜。");
  await button(page, /^上下文占用，已使用/).click();
  await page.getByText(/^50,000 \/ /).waitFor();
  await expectAccessible(page);
});

test("stop keeps the partial reply, and until then the other pages tell of the run", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The reply breaks off after these words and the request stays open, so the run lasts until the
  // stop button is pressed. Every check before that relies on it.
  server.reply({ text: "门外有人", cut: "hang" });
  await sendPrompt(page, "写一个开头");
  await shown(page, "门外有人");
  expect(await button(page, "新建对话").isDisabled()).toBe(true);
  await button(page, "打开导航").click();
  await page.getByText("智能体运行中，结束后可切换文稿。").waitFor();
  await button(page, "打开设置").click();
  await button(page, /^自定义模型配置，/).click();
  await page.getByText("智能体运行中，结束后可修改模型配置。").waitFor();
  await button(page, "返回设置").click();
  await button(page, /^联网搜索，/).click();
  await page.getByText("智能体运行中，结束后可修改联网开关。").waitFor();
  expect(await page.getByRole("switch", { name: /^启用联网搜索/ }).isDisabled()).toBe(true);
  await button(page, "返回设置").click();
  await button(page, "返回工作区").click();
  await button(page, "历史对话").click();
  await page.getByText("1 个对话 · 智能体运行中，结束后可打开").waitFor();
  await button(page, "关闭历史对话").last().click();
  await showPage(page, "写作");
  // Without exact, this would also match the longer sentences that begin with the same words.
  await page.getByText("智能体运行中", { exact: true }).waitFor();
  await showPage(page, "聊天");
  await button(page, "停止生成").click();
  await waitForRunEnd(page);
  // After the reload both the partial text and the stop mark must come from storage, not from the
  // page's memory.
  await page.reload();
  await shown(page, "门外有人");
  await shown(page, "已停止生成");
});

test("a pasted text that is too long for a prompt is cut with a warning", async () => {
  const { page } = await startChat(await browser.newDevice());
  await promptField(page).click();
  // One character over the limit of 4000, put in as a single input like a paste rather than key by
  // key.
  await page.keyboard.insertText("雨".repeat(4001));
  await expectToast(page, /^提醒：消息最多 4,000 字符/);
  expect(await promptField(page).inputValue()).toHaveLength(4000);
});

test("a prompt that can't be stored comes back as the draft", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The spaces around the prompt are there on purpose: the draft that comes back is the trimmed
  // text.
  await promptField(page).fill(" 写一个开头 ");
  // The disk is filled after the typing and before the sending, so that storing the prompt is the
  // step that fails.
  await fillDisk(page);
  await button(page, "发送消息").click();
  await page.getByRole("alert", { name: /^错误/ }).waitFor();
  await expect.poll(() => promptField(page).inputValue()).toBe("写一个开头");
  // A prompt that could not be stored must not reach the model either, or a reply would exist
  // without its question.
  expect(server.requests).toEqual([]);
});

test("three questions are answered, and a failed save loses none of the answers", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The ids follow the position: options("晴", "雨") gives o0 for 晴 and o1 for 雨. The last check
  // looks for o1.
  const options = (...labels: string[]) =>
    labels.map((label, at) => ({ id: `o${at}`, label, description: `选${label}的理由` }));
  // One question of each kind: a single choice, a multiple choice, and one without options that
  // takes written text alone.
  const questions = [
    { id: "sky", question: "天气？", options: options("晴", "雨") },
    { id: "who", question: "谁出场？", multi_select: true, options: options("阿青", "老周") },
    { id: "name", question: "书名？" },
  ];
  // The first reply asks the questions. The second answers the request that carries the author's
  // answers back, so the run needs both.
  server.reply(
    { toolCalls: [{ name: "ask_user_question", arguments: { questions } }] },
    "记下了。",
  );
  await sendPrompt(page, "先问我");

  await page.getByText("1 / 3").waitFor();
  await expectAccessible(page);
  await radio(page, "雨").click();
  // Nothing was pressed since the radio: choosing in a single-choice question moves on by itself.
  // The second question begins with nothing ticked, so going further must be blocked.
  expect(await button(page, "下一题").isDisabled()).toBe(true);
  for (const name of ["老周", "阿青"]) await page.getByRole("checkbox", { name }).click();
  await button(page, "下一题").click();
  const ownAnswer = field(page, "书名？，输入自己的回答");
  await ownAnswer.click();
  await page.keyboard.insertText("雨".repeat(2001));
  await expectToast(page, /最多 2,000 字符/);
  await ownAnswer.fill("灯塔看守人");
  await expectAccessible(page);
  // Goes back from the third question and skips the second, although two boxes are ticked there.
  // The skip must win over the ticks, and the text written for the third must survive the detour.
  await button(page, "上一题").click();
  await button(page, "跳过").click();

  // With the disk full the answers can't be saved, so the submit must fail and leave them in the
  // card for another try.
  const freeDisk = await fillDisk(page);
  await button(page, "提交回答").click();
  await page.getByRole("alert", { name: /^错误/ }).waitFor();
  expect(await ownAnswer.inputValue()).toBe("灯塔看守人");
  await freeDisk();
  const answered = page.getByRole("group", { name: "写作智能体需要确认" });
  // The position is read beforehand because the button goes away with the card. Pressing at fixed
  // coordinates lets the second click land on whatever has taken its place.
  const { x = 0, y = 0 } = (await button(page, "提交回答").boundingBox()) ?? {};
  await page.mouse.dblclick(x + 20, y + 10, { delay: 60 }); // its second half meets "stop"
  await answered.waitFor({ state: "detached" });
  await shown(page, "记下了。");
  // The first request held the prompt, so the one at index 1 holds the answers, as its last
  // message.
  const { messages } = JSON.parse(sent(server.requests[1]));
  // The s flag lets the dots cross line breaks. The pattern fixes the order too: o1 (雨) for sky,
  // the skip for who, then the title.
  expect(messages.at(-1).content).toMatch(/sky.*o1.*who.*跳过.*灯塔看守人/s);
});

test("a question leaves the end of its reply in view, and is still there after a crash", async () => {
  const device = await browser.newDevice();
  const { page, server } = await startChat(device);
  const questions = [{ id: "plan", question: "这样写可以吗？" }];
  const toolCalls = [{ name: "ask_user_question", arguments: { questions } }];
  // Forty paragraphs are meant to overflow the list, so that its end is in view only if the list
  // scrolls there when the card appears.
  server.reply({ text: paragraphs(40, "提纲"), toolCalls }, "好的。");
  await sendPrompt(page, "先列提纲");
  const card = await page.getByRole("group", { name: "写作智能体需要确认" }).boundingBox();
  const bottomOfList = () =>
    messageList(page).evaluate((list) => list.getBoundingClientRect().bottom);
  // The list has to stop where the card starts, give or take a pixel of rounding; otherwise the
  // card would cover the last lines even with the list at its end.
  await expect.poll(bottomOfList).toBeLessThanOrEqual((card?.y ?? 0) + 1);
  await expectAtEnd(page);

  // The listener is set up before the crash is requested, or the event could pass unseen. A crash
  // gives the page no chance to save anything, so what the next page shows was stored earlier.
  const crashed = page.waitForEvent("crash");
  (await device.newCDPSession(page)).send("Page.crash").catch(() => {}); // it never replies
  await crashed;
  const restarted = await device.newPage();
  await restarted.goto(inject("app"));
  await shown(restarted, "上次执行已中断");
  await field(restarted, /输入自己的回答$/).fill("可以");
  await button(restarted, "提交回答").click();
  await expectToast(restarted, /运行已中断，智能体没有收到回答。/);
  // The run that asked is gone, so the answer becomes a draft, with the question put before it to
  // keep it understandable.
  expect(await promptField(restarted).inputValue()).toBe("这样写可以吗？ 可以");
  // A double click must count as one sending. If its second half stopped the run, the reply would
  // not appear.
  await button(restarted, "发送消息").dblclick({ delay: 100 });
  await shown(restarted, "好的。");
});

test("a stop puts the answer that the author was typing into the prompt field", async () => {
  const { page, server } = await startChat(await browser.newDevice({ width: 360, height: 740 }));
  const options = ["晴", "雨"].map((label) => ({ id: label, label }));
  const questions = [{ id: "sky", question: "天气？", options }];
  // No second reply is queued, because the run is stopped before any answer is sent.
  server.reply({ toolCalls: [{ name: "ask_user_question", arguments: { questions } }] });
  await sendPrompt(page, "先问我");
  await radio(page, "输入自己的回答").click();
  await field(page, "天气？，输入自己的回答").fill("下着小雪");
  await button(page, "停止").click();
  await expectToast(page, /你写的回答已放进输入框。/);
  expect(await promptField(page).inputValue()).toBe("天气？ 下着小雪");
});

test("conversations are begun, reopened and deleted, each with its own draft", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The replies are used in order: the long one for 甲, the short one for 乙.
  server.reply(paragraphs(60, "甲"), "乙的回答");
  await sendPrompt(page, "甲");
  await shown(page, "甲第60段");
  await waitForRunEnd(page);
  // This draft belongs to conversation 甲. It must be absent from the new conversation and return
  // when 甲 is opened again.
  await promptField(page).fill("还没写完");
  await button(page, "新建对话").click();
  await page.getByText("从一个创作目标开始").waitFor();
  expect(await promptField(page).inputValue()).toBe("");
  await promptField(page).fill("只看开头");
  await button(page, "梳理文稿的结构").click();
  // A suggestion is added on a line of its own and does not replace what the author had typed.
  expect(await promptField(page).inputValue()).toBe("只看开头\n梳理文稿的结构");
  await sendPrompt(page, "乙");
  await shown(page, "乙的回答");
  await waitForRunEnd(page);

  await button(page, "历史对话").click();
  await page.getByText("2 个对话").waitFor();
  await expectAccessible(page);
  await button(page, "打开对话：甲").click();
  await shown(page, "甲第60段");
  // With 60 paragraphs the end is far down, so this shows that a reopened conversation starts at
  // its last message.
  await expectAtEnd(page);
  expect(await promptField(page).inputValue()).toBe("还没写完");

  await button(page, "历史对话").click();
  await button(page, "对话操作：甲").click();
  await menuItem(page, "删除对话").click();
  // The conversation being deleted is the one on screen, which is why the dialog announces a new
  // one.
  await page.getByText("删除后将开始一个新对话。").waitFor();
  await expectAccessible(page);
  await button(page, "删除对话").click();
  await expectToast(page, "成功：对话已删除。");
  await page.reload();
  await button(page, "历史对话").click();
  await page.getByText("1 个对话").waitFor();
  await button(page, "打开对话：乙").waitFor();
});

test("an unsent prompt outlasts the first work, other conversations and the app", async () => {
  const device = await browser.newDevice();
  // The server and the model are set up by hand here, because the test has to start before the
  // first work exists.
  const server = await startModelServer({});
  onTestFinished(server.close);
  let page = await device.newPage();
  await addModel(page, "主力", server.baseUrl);
  const expectDraft = (text: string) =>
    expect.poll(() => promptField(page).inputValue()).toBe(text);
  // Closes the window and opens another page on the same device. The variable page is replaced,
  // and expectDraft reads it at call time, so it follows along. The wait accepts either a list of
  // messages or the empty start, whichever conversation comes up.
  const reopen = async () => {
    await closeWindow(page);
    page = await device.newPage();
    await page.goto(inject("app"));
    await messageList(page).or(page.getByText("从一个创作目标开始")).first().waitFor();
  };

  await promptField(page).fill("写一个开头");
  await createWork(page, "短篇", "雨夜来客");
  await expectDraft("写一个开头");
  server.reply("好。");
  await button(page, "发送消息").click();
  await shown(page, "好。");
  await waitForRunEnd(page);

  await button(page, "新建对话").click();
  await promptField(page).fill("还没写完");
  // Asking for a new conversation while already in an unsent one must not throw its draft away.
  await button(page, "新建对话").click();
  await expectDraft("还没写完");
  await button(page, "历史对话").click();
  await button(page, "打开对话：写一个开头").click();
  // This conversation's prompt was sent, so its own draft is empty, and the draft of the new one
  // must not leak into it.
  await expectDraft("");
  await button(page, "新建对话").click();
  await expectDraft("还没写完");
  // The added comma tells this draft from the one before it: if the reopened app shows the text
  // without it, the last edit was lost.
  await promptField(page).fill("还没写完，"); // possible once the new conversation is stored

  await reopen();
  await expectDraft("还没写完，");
  server.reply("继续。");
  await button(page, "发送消息").click();
  await shown(page, "继续。");
  await waitForRunEnd(page);
  await reopen();
  await button(page, "新建对话").click();
  await page.getByText("从一个创作目标开始").waitFor();
  // The stored draft was sent in the meantime, so it must not come back in the next new
  // conversation.
  await expectDraft("");
});

test.each([30, 80, 150, 250])("two taps within %i ms do what one does", async (pause) => {
  const { page, server } = await startChat(await browser.newDevice({ width: 360, height: 740 }));
  await createWork(page, "长篇", "群山之间");
  const sheet = page.getByRole("dialog");

  const approval = button(page, /^选择正文修改权限/);
  // Sets a known mode first, so that a second tap that falls through onto an option would show up
  // as a changed label.
  await chooseApprovalMode(page, "请求批准");
  await sheet.waitFor({ state: "detached" });
  await doubleTap(approval, pause);
  // The sheet must still be open after both taps: the second may neither close it nor choose in
  // it.
  await sheet.waitFor();
  await page.keyboard.press("Escape");
  await sheet.waitFor({ state: "detached" });
  expect(await approval.getAttribute("aria-label")).toContain("请求批准");

  const work = button(page, /^选择书籍/);
  await doubleTap(work, pause);
  await sheet.waitFor();
  await page.keyboard.press("Escape");
  await sheet.waitFor({ state: "detached" });
  expect(await work.getAttribute("aria-label")).toBe("选择书籍，当前为 群山之间");

  server.reply("雨下了一夜。");
  await promptField(page).fill("写一个开头");
  await doubleTap(button(page, "发送消息"), pause);
  await shown(page, "雨下了一夜。");
  await waitForRunEnd(page);
  // The stop button can take the place of the send button at once, so the second tap might stop
  // the run. No stop mark may appear.
  expect(await page.getByText("已停止生成").count()).toBe(0);
});

test("the list follows a reply, stands still above, and follows again at the end", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // About 119,000 characters in chunks of 200, 30 ms apart, take some 18 seconds, which leaves
  // time for every scroll below.
  server.reply({ text: paragraphs(8000, "长"), chunkSize: 200, chunkDelayMs: 30 });
  // Waits for the list to become taller by more than the given pixels, so the steps depend on text
  // that arrived and not on a fixed time.
  const growBy = async (pixels: number) => {
    const { height } = await scrollState(page);
    await expect
      .poll(async () => (await scrollState(page)).height)
      .toBeGreaterThan(height + pixels);
  };
  // A list that stood still would fall more than 600 pixels behind during this growth. Staying
  // under 500 therefore proves that it follows, while leaving room for text still coming in.
  const expectFollowing = async () => {
    await growBy(600);
    await expect.poll(async () => (await scrollState(page)).toEnd).toBeLessThan(500);
  };
  await sendPrompt(page, "写长一点");
  await growBy(600);
  await expectFollowing();

  // A page that is busy whenever the author scrolls.
  await page.evaluate(() =>
    window.addEventListener("wheel", () => {
      // The loop blocks the page's thread for 400 ms, so chunks that arrive meanwhile pile up and
      // are handled together with the effects of the scroll.
      const until = performance.now() + 400;
      while (performance.now() < until);
    }),
  );
  // The wheel acts on what lies under the mouse, so the pointer has to be over the list first.
  await messageList(page).hover();
  await page.mouse.wheel(0, -500);
  // Lets the scroll and the blocked time pass before the position is read. From then on, not one
  // pixel may change while the text grows by another 600.
  await growBy(600);
  const { top } = await scrollState(page);
  await growBy(600);
  expect((await scrollState(page)).top).toBe(top);

  // Far more than is left below; the browser stops at the end, and being there must switch the
  // following on again.
  await page.mouse.wheel(0, 100_000);
  await growBy(600);
  await expectFollowing();
  await button(page, "停止生成").click();
  await waitForRunEnd(page);
  await expectAtEnd(page);
});

test("while a reply streams, no other row renders, nor the composer, the editor or the header", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // The second reply comes one character at a time, 50 ms apart, so it would take about 100
  // seconds and is still streaming during the whole check.
  server.reply("先前的回答", { text: "雨".repeat(2000), chunkSize: 1, chunkDelayMs: 50 });
  await sendPrompt(page, "甲");
  await shown(page, "先前的回答");
  await waitForRunEnd(page);
  await sendPrompt(page, "乙");
  await shown(page, "雨".repeat(5));

  // React stores an element's props on its node, and replaces them with every render.
  const watched = page
    .locator("textarea, [role=tab]")
    .or(messageList(page).getByText(/^(甲|乙|先前的回答)$/));
  const rendered = await watched.evaluateAll(async (nodes) => {
    // React's key ends in a random suffix, so it is found by its start. A node without it gets a
    // fresh object on each call, which never equals the earlier one, so it is reported instead of
    // passing unnoticed.
    const propsOf = (node: object) =>
      Object.entries(node).find(([key]) => key.startsWith("__reactProps"))?.[1] ?? {};
    const before = nodes.map(propsOf);
    const lengthOfPage = () => document.body.textContent.length;
    // At one character every 50 ms, 60 characters mean about three seconds of streaming.
    const grown = lengthOfPage() + 60; // long enough for the conversation to be saved meanwhile
    // Waiting for the next frame hands control back to the page, which could not render in a plain
    // loop.
    while (lengthOfPage() < grown) await new Promise(requestAnimationFrame);
    // Returns the markup of the nodes that rendered, so that a failure shows which they were.
    return nodes.filter((node, at) => propsOf(node) !== before[at]).map((node) => node.outerHTML);
  });
  // Guards the check below: if the locator matched nothing, the list of rendered nodes would be
  // empty as well.
  expect(await watched.count()).toBeGreaterThanOrEqual(7);
  expect(rendered).toEqual([]);
});

test("run settings are kept for each model, the approval mode for all", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  await addModel(page, "备用", server.baseUrl);
  await chooseApprovalMode(page, "请求批准");
  await button(page, /^模型配置，当前为 主力/).click();
  await expectAccessible(page);
  await button(page, /^思考等级/).click();
  await radio(page, "关闭").click();
  await button(page, /^温度/).click();
  await radio(page, "1").click();
  await radio(page, "备用，可用").click();
  // The other model must not show the temperature just chosen; after switching back, the value has
  // to be there again.
  await button(page, /^温度，当前为 1$/).waitFor({ state: "detached" });
  await radio(page, "主力，可用").click();
  await button(page, "温度，当前为 1").waitFor();
  await button(page, "关闭").click();

  server.reply("好。");
  await sendPrompt(page, "写");
  await shown(page, "好。");
  // Shows that the setting reaches the request and not just its label.
  expect(server.requests[0]?.body).toMatchObject({ temperature: 1 });
  await page.reload();
  await button(page, "选择正文修改权限，当前为 请求批准").click();
  await expectAccessible(page);
});

test("a new conversation's work and text are chosen above the composer, with a draft for each work", async () => {
  const { page } = await startChat(await browser.newDevice());
  const chooseWork = async (title: string) => {
    await button(page, /^选择书籍/).click();
    await radio(page, new RegExp(`^${title}`)).click();
    // Waits until the label names the new work, so that a draft read afterwards is that work's and
    // not the previous one's.
    await button(page, `选择书籍，当前为 ${title}`).waitFor();
  };
  await createWork(page, "长篇", "群山之间");
  await chooseWork("雨夜来客");
  await promptField(page).click();
  await page.keyboard.type("参考@");
  await page.getByText("当前作品暂无可用的绑定素材").waitFor();
  await expectAccessible(page);
  await button(page, "关闭候选列表").click();
  await page.keyboard.type("角");
  await page.getByText("@ 引用素材", { exact: true }).waitFor();

  await chooseWork("群山之间");
  // The half-typed text belongs to 雨夜来客; this work has had nothing typed yet.
  expect(await promptField(page).inputValue()).toBe("");
  await chooseWork("雨夜来客");
  expect(await promptField(page).inputValue()).toBe("参考@角");

  await button(page, /^选择具体阶段/).click();
  await expectAccessible(page);
  await page
    .getByRole("button", { expanded: false, name: /个阶段/ })
    .first()
    .click();
  // Takes an option that isn't chosen yet, so that the click makes a real change. Another stage of
  // the same work must leave the draft alone.
  await page.getByRole("radio", { checked: false }).first().click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await promptField(page).inputValue()).toBe("参考@角");
});

test("the context settings are saved, and hide the usage ring", async () => {
  const { page } = await startChat(await browser.newDevice());
  await page.goto(`${inject("app")}/settings`);
  await button(page, "上下文压缩，自动 · 16 万").click();
  await expectAccessible(page);
  await page.getByRole("switch", { name: /^自动压缩上下文/ }).click();
  await button(page, "选择上下文工作预算").click();
  await radio(page, /^6\.4 万/).click();
  // 6.4 万 is 64,000, the budget that the default model must really get.
  await page.getByText("当前默认模型「主力」实际生效 64,000 tokens。").waitFor();
  await page.getByRole("switch", { name: /^上下文使用显示/ }).click();
  await button(page, "返回设置").click();
  await button(page, "上下文压缩，手动 · 6.4 万").waitFor();
  await page.goto(inject("app"));
  // Waits for the composer first, because a count of 0 would also be true of a page that has not
  // been drawn yet.
  await promptField(page).waitFor();
  expect(await button(page, /^上下文占用/).count()).toBe(0);
});

test("a screen reader hears recycled messages in their order", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  for (let turn = 1; turn <= 6; turn += 1) {
    // Twelve paragraphs in each of six replies make the list much longer than the window, so
    // scrolling to its start brings rows back that had left it.
    server.reply(paragraphs(12, `${turn}答`));
    await sendPrompt(page, `第${turn}问`);
    await waitForRunEnd(page);
  }
  await messageList(page).evaluate((list) => list.scrollTo(0, 0));
  await button(page, "第1问").waitFor();

  const debug = await page.context().newCDPSession(page);
  const { nodes } = await debug.send("Accessibility.getFullAXTree");
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  // Walks the accessibility tree depth first, in the order of childIds, and collects the names as
  // a screen reader would meet them. A node without a name yields "undefined", which the filter
  // below drops.
  const read = (id: string): string[] => {
    const node = byId.get(id);
    return [`${node?.name?.value}`, ...(node?.childIds ?? []).flatMap(read)];
  };
  const prompts = read(nodes[0]?.nodeId ?? "").filter((name) => /^第.问$/.test(name));
  // With a single prompt in the tree the order would prove nothing.
  expect(prompts.length).toBeGreaterThan(1);
  // The prompts differ in one digit, 1 to 6, so sorting them as text gives the order of the turns.
  // toSorted copies, and leaves the list being checked as it was read.
  expect(prompts).toEqual(prompts.toSorted());
});
