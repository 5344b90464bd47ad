/*
 * Tests the model settings through the app's own pages, with local servers in the place of model
 * services. A test usually starts a server, fills in the editor with its address, and then checks
 * both what the page says and what the server received. Pages opened on one device share its
 * stored data, so closing a page and opening another acts as a restart, while a new device starts
 * empty. Servers have to be given their replies before the button that asks for them is pressed.
 */
import type { ServerResponse } from "node:http";
import { LLMock } from "@copilotkit/aimock";
import type { BrowserContext, Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import type { DeviceFiles } from "@/platform/platform";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import { button, closeWindow, expectToast, field, openApp, radio } from "../support/browser/author";
import { fillDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import { type ModelServerOptions, startModelServer } from "../support/models/server";
import { standInServer } from "../support/servers/stand-in";

const browser = browserForTests();

const KEY = "sk-test-7f3a9c41d2e8";
const SAVED = "成功：模型配置已安全保存。";
const CONNECTED = "成功：连接成功，模型返回了有效流式响应。";

const checkbox = (page: Page, name: string) => page.getByRole("checkbox", { name, exact: true });
const group = (page: Page, name: string) => page.getByRole("group", { name, exact: true });
const cardButton = (page: Page, card: string, name: string) =>
  group(page, card).getByRole("button", { name, exact: true });
const confirmDeletion = (page: Page) =>
  page.getByRole("dialog").getByRole("button", { name: "删除", exact: true }).click();

/**
 * Has to be called while a test runs, because the server's closing is tied to that test's end. The
 * caller's options are spread last, so a fallback given there replaces "OK".
 */
async function provider(options: ModelServerOptions) {
  const server = await startModelServer({ fallback: "OK", ...options });
  onTestFinished(server.close);
  return server;
}

async function open(device: BrowserContext, path: string): Promise<Page> {
  const page = await device.newPage();
  await page.goto(`${inject("app")}${path}`);
  return page;
}

async function choose(page: Page, select: string, option: string): Promise<void> {
  await button(page, select).click();
  await radio(page, option).click();
}

/** Opens the editor for a new DeepSeek model that is served at the given address. */
async function startNewModel(page: Page, label: string, baseUrl: string): Promise<void> {
  await button(page, "新增").click();
  await choose(page, "选择 Provider", "DeepSeek");
  await field(page, "模型名称").fill(label);
  await field(page, "API 地址").fill(baseUrl);
  // The editor is left open and unsaved, without a model ID, so that a caller can type one or pick
  // from a listing.
  await field(page, "API Key").fill(KEY);
}

/** The model page with one saved model, "主力", whose card is shown. */
async function openWithModel(baseUrl: string): Promise<Page> {
  const page = await open(await browser.newDevice(), "/settings/model");
  await startNewModel(page, "主力", baseUrl);
  await field(page, "模型 ID").fill("a");
  await button(page, "应用到配置").click();
  // Saving leaves the provider's row closed; its cards can be reached once the row is pressed.
  await button(page, "DeepSeek，1 个模型").click();
  return page;
}

/**
 * Walks the folders depth first and returns file contents without their paths. The root is the
 * empty string, and its entries get no leading slash: "x" in the root, then "x/y" one level down.
 */
async function storedTexts(files: DeviceFiles, folder = ""): Promise<string[]> {
  const texts: string[] = [];
  for (const { name, kind } of await files.list(folder)) {
    const path = folder === "" ? name : `${folder}/${name}`;
    texts.push(
      ...(kind === "file" ? [await files.readText(path)] : await storedTexts(files, path)),
    );
  }
  return texts;
}

test("models are added, listed, tested and deleted across restarts, and the key stays secret", async () => {
  const server = await provider({ apiKey: KEY, models: ["a", "b", "c"] });
  const device = await browser.newDevice();
  const logged: string[] = [];
  // Both listeners are set on the device before its first page opens, so they also hear the pages
  // opened after the restarts.
  device.on("console", (message) => logged.push(message.text()));
  device.on("weberror", (failure) => logged.push(String(failure.error())));

  let page = await open(device, "/settings");
  await button(page, "自定义模型配置，未配置").click();
  await page.getByText("尚未配置自定义模型。点击“新增”添加自己的模型。").waitFor();
  await startNewModel(page, "主力", server.baseUrl);
  await field(page, "模型 ID").fill("c");
  await expectAccessible(page);
  await button(page, "应用到配置").click();
  await expectToast(page, SAVED);

  await startNewModel(page, "Fast", server.baseUrl);
  await button(page, "拉取").click();
  await checkbox(page, "b").click();
  await checkbox(page, "a").click();
  await expectAccessible(page);
  await button(page, "确认").click();
  // The ticks were made in the order b, a, yet the names are shown as a, b, which is the order of
  // the server's list.
  expect(await button(page, "选择模型 ID").textContent()).toBe("a、b");
  await button(page, "批量应用到配置（2）").click();
  // One model typed by hand and two picked from the list make three under the same provider.
  await page.getByText("1 个提供商 · 3 个模型").waitFor();

  await closeWindow(page);
  page = await open(device, "/settings");
  await button(page, "自定义模型配置，主力").click();
  await button(page, "DeepSeek，3 个模型").click();
  expect(await page.getByText("密钥已配置").count()).toBe(3);
  await expectAccessible(page);
  // Sets the answer to the next request, the test of Fast（b）. These numbers return on the usage
  // page, where the total is 1234 + 56 + 700 = 1990.
  server.reply({ text: "OK", usage: { input: 1234, output: 56, cacheRead: 700 } });
  await cardButton(page, "Fast（b）", "测试连接").click();
  await expectToast(page, CONNECTED);
  expect(server.requests.at(-1)?.body?.model).toBe("b");

  // The refusal repeats the key in its message, as a service might, so the alert can pass only if
  // the key is kept out of the text shown.
  server.reply({ status: 401, body: { error: { message: `Incorrect API key: ${KEY}` } } });
  await cardButton(page, "主力", "测试连接").click();
  expect(await page.getByRole("alert", { name: /^错误：/ }).textContent()).not.toContain(KEY);

  // Deletes the very model whose test produced the usage; the figures checked below must outlive
  // it.
  await cardButton(page, "Fast（b）", "删除").click();
  await confirmDeletion(page);
  await expectToast(page, "成功：模型已删除。");
  await cardButton(page, "Fast（a）", "设为默认").click();
  await expectToast(page, "成功：已设为默认模型。");

  await button(page, "返回设置").click();
  await button(page, "用量，本机模型统计").click();
  // The two calls are the successful test and the refused one, so a failed call is counted too,
  // though it adds no tokens.
  await group(page, "总 Token，1,990，2 次调用").waitFor();
  await group(page, "输入 Token，1,234，发送给模型").waitFor();
  await group(page, "输出 Token，56，模型生成").waitFor();
  await group(page, "缓存 Token，700，读 700 · 写 0").waitFor();
  await page.getByText("历史模型").waitFor();
  await expectAccessible(page);

  await closeWindow(page);
  page = await open(device, "/settings");
  await button(page, "自定义模型配置，Fast（a）").click();
  await button(page, "DeepSeek，2 个模型").waitFor();

  // Local storage is read while the page is still open, and the app's files after it has closed.
  const notes = await page.evaluate(() => JSON.stringify({ ...localStorage }));
  await closeWindow(page);
  const stored = (await withAppFiles(device, storedTexts)).join("\n");
  // Shows that the files read really hold the model settings. Without it, finding no key in them
  // would prove nothing.
  expect(stored).toContain("Fast（a）");
  // Comparing the filtered list with an empty one makes a failure print the text that holds the
  // key.
  expect([stored, notes, ...logged].filter((text) => text.includes(KEY))).toEqual([]);
});

test("a model picked from the list takes the place of the one being edited", async () => {
  const server = await provider({ models: ["a", "b"] });
  const page = await openWithModel(server.baseUrl);
  await button(page, "编辑模型 主力").click();
  await button(page, "拉取").click();
  // The current ID is ticked when the list opens, so this click clears it and the next one ticks
  // b. One model remains to apply, and it replaces the edited one while keeping its label.
  await checkbox(page, "a").click();
  await checkbox(page, "b").click();
  await button(page, "确认").click();
  await button(page, "批量应用到配置（1）").click();
  await expectToast(page, SAVED);
  await button(page, "DeepSeek，1 个模型").click();
  await cardButton(page, "主力", "测试连接").click();
  await expectToast(page, CONNECTED);
  expect(server.requests.at(-1)?.body?.model).toBe("b");
});

test("a saved key is not sent to another service", async () => {
  // The first server demands the key and the second takes requests without one, so a key sent to
  // the wrong place would be recorded there and not refused.
  const [original, other] = await Promise.all([provider({ apiKey: KEY }), provider({})]);
  const page = await openWithModel(original.baseUrl);
  await button(page, "编辑模型 主力").click();
  await button(page, "测试当前填写").click();
  await expectToast(page, CONNECTED);

  await field(page, "API 地址").fill(other.baseUrl);
  await button(page, "测试当前填写").click();
  await expectToast(page, "错误：请为当前服务填写 API Key。");

  // A key typed while DeepSeek is chosen must not follow the switch to another provider.
  await field(page, "API Key").fill("typed for DeepSeek");
  await choose(page, "选择 Provider", "Ollama");
  await field(page, "API 地址").fill(other.baseUrl);
  await button(page, "拉取").click();
  await checkbox(page, "test-model").click();
  await button(page, "确认").click();
  await button(page, "测试当前填写").click();
  await expectToast(page, CONNECTED);
  const sent = other.requests.map(({ headers }) => headers.authorization);
  // The two requests are the listing and the connection test. A third would mean that the attempt
  // stopped by the error above had reached the server after all.
  expect(sent).toEqual(["Bearer ollama", "Bearer ollama"]);
});

// The second column is added to the server's address to make the configured base, and the third is
// the path that must arrive. With "/v1" the app adds "/responses", whereas the Anthropic row has
// an empty base and the app adds "/v1/messages" itself.
test.each([
  ["OpenAI Completions", "/v1", "/v1/chat/completions"],
  ["OpenAI Responses", "/v1", "/v1/responses"],
  ["Anthropic Messages", "", "/v1/messages"],
  ["Google Generative AI", "/v1beta", "/v1beta/models/writer:streamGenerateContent"],
])("the connection test passes in %s against an independent server", async (api, base, path) => {
  // Port 0 lets the system pick a free port, so the cases do not collide with other servers.
  const mock = new LLMock({ port: 0 });
  mock.addFixture({ match: { userMessage: "Reply with OK." }, response: { content: "OK" } });
  const address = await mock.start();
  onTestFinished(() => mock.stop());

  const page = await open(await browser.newDevice(), "/settings/model");
  // With an empty label the card takes the model ID as its name, which is why it is found as
  // "writer" below.
  await startNewModel(page, "", `${address}${base}`);
  await choose(page, "选择 API 类型", api);
  await field(page, "模型 ID").fill("writer");
  await button(page, "应用到配置").click();
  await button(page, "DeepSeek，1 个模型").click();
  await cardButton(page, "writer", "测试连接").click();
  await expectToast(page, CONNECTED);
  // The query string is cut off before comparing, and the list of one path also proves that a
  // single request was made.
  expect(mock.getRequests().map((request) => request.path.split("?")[0])).toEqual([path]);
});

test("the picker draws few of 2,000 models, and keeps only confirmed ticks", async () => {
  // Gives m1000 to m2999.
  const models = Array.from({ length: 2000 }, (_, index) => `m${1000 + index}`);
  const server = await provider({ models });
  const page = await openWithModel(server.baseUrl);
  await button(page, "编辑模型 主力").click();
  await field(page, "模型 ID").fill("m1001");
  await button(page, "拉取").click();
  await checkbox(page, "m1002").click();
  expect(await page.getByRole("dialog").getByRole("checkbox").count()).toBeLessThan(100);
  // Escape closes the picker without confirming, so the tick on m1002 is dropped and the ID typed
  // earlier stays.
  await page.keyboard.press("Escape");
  expect(await button(page, "选择模型 ID").textContent()).toBe("m1001");

  await button(page, "选择模型 ID").click();
  expect(await checkbox(page, "m1002").isChecked()).toBe(false);
  // Unticks the current ID. With nothing ticked there is nothing to confirm, and going back to
  // typing still finds m1001, as the removal was never confirmed.
  await checkbox(page, "m1001").click();
  expect(await button(page, "确认").isDisabled()).toBe(true);
  await button(page, "手动输入").click();
  expect(await field(page, "模型 ID").inputValue()).toBe("m1001");
});

test("a listing is asked for once, and dropped when the address changes meanwhile", async () => {
  const held: ServerResponse[] = [];
  // Keeps the responses open without answering, so the test decides when the first listing
  // arrives.
  const slow = await standInServer((_, response) => held.push(response));
  const quick = await provider({ models: ["new"] });
  const page = await open(await browser.newDevice(), "/settings/model");
  await startNewModel(page, "", slow);
  // Both clicks are made inside the page with no wait between them, closer together than two
  // separate Playwright clicks could be.
  await button(page, "拉取").evaluate((fetch: HTMLElement) => {
    fetch.click();
    fetch.click();
  });
  await expect.poll(() => held.length).toBe(1);

  await field(page, "API 地址").fill(quick.baseUrl);
  await button(page, "拉取").click();
  await checkbox(page, "new").waitFor();
  // The quick listing has already arrived by now, so the next response is the held one. Listening
  // starts before it is released.
  const lateAnswer = page.waitForEvent("response");
  held[0]?.end(JSON.stringify({ data: [{ id: "old" }] }));
  await lateAnswer;
  await checkbox(page, "new").click();
  await button(page, "确认").click();
  await button(page, "批量应用到配置（1）").click();
  await button(page, "DeepSeek，1 个模型").click();
  await group(page, "new").waitFor();
  // Checked again at the end, as a second request from the double click could have come after the
  // first count.
  expect(held).toHaveLength(1);
});

test("limits, a provider of one's own and the key's removal; a failed save keeps the input", async () => {
  const page = await openWithModel("https://api.example.com");
  await cardButton(page, "主力", "高级配置").click();
  // One below the lower bound of 1024, so the form must refuse it.
  await field(page, "上下文长度").fill("1023");
  await button(page, "保存").click();
  await expectToast(page, "提醒：请输入 1024–10000000 之间的上下文长度。");
  await expectAccessible(page);
  await field(page, "上下文长度").fill("32000");
  await field(page, "最大输出长度").fill("8000");
  await button(page, "保存").click();
  await expectToast(page, "成功：高级配置已保存。");

  await cardButton(page, "主力", "编辑").click();
  await button(page, "清除已保存密钥").click();
  await confirmDeletion(page);
  await expectToast(page, "成功：API Key 已删除。");
  expect(await button(page, "清除已保存密钥").count()).toBe(0);

  await button(page, "选择 Provider").click();
  await button(page, "新建提供商").click();
  // The name of a built-in provider is refused, and the same form then accepts a new name.
  await field(page, "提供商名称").fill("OpenAI");
  await button(page, "创建").click();
  await expectToast(page, "提醒：这是内置提供商，请直接从列表选择");
  await expectAccessible(page);
  await field(page, "提供商名称").fill("硅基流动");
  await button(page, "创建").click();
  await field(page, "API Key").fill(KEY);
  await choose(page, "选择模型模式", "不思考模式");
  await field(page, "温度选项 3").fill("1.5");

  // With the disk full the save must fail. After room is made, the button is pressed again with
  // nothing typed anew, so success shows that the form kept its input.
  const restoreDisk = await fillDisk(page);
  await button(page, "应用到配置").click();
  await page.getByRole("alert", { name: /^错误：/ }).waitFor();
  await restoreDisk();
  await button(page, "应用到配置").click();
  await button(page, "硅基流动，1 个模型").click();
  await page.getByText("温度：0.1 / 0.7 / 1.5").waitFor();
  await cardButton(page, "主力", "高级配置").click();
  // The limit saved at the start survives the change of provider, key and temperature.
  expect(await field(page, "上下文长度").inputValue()).toBe("32000");
});

test("an unreadable usage file is reported, not shown as no usage", async () => {
  const device = await browser.newDevice();
  await closeWindow(await openApp(device));
  // A lone brace is not valid JSON, so the file exists but cannot be parsed.
  await withAppFiles(device, (files) => files.writeText("quillmere-v1/model-usage-v1.json", "{"));
  const page = await open(device, "/settings/usage");
  await page.getByText("模型用量记录无法读取，已停止更新以保护原有数据。").waitFor();
  expect(await page.getByText("用量概览").count()).toBe(0);
  await expectAccessible(page);
});

test("leaving the editor asks before it drops what was filled in, and a listing is waited for", async () => {
  // Never answers, so the listing requested further down stays pending for the rest of the test.
  const silent = await standInServer(() => {});
  const page = await open(await browser.newDevice(), "/settings");
  await button(page, /^自定义模型配置/).click();
  await startNewModel(page, "主力", silent);
  await field(page, "模型 ID").fill("a");
  // Three ways out of the editor. Each must raise the question, and declining must leave the same
  // editor with its key filled in, or the next pass could not go on.
  for (const leave of [
    () => page.goBack(),
    () => button(page, "返回设置").click(),
    () => button(page, "取消").click(),
  ]) {
    await leave();
    const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
    await question.getByRole("button", { name: "取消" }).click(); // the editor has one too
    expect(await field(page, "API Key").inputValue()).toBe(KEY);
  }
  await button(page, "拉取").click();
  await button(page, "应用到配置").click();
  await expectToast(page, "提示：正在拉取模型列表，请完成后再操作。");

  await page.goBack();
  await button(page, "放弃填写").click();
  // The model was never saved, so the settings still show nothing configured.
  await button(page, "自定义模型配置，未配置").waitFor();
});
