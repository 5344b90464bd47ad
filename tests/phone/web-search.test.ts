import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { startWebSearchServer, type WebSearchServer } from "../../preview/web-search-server";
import { type ModelServer, startModelServer } from "../support/models/server";
import { NON_PUBLIC_URLS, PUBLIC_URLS } from "../support/servers/web-hosts";
import { startChat, waitForText } from "./support/chat";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";

const KEY = "sk-search-7f3a9c41";

let mockSearch: WebSearchServer;
let model: ModelServer;
jest.mock("expo/fetch", () => ({
  fetch: (url: string, request: unknown) =>
    require("./support/native-fetch").fetch(mockSearch.reroute(url), request),
}));

emptyPhoneForEachTest();
beforeEach(async () => {
  mockSearch = await startWebSearchServer(KEY);
  model = await startModelServer({});
});
afterEach(() => Promise.all([mockSearch.close(), model.close()]));

test("the phone's own URL parser lets no spelling of a private address through", () => {
  const { checkWebFetchUrl } = require("@/domain/web-search/public-host");
  // Unlike Node's parser, it leaves full-width letters in a host as they are.
  expect(new URL("http://ａ.cn").hostname).toBe("ａ.cn");
  expect(NON_PUBLIC_URLS.filter((url) => checkWebFetchUrl(url, 8192).ok)).toEqual([]);
  expect(PUBLIC_URLS.filter((url) => !checkWebFetchUrl(url, 8192).ok)).toEqual([]);
});

test("a key is tested and saved, the switch turned on, and the agent searches", async () => {
  const app = await startChat(model);
  await app.press(/^模型配置/);
  await app.press("前往联网搜索设置", "link");
  await app.type("联网搜索 API Key", KEY);
  await app.press("测试搜索");
  await waitForText(app, /^搜索可用：返回 3 条结果/);
  await app.press("保存联网搜索设置");
  await app.press("返回设置");

  await app.press(/^模型配置/);
  await app.press("联网", "switch");
  await app.pressBack();
  model.reply({ toolCalls: [{ name: "web_search", arguments: { query: "梅雨" } }] }, "查到了。");
  await app.type("智能体消息", "梅雨有多久？");
  await app.press("发送消息");
  await waitForText(app, "查到了。");
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain("梅雨多在六月中旬开始");
  expect(storedTexts().join()).not.toContain(KEY);
});

test("the form refuses bad numbers, recovers from a corrupt file, and clears or imports a key", async () => {
  let app = await startApp("/settings/web-search");
  await app.type("联网搜索 API Key", KEY);
  for (const bad of ["0", "21", "1.5", "５", ""]) {
    await app.type(/^单次最多结果，/, bad);
    await app.press("保存联网搜索设置");
    expect(app.screen.getByText("单次最多结果需为 1–20 的整数。")).toBeTruthy();
  }
  await app.type(/^单次最多结果，/, " 05");
  await app.press("保存联网搜索设置");
  expect(app.screen.getByDisplayValue("5")).toBeTruthy();

  const documents = process.env.PHONE_DOCUMENTS ?? "";
  const paths = readdirSync(documents, { recursive: true, encoding: "utf8" });
  writeFileSync(join(documents, `${paths.find((path) => path.endsWith("web-search.json"))}`), "{");
  app = await startApp("/settings/model");
  await app.press("新增");
  await app.press("选择 Provider");
  await app.layOut();
  await app.press("DeepSeek", "radio");
  await app.type("模型名称", "主力");
  await app.type("API Key", "sk-model-key");
  await app.type("模型 ID", "a");
  await app.press("应用到配置");
  await app.navigate("/settings");
  await app.press("联网搜索，配置文件损坏");
  await app.press("恢复默认");

  await app.press("一键导入 DeepSeek 配置");
  expect(app.screen.getByRole("radio", { name: "主力，密钥 …-key" })).toBeTruthy();
  await app.press("导入");
  expect(app.screen.getByText(/^来自模型「主力」/)).toBeTruthy();
  await app.press("清除密钥");
  await app.press("保存联网搜索设置");
  expect(app.screen.getByPlaceholderText("请输入联网搜索 API Key")).toBeTruthy();
});
