import type { WebDavServer } from "../../../preview/webdav-server";
import { waitForText } from "./chat";
import type { startApp } from "./phone";

type App = Awaited<ReturnType<typeof startApp>>;

export async function openSyncScreen(app: App): Promise<void> {
  await app.press("打开导航");
  await app.press(/^双端同步/);
}

/** From the workspace to a finished first sync, by default in a new space. */
export async function syncForFirstTime(
  app: App,
  server: WebDavServer,
  space: string | RegExp = "建立新的写作空间",
): Promise<void> {
  await openSyncScreen(app);
  await app.press("其他 WebDAV");
  await app.type("WebDAV 服务器地址", server.endpoint);
  await app.type("网盘账号", server.username);
  await app.type("网盘应用密码", server.password);
  await app.press("连接并继续");
  await waitForText(app, "选择同步空间");
  await app.press(space);
  await waitForText(app, "同步空间已连接。");
  await app.press("预览首次同步");
  await waitForText(app, "确认并开始首次同步");
  await app.press("确认并开始首次同步");
  await waitForText(app, "本次操作已完成");
}
