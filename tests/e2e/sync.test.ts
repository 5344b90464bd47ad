/*
 * Drives the sync screen of the app in a real browser, with two devices that meet at one WebDAV
 * server. A Device pairs a page with that server, so that its steps can wait both for the screen
 * and for the requests that the screen sends. The first test is one long story: its helpers run in
 * a fixed order, and each starts from the texts, space and works that the earlier ones left
 * behind. The second test slows the server down while the author types, and checks that neither
 * the typed text nor the synced change is lost.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { buildSite } from "../../preview/build";
import { startPreviewHost } from "../../preview/host";
import { startWebDavServer, type WebDavServer } from "../../preview/webdav-server";
import { expectAccessible } from "../support/browser/accessibility";
import {
  button,
  createWork,
  doubleTapInto,
  expectToast,
  field,
  manuscript,
  menuItem,
  openDocument,
  showPage,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import { addModel, messageList, sendPrompt, waitForRunEnd } from "../support/browser/chat";
import { fakeCameraForTests } from "../support/browser/fake-camera";
import { browserForTests } from "../support/browser/pages";
import { startModelServer } from "../support/models/server";

/**
 * The camera comes first because the browser takes its launch arguments.
 */
const camera = fakeCameraForTests();
const browser = browserForTests(camera.chromiumArgs);

const WORK = "雨夜来客";
const MOVED = "https://moved.example";
/**
 * Both texts fit a sync of exactly one item. The first syncs move two items, so they spell out
 * their own toasts.
 */
const UPLOADED = "成功：已上传 1 项，已下载 0 项";
const DOWNLOADED = "成功：已上传 0 项，已下载 1 项";

/**
 * Looks only inside the sync dialog, so the same words elsewhere on the page can't satisfy it. One
 * match is enough when the text occurs several times.
 */
const expectText = (page: Page, text: string | RegExp) =>
  page.getByRole("dialog", { name: "双端同步" }).getByText(text).first().waitFor();
/**
 * Polls until the whole text is equal, because the editor may take in a synced text a little after
 * the step that brought it.
 */
const expectManuscript = (page: Page, text: string) =>
  expect.poll(() => manuscript(page).inputValue()).toBe(text);

/** A browser profile, and the author who works its sync screen. */
class Device {
  private constructor(
    readonly page: Page,
    private readonly server: WebDavServer,
  ) {}

  /**
   * The color scheme is set before the app loads, so its first rendering has it already. Nothing
   * but the server links two devices.
   */
  static async start(server: WebDavServer, app: string, colorScheme: "light" | "dark") {
    const page = await (await browser.newDevice({ width: 360, height: 740 })).newPage();
    await page.emulateMedia({ colorScheme });
    await page.goto(app);
    return new Device(page, server);
  }

  /**
   * Without a toast it returns right after the click, and the caller must check the outcome
   * itself.
   */
  async press(name: string | RegExp, toast?: string | RegExp): Promise<void> {
    await button(this.page, name).click();
    if (toast) await expectToast(this.page, toast);
  }

  async openScreen(): Promise<void> {
    await this.press("打开导航");
    await this.press(/^双端同步/);
  }

  /** Opens the screen, waits for its check of the remote, and closes it after the steps. */
  async onScreen(steps: () => Promise<unknown>): Promise<void> {
    // Counted before the screen opens. Taken later, the count could already hold the request of
    // the screen's own check, and the poll below would wait for one more that may not come.
    const before = this.server.requests.length;
    await this.openScreen();
    await expect.poll(() => this.server.requests.length).toBeGreaterThan(before);
    // The new request shows only that the check has begun. A trial click waits until the button
    // can be pressed, but doesn't press it.
    await button(this.page, "检查远端更新").click({ trial: true });
    await steps();
    await this.press("返回");
  }

  /**
   * The number in the button's label is part of the check: exactly one change must be pending, or
   * the press finds no button.
   */
  upload = () => this.onScreen(() => this.press("上传本机修改（1）", UPLOADED));
  download = () => this.onScreen(() => this.press("下载远端更新（1）", DOWNLOADED));

  async connect(deviceName: string, password: string): Promise<void> {
    await this.page.getByLabel("网盘应用密码").fill(password);
    // The visibility is read at once, without waiting, which is enough because filling in the
    // password has already waited for the form. A second attempt, as after a wrong password, finds
    // the field open and skips the press.
    if (!(await field(this.page, "设备名称").isVisible())) await this.press("高级设置");
    await field(this.page, "设备名称").fill(deviceName);
    await this.press("连接并继续");
  }

  /**
   * Expects that no conversation is enabled yet, and ends on the tab with the upload and download
   * buttons, where the callers go on.
   */
  async enableConversations(): Promise<void> {
    await this.press("同步范围");
    await this.press(/^对话记录，已启用 0/);
    await this.page.getByRole("switch", { name: `同步 ${WORK}` }).click();
    await expectAccessible(this.page);
    await this.press("待同步"); // leaving the tab saves at once
  }
}

/** Like that of the desktop edition for the only space on the server, but under a false name. */
function joinCode({ endpoint, username, folder }: WebDavServer, spaceId?: string): string {
  // Takes the first folder as the space, so a space must have been created on the server before. A
  // given id, such as "missing", takes the place of the stored one.
  const [stored] = readdirSync(join(folder, "QuillmereSync/spaces"));
  const config = { provider: "jianguoyun", endpoint, username, spaceId: spaceId ?? stored };
  return JSON.stringify({ schemaVersion: 1, kind: "quillmere.sync.join", config });
}

test("two devices keep a work, its conversation and a model in step", {
  timeout: 400_000,
}, async () => {
  const server = await startWebDavServer();
  const model = await startModelServer({ apiKey: "sk-test" });
  const host = await startPreviewHost(await buildSite(), 0); // only its relay trusts the server
  onTestFinished(async () => void (await Promise.all([server, model, host].map((s) => s.close()))));
  // One device is light and the other dark, so the accessibility checks along the way meet both
  // schemes.
  const a = await Device.start(server, host.address, "light");
  const b = await Device.start(server, host.address, "dark");
  await createWork(a.page, "短篇", WORK);
  // The work and this model are the two items of the first upload. The second device never adds a
  // model by hand.
  await addModel(a.page, "主力", model.baseUrl, host.address);
  await showPage(a.page, "写作");
  await openDocument(a.page, "人物"); // the first document, which a device opens after a download
  await manuscript(a.page).fill("一\n二\n三\n四\n");

  // The order matters: the first helper creates the space whose id the second reads from the
  // server's folder, and the later ones edit the manuscript as their predecessor left it.
  await connectByHand(a, server);
  await joinByCode(b, server);
  await changeBothWays(a, b);
  await mergeLines(a, b);
  await adoptAndRestore(a, b);
  await confirmDeletion(a, b);

  // The second device asks the model with the key that it was sent, and only messages change.
  await showPage(b.page, "聊天");
  model.reply("让雨先停。");
  await sendPrompt(b.page, "结尾怎么写？");
  await messageList(b.page).getByText("让雨先停。").waitFor();
  // The answer can be on the screen before its run is over, so the sync waits for the end of the
  // run.
  await waitForRunEnd(b.page);
  await b.onScreen(async () => {
    await b.enableConversations();
    await b.press("上传本机修改", /^成功：/);
  });
  await a.onScreen(async () => {
    // Each device enables conversations for itself: this one must still show none enabled,
    // although the other has just switched them on and uploaded.
    await a.enableConversations();
    await a.press("下载远端更新", /^成功：/);
  });
  await showPage(a.page, "聊天");
  await a.press("历史对话"); // each device's chats are its own
  await a.press("打开对话：结尾怎么写？");
  await messageList(a.page).getByText("让雨先停。").waitFor();

  await initialize(b);
});

test("what the author types while a slow sync runs is all there", {
  timeout: 300_000,
}, async () => {
  const server = await startWebDavServer();
  const host = await startPreviewHost(await buildSite(), 0);
  onTestFinished(async () => void (await Promise.all([server, host].map((s) => s.close()))));
  const a = await Device.start(server, host.address, "light");
  const b = await Device.start(server, host.address, "light");
  await createWork(a.page, "短篇", WORK);
  // One after the other, not at once: the first device has to create the space that the second
  // then joins, with the work in it.
  for (const device of [a, b]) await joinSpace(device, server);
  for (const { page } of [a, b]) await showPage(page, "写作");
  await openDocument(a.page, "人物"); // which the other device has opened

  // Twelve characters twelve times, 144 in all, so that the typing goes on while the slowed
  // requests are served.
  const typed = "等了一个晚上，雨还在下。".repeat(12);
  const typeDuringDownload = async () => {
    const before = await manuscript(b.page).inputValue();
    await b.openScreen();
    // Waits until the download is offered before the server is slowed, so the check of the remote
    // still runs at full speed.
    await button(b.page, "下载远端更新（1）").click({ trial: true });
    // Holds every request for 300 ms before it is served, until the handler is taken away again
    // below.
    server.intercept((_request, _response, serve) => void setTimeout(serve, 300));
    await b.press("下载远端更新（1）");
    // Leaves the screen without waiting for a toast, so that the sync is still under way when the
    // typing starts.
    await b.press("返回");
    await write(b.page, typed, 60);
    server.intercept(null);
    // The text from before plus all that was typed: the download may neither replace the open text
    // nor swallow a character.
    await expectManuscript(b.page, before + typed);
  };
  await manuscript(a.page).fill("一\n二\n三\n");
  await a.upload();
  await b.download();
  await manuscript(a.page).fill("甲\n二\n三\n");
  await a.upload();
  await typeDuringDownload();
  // The first line was changed on one device and the end on the other, so the merge takes 甲 from
  // the first and the typed text from the second.
  await b.onScreen(() => b.press("合并两端修改（1）", /^成功：/));
  await expectManuscript(b.page, `甲\n二\n三\n${typed}`);

  // The typing device moves to a new work that it doesn't upload. In the second round the download
  // therefore brings a change to another work than the one being typed in.
  await createWork(b.page, "短篇", "渡口");
  await a.download();
  await manuscript(a.page).fill("乙");
  await a.upload();
  await typeDuringDownload();
});

/** Joins the only space on the server, or creates it, and syncs. */
async function joinSpace(device: Device, server: WebDavServer): Promise<void> {
  const { page } = device;
  await device.openScreen();
  await device.press("其他 WebDAV");
  await field(page, "WebDAV 服务器地址").fill(server.endpoint);
  await field(page, "网盘账号").fill(server.username);
  await device.connect("手机", server.password);
  // One pattern serves both calls: the first device is offered a new space, the second the space
  // that now exists.
  await button(page, /^(建立新的写作空间|我的写作空间，.*)$/)
    .first()
    .click();
  await device.press("预览首次同步");
  await device.press("确认并开始首次同步", /^成功：/);
  await device.press("返回");
}

async function connectByHand(a: Device, server: WebDavServer): Promise<void> {
  await a.openScreen();
  // Pressed with the form still empty, which must be refused with a message.
  await a.press("连接并继续", "错误：请填写有效的 HTTPS 地址、账号和同步目录。");
  await a.press("其他 WebDAV");
  await field(a.page, "WebDAV 服务器地址").fill(server.endpoint);
  await field(a.page, "网盘账号").fill(server.username);
  await a.connect("书房", "wrong");
  await expectToast(a.page, "错误：网盘账号或应用密码不正确。");
  await expectAccessible(a.page);
  await a.connect("书房", server.password);
  await a.press("建立新的写作空间", "成功：同步空间已连接。");
  // The second tap must not land on the confirming button that takes this one's place: the sync
  // still has to be unconfirmed when that button is pressed below.
  await doubleTapInto(button(a.page, "预览首次同步"), "确认并开始首次同步");
  await expectToast(a.page, "提醒：确认首次同步内容");
  await a.press("查看全部 2 项");
  await expectAccessible(a.page);
  await a.press("确认并开始首次同步", "成功：已上传 2 项，已下载 0 项");
  await a.press("返回");
}

async function joinByCode(b: Device, server: WebDavServer): Promise<void> {
  const scan = (text: string, toast: string) => {
    // The code has to be in the camera's picture before the scan starts.
    camera.showQrCode(text);
    return b.press("扫描电脑上的接入码", toast);
  };
  const TAKEN = "成功：配置已带入，请核对服务器地址和账号并填写应用密码。";
  await b.page.context().grantPermissions(["camera"]);
  // The route stays for the rest of the test, so later requests of this page, such as those to the
  // model, must also go to the app's own host name.
  await b.page.route(
    ({ hostname }) => hostname !== new URL(b.page.url()).hostname,
    (route) => route.abort(), // the decoder must not come from a CDN
  );
  await b.openScreen();
  await scan("https://example.com", "错误：这不是有效的 Quillmere 同步接入码。");
  // A code of the right form is taken over even if its space doesn't exist. That comes out only on
  // connecting, after which a second scan must put it right.
  await scan(joinCode(server, "missing"), TAKEN);
  expect(await field(b.page, "WebDAV 服务器地址").inputValue()).toBe(server.endpoint);
  await expectText(
    b.page,
    `密码和作品会发往 ${new URL(server.endpoint).hostname}，请核对这是不是你的网盘。`,
  );
  await b.connect("手机", server.password);
  await expectToast(b.page, "错误：接入码中的同步空间不存在，请在电脑上重新生成。");
  await scan(joinCode(server), TAKEN);
  await b.connect("手机", server.password);
  await b.press("预览首次同步");
  await expectText(b.page, /^本机 0 项，网盘 2 项/);
  await b.press("确认并开始首次同步", "成功：已上传 0 项，已下载 2 项");
  await b.press("返回");
  await showPage(b.page, "写作");
  // No document is opened by hand here: the device must show the first one of the downloaded work
  // by itself.
  await expectManuscript(b.page, "一\n二\n三\n四\n");
}

async function changeBothWays(a: Device, b: Device): Promise<void> {
  // The second row builds on the first: one device adds 五, the other receives it and adds 六. Both
  // then hold the six lines from which the merge starts.
  for (const [from, to, text] of [
    [a, b, "一\n二\n三\n四\n五\n"],
    [b, a, "一\n二\n三\n四\n五\n六\n"],
  ] as const) {
    await manuscript(from.page).fill(text);
    await from.upload();
    await to.download();
    await expectManuscript(to.page, text);
  }
}

async function mergeLines(a: Device, b: Device): Promise<void> {
  await manuscript(a.page).fill("甲\n二\n三\n四\n五\n六\n");
  // Both edits are made before either device syncs, so they share the same base: one changes line
  // one, the other line six.
  await manuscript(b.page).fill("一\n二\n三\n四\n五\n乙\n");
  await a.upload();
  await b.onScreen(async () => {
    await expectAccessible(b.page);
    await b.press("合并两端修改（1）", /^成功：/);
  });
  // Merging has uploaded its result as well, since there is one item to download without a
  // separate upload.
  await a.download();
  for (const { page } of [a, b]) await expectManuscript(page, "甲\n二\n三\n四\n五\n乙\n");
}

async function adoptAndRestore(a: Device, b: Device): Promise<void> {
  // Both devices replace the whole text, so no line is left by which a merge could tell the two
  // versions apart. The app has to ask.
  await manuscript(a.page).fill("书房的结尾");
  await manuscript(b.page).fill("手机的结尾");
  await b.upload();
  await a.onScreen(async () => {
    await a.press("合并两端修改（1）", /^提醒：.*1 项未完成/);
    await expectText(a.page, "两端修改需要确认，其他作品将继续同步。");
    await expectText(a.page, "涉及文件：人物设计");
    await expectAccessible(a.page);
    await a.press(`${WORK}：采用远端`, DOWNLOADED);
  });
  await expectManuscript(a.page, "手机的结尾");

  await a.onScreen(async () => {
    await a.press("历史与恢复");
    await expectAccessible(a.page);
    // Earlier downloads may have left such versions too. The first must be the one just replaced,
    // because its text is expected on both devices at the end.
    const replaced = a.page.getByRole("group", { name: `${WORK}，同步前的版本` }).first();
    await replaced.getByRole("button").click();
    await a.press("恢复");
    // A restored version counts as a change on this device, so it has to be uploaded like one.
    await a.press("上传本机修改（1）", UPLOADED);
  });
  await b.download();
  for (const { page } of [a, b]) await expectManuscript(page, "书房的结尾");
}

async function confirmDeletion(a: Device, b: Device): Promise<void> {
  await createWork(a.page, "剧本", "废稿");
  await a.upload();
  await b.download();
  await a.press("打开导航");
  await a.press("废稿更多操作");
  await menuItem(a.page, "删除作品").click();
  await a.press("永久删除", "成功：“废稿”已删除。");
  await button(a.page, "关闭导航").last().click();
  // The next step opens the navigation again, so nothing may still lie over the page.
  await waitForNoOverlay(a.page);
  await a.onScreen(async () => {
    await expectText(a.page, "本机已删除此项，上传会同步删除。");
    await a.press("上传本机修改（1）", UPLOADED);
  });
  await b.onScreen(async () => {
    // A deletion isn't carried out by the download alone: the item stays unfinished until the
    // author adopts the remote side.
    await b.press("下载远端更新（1）", /^提醒：.*1 项未完成/);
    await expectText(b.page, "远端版本已删除此项，采用远端会同步删除；采用本地会保留并上传。");
    await b.press("废稿：采用远端", /^成功：/);
    await b.press("同步范围");
    // One of one: the deleted work is gone from the scope too, and only the first work remains.
    await button(b.page, /^创作空间，已启用 1 \/ 1 项/).waitFor();
    await b.press("设备");
    await expectText(b.page, "手机（本机）");
    await b.press("同步记录与设备接收情况");
    await expectAccessible(b.page);
  });
}

async function moveModel(device: Device): Promise<void> {
  const { page } = device;
  // Kept before leaving, because the way back is a fresh load of the same address.
  const app = page.url();
  await page.goto(new URL("/settings/model", app).href);
  await device.press("DeepSeek，1 个模型");
  await device.press("编辑模型 主力");
  await field(page, "API 地址").fill(MOVED);
  await field(page, "API Key").fill("sk-moved");
  await device.press("应用到配置", "成功：模型配置已安全保存。");
  await page.goto(app);
}

/**
 * Gives the device a work and a model address that it never uploads, then resets it to the remote
 * data. The work must vanish, but the changed address must survive.
 */
async function initialize(b: Device): Promise<void> {
  await createWork(b.page, "短篇", "只在手机");
  await moveModel(b);
  await b.onScreen(async () => {
    await b.press("初始化本机");
    await b.press("下载并预览远端数据");
    await b.press("清除本机数据并初始化");
    await expectAccessible(b.page);
    // Cancelling must leave the reset on offer, as the same button is pressed again right after.
    await b.press("取消");
    await expectAccessible(b.page);
    await b.press("清除本机数据并初始化");
    await b.press("清除并初始化", /^成功：本机已初始化，已与“书房”本次上传的 1 项内容一致/);
  });
  // A reload shows that the reset reached the storage and not just the open page.
  await b.page.reload();
  await showPage(b.page, "写作");
  await expectManuscript(b.page, "书房的结尾");
  await b.press("打开导航");
  await b.page.getByTestId("drawer-works").getByText(WORK).first().waitFor();
  // A count doesn't wait, so it is taken after the list has shown the remaining work. On a list
  // still loading, zero would prove nothing.
  expect(await b.page.getByText("只在手机").count()).toBe(0);
  await b.page.goto(new URL("/settings/model", b.page.url()).href);
  await b.press("DeepSeek，1 个模型");
  await b.press("编辑模型 主力");
  expect(await field(b.page, "API 地址").inputValue()).toBe(MOVED); // as it was changed here
}
