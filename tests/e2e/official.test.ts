import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { FREE_MODEL_KEY } from "../../preview/official-service/public-data";
import { expectAccessible } from "../support/browser/accessibility";
import { button, createWork, expectToast, toggle } from "../support/browser/author";
import { messageList, sendPrompt, waitForRunEnd } from "../support/browser/chat";
import { startOfficialHost } from "../support/browser/official-host";
import { browserForTests } from "../support/browser/pages";
import { offeredModel } from "../support/models/offered";

const browser = browserForTests();

const text = (page: Page, shown: string | RegExp) => page.getByText(shown, { exact: true });

async function start() {
  // A phone-sized device for each test, with its own storage.
  const page = await (await browser.newDevice({ width: 360, height: 740 })).newPage();
  const logged: string[] = [];
  // Listening starts before the first page is loaded, so messages from the start of the app are
  // caught too.
  page.on("console", (message) => logged.push(message.text()));
  return { page, logged, ...(await startOfficialHost()) };
}

async function openFromMenu(page: Page, row: string | RegExp): Promise<void> {
  await button(page, "作者，打开作者菜单").click();
  await button(page, row).click();
}

/** All that the browser keeps for the app, as one text. */
async function storedText(page: Page): Promise<string> {
  // IndexedDB is left out of the storage state unless it is asked for. Without the option the
  // searches for keys would pass over that database.
  return JSON.stringify(await page.context().storageState({ indexedDB: true }));
}

test("the drawer tells of a new version and shows the announcements, also once it is offline", async () => {
  const { page, service, app } = await start();
  // Three announcements, so the list is numbered up to 03. The version comes with a leading v and
  // is shown without it, as 9.1.0.
  service.publicData.alerts = {
    desketop: ["新版已发布", "周六维护两小时", "欢迎反馈"],
    appLatestVersion: "v9.1.0",
    officialDocsUrl: "https://docs.example.com/quillmere",
  };
  await page.goto(app);
  await button(page, "打开导航").click();
  await page.getByRole("img", { name: "有新的 App 发布版本" }).waitFor();
  await button(page, "作者，打开作者菜单").click();
  await button(page, "公告").waitFor();
  await expectAccessible(page);
  // The name of the row starts with its label and ends with the notice, so a match proves that the
  // new version is announced on the row itself.
  await button(page, /^版本更新.*有新的 App 发布版本$/).click();
  await text(page, "9.1.0").waitFor();
  await expectAccessible(page);
  await button(page, "关闭").click();

  await openFromMenu(page, "公告");
  await text(page, "03").waitFor();
  // From here on requests fail. The refresh has to report that and still keep the announcements of
  // the last success, marked as such.
  service.faults.offline = true;
  await button(page, "刷新公告").click();
  await expectToast(page, "错误：读取官方公告失败，请稍后重试。");
  await text(page, "当前显示上次成功获取的信息。").waitFor();
  await text(page, "新版已发布").waitFor();
  await expectAccessible(page);
  await button(page, "关闭").click();

  await openFromMenu(page, "反馈");
  await page.waitForURL("**/settings/feedback");
  await page.getByRole("heading", { name: /反馈/ }).first().click(); // nothing covers it
});

test("a free model is switched on, used and retired", async () => {
  const { page, logged, service, app } = await start();
  service.publicData.freeModels = [offeredModel("a"), offeredModel("b")];
  await page.goto(`${app}/settings`);
  await button(page, "免费模型，0 个已启用").click();
  await toggle(page, "启用 模型a").click();
  await expectToast(page, "成功：模型已启用。");
  await toggle(page, "启用 模型b").click();
  await button(page, "测试 模型b 连接").click();
  await expectToast(page, "成功：连接成功，模型返回了有效响应。");

  await page.goto(app);
  await createWork(page, "短篇", "雨夜来客");
  // Both models are switched on by now, and the first one answers.
  await sendPrompt(page, "你是谁？");
  await messageList(page).getByText("我是a。").waitFor();
  await waitForRunEnd(page);

  // The offer no longer holds a, which was switched on and used, and gains c. The app has to
  // notice this when the list is opened.
  service.publicData.freeModels = [offeredModel("b"), offeredModel("c", { status: 1 })];
  await page.goto(`${app}/settings/free-models`);
  await page.getByRole("group", { name: "模型a" }).getByText("已下架").waitFor();
  // Of the two models that were switched on, b alone still counts as enabled. The retired a keeps
  // its group with a mark.
  await text(page, "2 个模型 · 1 个已启用").waitFor();
  await expectAccessible(page);
  await page.goto(app);
  // No other model is chosen by hand: the chat has to move on to b by itself.
  await sendPrompt(page, "现在呢？");
  await messageList(page).getByText("我是b。").waitFor();

  await page.goto(`${app}/settings/usage`);
  // What was used stays in the statistics under its name, although the model is retired.
  await page.getByText("模型a").first().waitFor();
  const kept = (await storedText(page)) + logged.join();
  // This proves that the search text really holds the stored models. Without it, the two checks
  // for secrets would also pass on an empty text.
  expect(kept).toContain("quillmere-free-a");
  for (const secret of [FREE_MODEL_KEY, service.settings.publicDataToken]) {
    expect(kept).not.toContain(secret);
  }
}, 120_000);

test("a site key shows its quota, and a transfer whose answer is lost is not repeated", async () => {
  const { page, logged, service, app } = await start();
  // No price for cached input is given, which the row shows as a dash.
  service.site.models = [offeredModel("a", { input: 2, output: 8 })];
  // A quota of 100 with 25 used, hence 25.0% on the progress bar.
  service.site.issueKey("sk-site-main", 100, 25);
  // Issues a source key with the given amount and transfers it. The double click is deliberate: a
  // transfer uses up the source key, so two clicks must send one request.
  const merge = async (key: string, amount: number) => {
    await button(page, "增加额度").click();
    await page.getByLabel("用于增加额度的来源密钥").fill(service.site.issueKey(key, amount));
    await expectAccessible(page);
    await button(page, "确认转入并注销来源密钥").dblclick();
  };
  await page.goto(`${app}/settings/site-models`);
  await page.getByLabel("官方小站模型密钥").fill("sk-site-main");
  await button(page, "添加密钥").click();
  await expectToast(page, "成功：小站密钥已保存，模型列表已更新。");
  await text(page, "输入 2 / 输出 8 / 缓存 —（每百万 Token）").waitFor();
  await button(page, "查询额度").click();
  expect(
    await page.getByRole("progressbar", { name: /^小站/ }).getAttribute("aria-valuetext"),
  ).toBe("25.0%");
  await expectAccessible(page);

  // The service carries out the transfer but its answer is cut off, so the app can't know the
  // outcome. The quota of 1,100 further down shows that the amount did arrive.
  service.faults.next("POST", "/merge").cutOff();
  await merge("sk-site-lost", 1000);
  await expectToast(page, "错误：未能确认额度转入结果，请先查询当前额度再操作。");
  await button(page, "取消").click();
  // Until the next query neither figure is certain, so both are blanked instead of showing the old
  // ones.
  await text(page, "已使用 — / —").waitFor();
  // One request after a double click and a lost answer: it was neither sent twice nor tried again.
  expect(service.requests.filter(({ method }) => method === "POST")).toHaveLength(1);
  await button(page, "查询额度").click();
  await text(page, "已使用 25 / 1,100").waitFor();
  // The limit grows to 1,100.5, and less the 25 used this leaves 1,075.5. Half a unit checks that
  // fractions aren't rounded away.
  await merge("sk-site-more", 0.5);
  await expectToast(page, "成功：已转入 ¥0.50，来源密钥已注销。");
  await text(page, "1,075.5").waitFor();
  // The prefix is shared by the main key and both source keys, so one search covers the three.
  expect((await storedText(page)) + logged.join()).not.toContain("sk-site-");

  await button(page, "移除密钥").click();
  await button(page, "移除").click();
  await text(page, "添加模型密钥后，小站提供的模型会在这里出现。").waitFor();
});

test("without the build's settings each page says so, and the drawer opens in silence", async () => {
  const page = await (await browser.newDevice()).newPage();
  for (const route of ["free-models", "site-models"]) {
    await page.goto(`${inject("app")}/settings/${route}`);
    await text(page, "当前环境未配置官方模型服务。").waitFor();
    expect(await button(page, "刷新列表").isDisabled()).toBe(true);
    await expectAccessible(page);
  }
  await page.goto(inject("app"));
  await button(page, "打开导航").click();
  await button(page, "作者，打开作者菜单").click();
  // Opening the drawer must not complain of the missing service. The error belongs to the click on
  // the version row, where the author asks for it.
  expect(await page.getByRole("alert", { name: /^错误/ }).allTextContents()).toEqual([]);
  await button(page, "版本更新").click();
  await expectToast(page, "错误：读取官方公告失败，请稍后重试。");
  await text(page, "暂未公布").first().waitFor();
});
