import { setTimeout as realDelay } from "node:timers/promises";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { NativeExecution } from "./support/native-execution";
import { emptyPhoneForEachTest, startApp } from "./support/phone";

type App = Awaited<ReturnType<typeof startApp>>;

let mockNative: NativeExecution;
jest.mock("expo/fetch", () => require("./support/native-fetch"));
jest.mock("expo", () => {
  const expo = jest.requireActual<typeof import("expo")>("expo");
  const requireOptionalNativeModule = (name: string) =>
    name === "QuillmereAgentExecution" ? mockNative : expo.requireOptionalNativeModule(name);
  return { __esModule: true, ...expo, requireOptionalNativeModule };
});

emptyPhoneForEachTest();

let server: ModelServer;
beforeEach(async () => {
  mockNative = new NativeExecution();
  server = await startModelServer({});
});
afterEach(() => server.close());

/** Returns the requests for a permission. Their dialog is never answered. */
function onAndroid(apiLevel: number): string[] {
  const { PermissionsAndroid, Platform } = require("react-native");
  const asked: string[] = [];
  Object.defineProperty(Platform, "Version", { value: apiLevel });
  PermissionsAndroid.request = (permission: string) => new Promise(() => asked.push(permission));
  return asked;
}

async function send(app: App, prompt: string): Promise<void> {
  await app.type("智能体消息", prompt);
  await app.press("发送消息");
}

/** Lets time pass as it does in the background: no timer fires after the task has finished. */
async function untilTaskFinishes(): Promise<void> {
  const { act } = require("expo-router/testing-library");
  for (let tries = 0; tries < 500 && mockNative.activeRunId !== null; tries++) {
    await act(() => jest.advanceTimersByTimeAsync(50));
    await act(() => realDelay(20));
  }
  expect(mockNative.activeRunId).toBeNull();
}

test("a run goes on in the background, through a retry, and is saved before its task ends", async () => {
  const app = await startChat(server);
  const asked = onAndroid(35);
  let leave = () => {};
  const hasLeft = new Promise<void>((resolve) => {
    leave = resolve;
  });
  server.reply(() => hasLeft.then(() => ({ status: 503 })), "雨下了一夜。");
  await send(app, "写开头");
  expect(asked).toEqual(["android.permission.POST_NOTIFICATIONS"]);
  await app.goToBackground();
  leave();
  await untilTaskFinishes();
  expect(mockNative.told).toEqual(["running", "saving", "completed"]);

  const restarted = await startApp();
  await restarted.layOut();
  restarted.screen.getByText("雨下了一夜。");
});

test.each([
  ["requested", "cancelled", false],
  ["timeout", "failed", true],
  ["interrupted", "failed", true],
])("a stop for the reason %s keeps the text and ends as %s", async (reason, result, isError) => {
  const app = await startChat(server);
  const asked = onAndroid(32);
  server.reply({ text: "门外有人", cut: "hang" });
  await send(app, "写开头");
  await waitForText(app, "门外有人");
  await app.goToBackground();
  await require("expo-router/testing-library").act(async () => mockNative.stop(reason));
  await untilTaskFinishes();
  await server.requests.at(-1)?.closed;
  expect(mockNative.told.at(-1)).toBe(result);
  expect(app.screen.queryAllByText(/^后台运行已中断/).length > 0).toBe(isError);
  expect(asked).toEqual([]);

  const restarted = await startApp();
  await restarted.layOut();
  restarted.screen.getByText("门外有人");
  expect(restarted.screen.queryAllByText(/后台执行已中断/).length > 0).toBe(isError);
});

test("a run outlives its activity, as when the app is swiped out of the recent ones", async () => {
  const app = await startChat(server);
  onAndroid(35);
  let goOn = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  server.reply({ text: "门外有人", holdUntil });
  await send(app, "写开头");
  await waitForText(app, "门外有人");
  await app.goToBackground();
  app.screen.unmount();
  goOn();
  await untilTaskFinishes();
  expect(mockNative.told).toEqual(["running", "saving", "completed"]);
});

test("a run that the module refuses goes on in the app, and the next one tries again", async () => {
  const app = await startChat(server);
  const asked = onAndroid(35);
  mockNative.refusesToStart = true;
  server.reply("雨下了一夜。", { text: "门外有人", cut: "hang" });
  await send(app, "写开头");
  await waitForText(app, "雨下了一夜。");
  await app.wait(3000);
  expect(mockNative.told.at(-1)).toBe("completed");

  mockNative.refusesToStart = false;
  await send(app, "接着写");
  await waitForText(app, "门外有人");
  expect(mockNative.activeRunId).not.toBeNull();
  expect(asked).toHaveLength(1);
  await require("expo-router/testing-library").act(async () => mockNative.stop("requested"));
  await untilTaskFinishes();
});
