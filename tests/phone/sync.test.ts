import { readdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { startWebDavServer, type WebDavServer } from "../../preview/webdav-server";
import { waitForText } from "./support/chat";
import { emptyPhoneForEachTest, startOtherPhone, storedTexts } from "./support/phone";
import { openSyncScreen, syncForFirstTime } from "./support/sync";
import { createWork, MANUSCRIPT, startWithWork } from "./support/works";

let server: WebDavServer;
let mockCameraAllowed = true;
jest.mock("expo/fetch", () => require("./support/native-fetch"));
jest.mock("expo-camera/build/ExpoCameraManager", () => ({
  __esModule: true,
  default: { requestCameraPermissionsAsync: async () => ({ granted: mockCameraAllowed }) },
}));

emptyPhoneForEachTest();
beforeEach(async () => {
  jest.useRealTimers();
  server = await startWebDavServer();
});
afterEach(() => server.close());

test("a work that was paused stays paused through a reconnection, and a check can be cancelled", async () => {
  const app = await startWithWork("短篇");
  await syncForFirstTime(app, server);
  expect(storedTexts().join()).not.toContain(server.password);
  expect(app.screen.getByRole("button", { name: "上传本机修改" }).props).toMatchObject({
    accessibilityState: { disabled: true },
  });
  await app.press("设备");
  await app.press("检查远端更新");
  await waitForText(app, /^(本次操作已完成|本机与已检查的远端一致)$/);
  app.screen.getByText("我的手机（本机）");
  await app.press("历史与恢复");

  // The form opens before the switch is saved.
  await app.press("同步范围");
  const { fireEvent } = require("expo-router/testing-library");
  fireEvent.press(app.screen.getByLabelText("全选创作空间"));
  await app.press("连接设置");
  await waitForText(app, "连接并继续"); // a spinner until the switch is saved
  await app.press("连接并继续");
  await waitForText(app, "选择同步空间");
  await app.press(/^我的写作空间，1 项 · 最近更新 \d{4}-\d\d-\d\d$/);
  await waitForText(app, "同步状态");
  await app.press("同步范围");
  await app.press(/^创作空间，已启用 0 \/ 1 项/);
  await waitForText(app, "已暂停同步");

  server.intercept(() => {}); // never answers
  await app.press("检查远端更新");
  await waitForText(app, "正在检查远端更新"); // only a poll tells this
  await app.press("取消");
  await waitForText(app, "已取消");
  await app.pressBack();
  expect(app.screen.queryByText("同步状态")).toBeNull();
});

test("a second phone joins by a scanned code, and is initialised from the first", async () => {
  let app = await startWithWork("长篇");
  await app.type(MANUSCRIPT, "雨下了一夜。");
  await syncForFirstTime(app, server);
  const [spaceId] = readdirSync(join(server.folder, "QuillmereSync/spaces"));
  const { endpoint, username, password } = server;
  const config = { provider: "webdav", endpoint, username, spaceId };
  const data = JSON.stringify({ schemaVersion: 1, kind: "quillmere.sync.join", config });

  app = await startOtherPhone();
  await createWork(app, "短篇", "只在这里");
  await openSyncScreen(app);
  mockCameraAllowed = false;
  await app.press("扫描电脑上的接入码");
  await waitForText(app, "未开启相机权限，可以继续手动配置。");
  mockCameraAllowed = true;
  await app.press("扫描电脑上的接入码");
  const { fireEvent } = require("expo-router/testing-library");
  const scan = (data: string) => {
    const camera = app.screen.UNSAFE_getByType(require("expo-camera").CameraView);
    fireEvent(camera, "barcodeScanned", { type: "qr", data });
  };
  scan(data.replace(endpoint, "https://dav.jianguоyun.com/dav/")); // with a Cyrillic letter
  await waitForText(app, /^密码和作品会发往 dav\.jiangu.*可能是仿冒的。$/);
  await app.press("扫描电脑上的接入码");
  scan(data);
  expect(app.screen.queryByTestId("qr-scanner")).toBeNull();
  await app.type("网盘应用密码", password);
  await app.press("连接并继续");
  await waitForText(app, "预览首次同步");
  await app.press("预览首次同步");
  await waitForText(app, "确认并开始首次同步");

  await app.press("初始化本机");
  await app.press("下载并预览远端数据");
  await waitForText(app, /^替换本机 1 项作品和资料，导入远端 1 项/);
  await app.press("清除本机数据并初始化");
  await app.press("清除并初始化");
  await waitForText(app, /^本机已初始化/);
  expect(storedTexts()).toContain("雨下了一夜。");
  expect(storedTexts().join()).not.toContain("只在这里");
});
