/*
 * Checks web search from the settings to the sources shown in the chat. Both tests get a fresh app
 * from startApp, whose host sends search traffic to a local server that records the requests it
 * receives. The first test scripts the model's tool calls and compares them with those records, to
 * see which ones reached the provider. The second covers taking the search key over from a model
 * that is already set up.
 */
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { buildSite } from "../../preview/build";
import { startPreviewHost } from "../../preview/host";
import { startWebSearchServer } from "../../preview/web-search-server";
import { expectAccessible } from "../support/browser/accessibility";
import {
  button,
  createWork,
  expectToast,
  radio,
  waitForNoOverlay,
} from "../support/browser/author";
import { addModel, messageList, sendPrompt, waitForRunEnd } from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";
import { startModelServer } from "../support/models/server";

const browser = browserForTests();

const KEY = "sk-search-7f3a9c41";
const PAGE_URL = "https://history.example.com/lighthouse";

const webSwitch = (page: Page) => page.getByRole("switch", { name: "联网", exact: true });
const link = (page: Page, name: string) => page.getByRole("link", { name });
const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });

/** The app behind a host of its own, whose relay leads to the stand-in for the search provider. */
async function startApp() {
  const search = await startWebSearchServer(KEY);
  // The search server starts first, because the host needs its reroute to be set up.
  const host = await startPreviewHost(await buildSite(), 0, search.reroute);
  onTestFinished(async () => void (await Promise.all([search.close(), host.close()])));
  const page = await (await browser.newDevice({ width: 360, height: 740 })).newPage();
  // The page hasn't been opened at the app yet. The tests pass the address to addModel first.
  return { page, search, app: host.address };
}

test("with the switch on, the agent searches and reads a page, and its rows list the sources", async () => {
  const { page, search, app } = await startApp();
  const model = await startModelServer({});
  // Registered here because startApp closes only what it started itself.
  onTestFinished(model.close);
  await addModel(page, "主力", model.baseUrl, app);
  await createWork(page, "短篇", "雨夜来客");

  await button(page, /^模型配置/).click();
  // Without a saved key the switch can't be used, and the panel leads to the settings instead.
  expect(await webSwitch(page).isDisabled()).toBe(true);
  await expectAccessible(page);
  await link(page, "前往联网搜索设置").click();

  await page.getByLabel("联网搜索 API Key").fill("sk-wrong");
  await button(page, "测试搜索").click();
  await expectToast(page, /联网搜索密钥无效或已失效，请检查后重试。/);
  await page.getByLabel("联网搜索 API Key").fill(KEY);
  await button(page, "测试搜索").click();
  // A test uses the key as typed and doesn't save it, which is why leaving the page below still
  // raises the question about unsaved input.
  await expectToast(page, /搜索可用：返回 3 条结果，用时 \d\.\d 秒/);
  await button(page, "返回设置").click();
  const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
  await question.getByRole("button", { name: "取消" }).click();
  await button(page, "保存联网搜索设置").click();
  await expectToast(page, "成功：联网搜索设置已保存。");
  await expectAccessible(page);
  await button(page, "返回设置").click();

  await button(page, /^模型配置/).click();
  await webSwitch(page).click();
  // Polled because the state is read at once and may follow the click a little later.
  await expect.poll(() => webSwitch(page).isChecked()).toBe(true);
  await expectAccessible(page);
  await button(page, "关闭").click();
  await waitForNoOverlay(page);

  // The key tests above have already sent requests, so just the later ones are compared.
  const before = search.requests.length;
  // One reply for each turn of the model. The second query differs from the first by a space, the
  // third call adds a fragment to the address, and the fourth uses a short form of 127.0.0.1.
  model.reply(
    call("web_search", { query: "灯塔 透镜" }),
    call("web_search", { query: "灯塔  透镜" }),
    call("web_fetch", { url: `${PAGE_URL}#top` }),
    call("web_fetch", { url: "http://127.1/" }),
    "早期的灯塔烧木柴。",
  );
  await sendPrompt(page, "灯塔烧什么？");
  await messageList(page).getByText("早期的灯塔烧木柴。").waitFor();
  await waitForRunEnd(page);
  // Two requests for four calls: the repeated query isn't sent again, the page is fetched without
  // its fragment, and the local address is refused before it gets out.
  expect(search.requests.slice(before).map(({ body }) => body.query ?? body.url)).toEqual([
    "灯塔 透镜",
    PAGE_URL,
  ]);

  await page.reload();
  await button(page, /^模型配置.*，联网已开启$/).waitFor();
  const collapsed = messageList(page).getByRole("button", { expanded: false });
  await collapsed.first().waitFor();
  // The locator is evaluated anew each time: an opened row drops out, and rows that it reveals
  // join in, until none is left closed.
  while ((await collapsed.count()) > 0) await collapsed.first().click();
  // Once for each of the two searches and once for the page that was read. The other source was
  // only found, so it is listed twice.
  expect(await link(page, "灯塔的历史，history.example.com").count()).toBe(3);
  expect(await link(page, "守塔人的一天，stories.example.org").count()).toBe(2);
  await messageList(page).getByText("不能读取内网或本机地址，只能读取公开网页。").first().waitFor();
  await expectAccessible(page);
}, 120_000);

test("a model's key is imported at once, and asked about when it would replace another", async () => {
  const { page, app } = await startApp();
  await addModel(page, "主力", "https://api.deepseek.com", app);
  await page.goto(`${app}/settings`);
  await button(page, "联网搜索，未配置密钥").click();
  await button(page, "一键导入 DeepSeek 配置").click();
  // With no key to replace, one press imports the model's key and turns the search on without a
  // question.
  await expectToast(page, "成功：已导入 DeepSeek 密钥，联网搜索已启用。");
  await page.getByText(/^来自模型「主力」，\d+ 月 \d+ 日导入$/).waitFor();

  await page.getByLabel("联网搜索 API Key").fill(KEY);
  await button(page, "保存联网搜索设置").click();
  await page.getByText("密钥为手动填写").waitFor();
  // Now a key typed by hand would be lost, so the same button has to ask first.
  await button(page, "一键导入 DeepSeek 配置").click();
  await page.getByText("将替换当前已保存的联网搜索密钥。").waitFor();
  expect(await radio(page, "主力").isChecked()).toBe(true);
  await expectAccessible(page);
  await button(page, "导入").click();
  await page.getByText(/^来自模型「主力」/).waitFor();
  const masterSwitch = page.getByRole("switch", { name: /^启用联网搜索/ });
  await masterSwitch.click();
  await expect.poll(() => masterSwitch.isChecked()).toBe(false);
  // The model's key is already the saved one, so nothing is asked, and the import turns the search
  // on again.
  await button(page, "一键导入 DeepSeek 配置").click();
  await expect.poll(() => masterSwitch.isChecked()).toBe(true);
  await button(page, "返回设置").click();
  await button(page, "联网搜索，已启用 · DeepSeek 搜索").waitFor();
}, 120_000);
