import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { startWebDavServer, type WebDavServer } from "../../preview/webdav-server";
import {
  CHAPTERS,
  chaptersWithLedger,
  ENDINGS,
  type Exchange,
  enableDrawTeam,
  FIRST_DRAFT,
  type Hands,
  HEROINE,
  handoff,
  installPublishedSkill,
  LAMP_OIL,
  NOVEL,
  POLISH,
  SKILL,
  serveDraw,
  USE_SKILL,
  WORLD,
} from "../support/apps/month";
import { followScript } from "../support/models/scripted";
import { type ModelServer, startModelServer } from "../support/models/server";
import { PASSWORD, publishedSkill } from "../support/servers/publications";
import { startChat, waitForText } from "./support/chat";
import { officialServiceForEachTest } from "./support/official-service";
import {
  emptyPhoneForEachTest,
  type startApp,
  startOtherPhone,
  storedTexts,
} from "./support/phone";
import { syncForFirstTime } from "./support/sync";
import { MANUSCRIPT } from "./support/works";

type App = Awaited<ReturnType<typeof startApp>>;

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();
const officialService = officialServiceForEachTest();

let model: ModelServer;
let webDav: WebDavServer;
beforeEach(async () => {
  model = await startModelServer({ apiKey: "sk-test" });
  webDav = await startWebDavServer();
});
afterEach(() => Promise.all([model.close(), webDav.close()]));

test("a novel is planned, written with a skill and a team, and reaches a second phone", async () => {
  let app = await startChat(model, "长篇", NOVEL);
  await ask(app, WORLD);
  await writeChapters(app);
  await installSkill(app);
  await drawEnding(app);
  await syncForFirstTime(app, webDav);

  app = await startOtherPhone();
  await syncForFirstTime(app, webDav, /^我的写作空间，/);
  const chapters = CHAPTERS.slice(0, 3).map(({ text }) => text);
  expect(storedTexts()).toEqual(
    expect.arrayContaining([...chapters, handoff(3), LAMP_OIL, HEROINE, SKILL]),
  );
  await app.press("返回");
  await app.layOut();
  await ask(app, USE_SKILL);
}, 600_000);

async function writeChapters(app: App): Promise<void> {
  await app.press("写作", "tab");
  await app.type(MANUSCRIPT, FIRST_DRAFT);
  await app.press("聊天", "tab");
  await ask(app, POLISH);
  await app.press("写作", "tab");
  expect(app.screen.getByLabelText(MANUSCRIPT).props.value).toBe(CHAPTERS[0]?.text);
  await app.press("聊天", "tab");
  await ask(app, chaptersWithLedger(1, 3));
}

async function installSkill(app: App): Promise<void> {
  const { accounts, skills } = officialService();
  skills.seed(accounts.add("ann", PASSWORD), publishedSkill("白描", SKILL));
  await app.press("打开导航");
  await app.press(/^技能广场/);
  await waitForText(app, "欢迎回来");
  await installPublishedSkill(handsOn(app));

  await app.press("打开导航");
  await app.press(`${NOVEL}更多操作`);
  await app.press("资料绑定", "menuitem");
  await app.press(/^技能库/, "tab");
  await app.press(/^文风写作，已选 0/, "tab");
  await app.press(/^我的技能库，/, "checkbox");
  await app.press("保存绑定");
  await app.pressBack();
  await app.pressBack();
}

async function drawEnding(app: App): Promise<void> {
  await app.navigate("/settings/agent-teams");
  await enableDrawTeam(handsOn(app));
  await app.pressBack();
  await app.press("选择智能体运行模式，当前为普通模式");
  await app.press(/^团队模式，允许/, "radio");

  serveDraw(model, "就用这一版收尾。");
  await send(app, "给第一卷抽几个不同的结尾。");
  await waitForText(app, "收尾 · 3 份候选");
  await app.press(/^候选 2，/, "tab");
  await app.press("采用候选 2");
  await waitForAnswer(app, "就用这一版收尾。");
  expect(model.requests.at(-1)?.body?.messages.at(-1)?.content).toContain(ENDINGS[1]);
}

function handsOn(app: App): Hands {
  return { press: app.press, type: app.type, see: (text) => waitForText(app, text) };
}

async function ask(app: App, { prompt, script, answer }: Exchange): Promise<void> {
  const rethrow = followScript(model, script, answer);
  await send(app, prompt);
  await waitForAnswer(app, answer);
  rethrow();
}

async function send(app: App, prompt: string): Promise<void> {
  await app.type("智能体消息", prompt);
  await app.press("发送消息");
}

async function waitForAnswer(app: App, answer: string): Promise<void> {
  await waitForText(app, answer);
  await app.wait(3000);
  app.screen.getByRole("button", { name: "发送消息" });
}
