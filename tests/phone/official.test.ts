import { expect, jest, test } from "@jest/globals";
import { FREE_MODEL_KEY } from "../../preview/official-service/public-data";
import { offeredModel } from "../support/models/offered";
import { waitForText } from "./support/chat";
import { officialServiceForEachTest } from "./support/official-service";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();
const officialService = officialServiceForEachTest();

test("the author's menu shows the announcements and the new version", async () => {
  officialService().publicData.alerts = {
    desketop: ["新版已发布", "周六维护"],
    appLatestVersion: "9.1.0",
    officialDocsUrl: "https://docs.example.com/start",
  };
  const app = await startApp();
  await app.press("打开导航");
  for (const [row, text] of [
    [/^公告/, "周六维护"],
    [/^版本更新/, "https://docs.example.com/start"],
  ] as const) {
    await app.press("作者，打开作者菜单");
    await app.layOut();
    await app.press(row);
    await waitForText(app, text);
    await app.pressBack();
  }
  app.screen.getByLabelText("有新的 App 发布版本");
});

test("a free model is switched on, and a site key gets more quota", async () => {
  const { publicData, site, faults } = officialService();
  publicData.freeModels = [offeredModel("a")];
  site.models = [offeredModel("b", { input: 2 })];
  const app = await startApp("/settings/free-models");
  await waitForText(app, "未启用");
  await app.press("启用 模型a", "switch");
  await waitForText(app, "已启用 · 默认");

  await app.navigate("/settings/site-models");
  await app.type("官方小站模型密钥", site.issueKey("sk-site-main", 100, 25));
  await app.press("添加密钥");
  await waitForText(app, "小站密钥已添加");
  await app.press("增加额度");
  await app.type("用于增加额度的来源密钥", site.issueKey("sk-site-more", 1000));
  const held = faults.next("POST", "/merge").hold();
  await app.press("确认转入并注销来源密钥");
  await app.pressBack();
  app.screen.getByRole("button", { name: "正在转入额度，请稍候" });
  held.release();
  await waitForText(app, "已使用 25 / 1,100");
  expect(storedTexts().join()).not.toMatch(new RegExp(`sk-site-(main|more)|${FREE_MODEL_KEY}`));
});
