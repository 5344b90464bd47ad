/*
 * Starts the demo against a freshly built site and walks one browser page through it: switching on
 * the scripted model, saving a search key, writing with the chat, searching the web and making a
 * first WebDAV sync. What the demo prints is collected in an array, and the key and account
 * details are read back from it, so the printed text is tested along with the app. The steps share
 * one page and build on each other, so their order matters.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { buildSite } from "../../preview/build";
import { ADDED_PARAGRAPH } from "../../preview/demo/scripted-writer";
import { startDemo } from "../../preview/demo/servers";
import {
  button,
  createWork,
  expectToast,
  field,
  manuscript,
  showPage,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import { messageList, sendPrompt, waitForRunEnd } from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";

const browser = browserForTests();

test("whoever follows what the demo prints sees a proposal, a search and a sync", async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), "demo-"));
  const printed: string[] = [];
  const print = (text: string) => void printed.push(text);
  const demo = await startDemo({ site: await buildSite(), port: 0, dataFolder, print });
  // The folder is removed only after closing has finished, so nothing that is still shutting down
  // loses its files.
  onTestFinished(() => demo.close().then(() => rm(dataFolder, { recursive: true })));
  // Takes the characters after the label and its spaces. The last one must be a word character or
  // a slash, so "the key abc-1." gives "abc-1" without the full stop. A label that was not printed
  // gives an empty string.
  const printedAfter = (label: string) =>
    new RegExp(`${label} +([\\w:/.-]*[\\w/])`).exec(printed.join())?.[1] ?? "";
  const page = await (await browser.newDevice()).newPage();

  await page.goto(`${printedAfter("demo:")}/settings/free-models`);
  await page.getByRole("switch", { name: /^启用 演示脚本/ }).click();
  await expectToast(page, "成功：模型已启用。");
  await page.goto(`${demo.address}/settings/web-search`);
  await page.getByLabel("联网搜索 API Key").fill(printedAfter("the key"));
  await button(page, "保存联网搜索设置").click();
  await expectToast(page, "成功：联网搜索设置已保存。");

  await page.goto(demo.address);
  await createWork(page, "短篇", "雨夜来客");
  await showPage(page, "写作");
  await write(page, "有人敲门。");
  await showPage(page, "聊天");
  await sendPrompt(page, "接着写");
  await messageList(page)
    .getByText(/^脚本到此结束/)
    .waitFor();
  await waitForRunEnd(page);
  await showPage(page, "写作");
  await expect.poll(() => manuscript(page).inputValue()).toBe(`有人敲门。\n\n${ADDED_PARAGRAPH}`);

  await showPage(page, "聊天");
  await button(page, /^模型配置/).click();
  await page.getByRole("switch", { name: "联网", exact: true }).click();
  await button(page, "关闭").click();
  await waitForNoOverlay(page);
  await sendPrompt(page, "搜索 灯塔");
  await messageList(page)
    .getByText(/^搜索结束/)
    .waitFor();
  await waitForRunEnd(page);

  await button(page, "打开导航").click();
  await button(page, /^双端同步/).click();
  await button(page, "其他 WebDAV").click();
  await field(page, "WebDAV 服务器地址").fill(printedAfter("服务器地址"));
  await field(page, "网盘账号").fill(printedAfter("账号"));
  await page.getByLabel("网盘应用密码").fill(printedAfter("应用密码"));
  // Each click waits for its button to appear, so the four steps have to come up in this order.
  for (const step of ["连接并继续", "建立新的写作空间", "预览首次同步", "确认并开始首次同步"]) {
    await button(page, step).click();
  }
  await expectToast(page, /^成功：已上传 \d+ 项/);
}, 150_000);
