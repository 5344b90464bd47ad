import { setTimeout as realDelay } from "node:timers/promises";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

const KEY = "sk-test-7f3a9c41d2e8";
const CONNECTED = "连接成功，模型返回了有效流式响应。";

let server: ModelServer;
let logged: string[];
beforeEach(async () => {
  // The transport writes its diagnostics as warnings; any other warning still fails the test.
  logged = [];
  const complain = jest.mocked(console.warn).getMockImplementation();
  const log = (...parts: unknown[]) => void logged.push(parts.join(" "));
  jest.spyOn(console, "warn").mockImplementation((...parts) => {
    if (String(parts[0]).startsWith("[QuillmereTransport]")) log(...parts);
    else complain?.(...parts);
  });
  for (const level of ["log", "info", "debug"] as const) {
    jest.spyOn(console, level).mockImplementation(log);
  }
  server = await startModelServer({ models: ["a", "b", "c"], fallback: "OK" });
});
afterEach(() => server.close());

type App = Awaited<ReturnType<typeof startApp>>;

/** The server answers in real time, while the app's timers are fake. */
async function waitForLabel(app: App, label: string): Promise<void> {
  for (let tries = 0; tries < 200 && app.screen.queryAllByLabelText(label).length === 0; tries++) {
    await realDelay(20);
    await app.wait(1);
  }
  expect(app.screen.getAllByLabelText(label)).not.toEqual([]);
}

/** The last such control is that of the open dialog, or of the last card. */
async function pressLast(app: App, name: string): Promise<void> {
  for (const last of app.screen.getAllByRole("button", { name }).slice(-1)) await app.pressOn(last);
}

async function startNewModel(app: App, label: string): Promise<void> {
  await app.press("新增");
  await app.type("模型名称", label);
  await app.type("API 地址", server.baseUrl);
  await app.type("API Key", KEY);
}

async function startWithModel(): Promise<App> {
  const app = await startApp("/settings/model");
  await startNewModel(app, "主力");
  await app.type("模型 ID", "c");
  await app.press("应用到配置");
  expect(app.screen.getByText("模型配置已安全保存。")).toBeTruthy();
  return app;
}

async function pickRemoteModels(app: App, ...ids: string[]): Promise<void> {
  await app.press("拉取");
  await waitForLabel(app, "取消模型选择");
  await app.layOut();
  for (const name of ids) await app.pressOn(app.screen.getByRole("checkbox", { name }));
  await app.press("确认");
}

test("models are added, listed, tested and deleted across a restart, and the key stays secret", async () => {
  let app = await startWithModel();
  await startNewModel(app, "Fast");
  await pickRemoteModels(app, "b", "a");
  await app.press("批量应用到配置（2）");

  app = await startApp("/settings");
  await app.press("自定义模型配置，主力");
  await app.press("OpenAI，3 个模型");
  expect(app.screen.getAllByText("密钥已配置")).toHaveLength(3);
  server.reply({ text: "OK", usage: { input: 1234, output: 56, cacheRead: 700 } });
  await pressLast(app, "测试连接");
  await waitForLabel(app, `成功：${CONNECTED}`);
  expect(server.requests.at(-1)).toMatchObject({
    headers: { authorization: `Bearer ${KEY}` },
    body: { model: "b" },
  });

  await pressLast(app, "高级配置");
  await app.type("上下文长度", "32000");
  await app.type("最大输出长度", "8000");
  await app.press("保存");
  expect(app.screen.getByText("高级配置已保存。")).toBeTruthy();

  await pressLast(app, "删除");
  await pressLast(app, "删除");
  expect(app.screen.getByText("1 个提供商 · 2 个模型")).toBeTruthy();

  await app.press("返回设置");
  await app.press("用量，本机模型统计");
  await waitForLabel(app, "总 Token，1,990，1 次调用");
  await waitForLabel(app, "缓存 Token，700，读 700 · 写 0");

  const written = [...storedTexts(), ...logged];
  expect(written.join()).toContain("Fast（a）");
  expect(written.filter((text) => text.includes(KEY))).toEqual([]);
});

test("a saved key is not sent to another service", async () => {
  const app = await startWithModel();
  await app.press("OpenAI，1 个模型");
  await app.press("编辑模型 主力");
  await app.press("选择 Provider");
  await app.layOut();
  await app.press("Ollama", "radio");
  await app.type("API 地址", server.baseUrl);
  await pickRemoteModels(app, "a");
  await app.press("测试当前填写");
  await waitForLabel(app, `成功：${CONNECTED}`);
  const sent = server.requests.map(({ headers }) => headers.authorization);
  expect(sent).toEqual(["Bearer ollama", "Bearer ollama"]);
});

test("a deletion confirmed after a run has begun is reported as refused", async () => {
  const app = await startWithModel();
  const { act } = require("expo-router/testing-library");
  const { runningApp } = require("../../src/application/running-app");
  await app.press("OpenAI，1 个模型");
  await app.press("删除");
  act(() => runningApp.setState({ activeRunId: "run" }));
  await pressLast(app, "删除");
  expect(app.screen.getByLabelText("错误：模型配置正在使用或保存，请稍后重试。")).toBeTruthy();
  expect(app.screen.getByRole("button", { name: "编辑模型 主力", disabled: true })).toBeTruthy();
});
