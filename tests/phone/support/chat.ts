import { setTimeout as realDelay } from "node:timers/promises";
import { expect } from "@jest/globals";
import type { ModelServer } from "../../support/models/server";
import { startApp } from "./phone";
import { createWork, type WorkType } from "./works";

type App = Awaited<ReturnType<typeof startApp>>;

/** The server answers in real time, while the app's timers are fake. */
export async function waitForText(app: App, text: string | RegExp): Promise<void> {
  const { act } = require("expo-router/testing-library");
  for (let tries = 0; tries < 300 && app.screen.queryAllByText(text).length === 0; tries++) {
    await act(() => realDelay(20));
    await app.wait(50);
  }
  expect(app.screen.getAllByText(text)).not.toEqual([]);
}

/** From an empty app to the chat page of a work, with the server as its model. */
export async function startChat(
  server: ModelServer,
  type: WorkType = "短篇",
  title = "雨夜来客",
): Promise<App> {
  const app = await startApp();
  await app.navigate("/settings/model");
  await app.press("新增");
  await app.type("模型名称", "主力");
  await app.type("API 地址", server.baseUrl);
  await app.type("API Key", "sk-test");
  await app.type("模型 ID", "a");
  await app.press("应用到配置");
  await app.navigate("/");
  await createWork(app, type, title);
  await app.layOut();
  return app;
}
