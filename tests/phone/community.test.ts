import { expect, jest, test } from "@jest/globals";
import { required } from "../support/required";
import {
  PASSWORD,
  publishedGroup,
  publishedLibrary,
  publishedSkill,
  publishedTeam,
} from "../support/servers/publications";
import { waitForText } from "./support/chat";
import { chooseNext } from "./support/native-pickers";
import { officialServiceForEachTest } from "./support/official-service";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();
const officialService = officialServiceForEachTest();

type App = Awaited<ReturnType<typeof startApp>>;

async function signIn(app: App, username: string, shownAfter: string | RegExp): Promise<void> {
  await waitForText(app, "欢迎回来");
  await app.type("用户名", username);
  await app.type("密码", PASSWORD);
  await app.press("登录");
  await waitForText(app, shownAfter);
}

async function choose(app: App, select: string, option: string): Promise<void> {
  await app.press(select);
  await app.layOut();
  await app.press(option, "radio");
}

async function pressOnCard(app: App, title: string, name: string): Promise<void> {
  const { within } = require("expo-router/testing-library");
  await app.pressOn(within(app.screen.getByLabelText(title)).getByRole("button", { name }));
}

const typed = (app: App, label: string) => app.screen.getByLabelText(label).props.value;

test("a skill and a group are installed, an address is bound, and a group is shared", async () => {
  const service = officialService();
  const ann = service.accounts.add("ann", PASSWORD);
  const library = service.skills.seed(ann, publishedLibrary("节奏"));
  service.skills.seed(ann, publishedGroup("甲", [library]));
  service.skills.seed(ann, publishedSkill("白描"));
  const app = await startApp();
  await app.press("打开导航");
  await app.press(/^技能广场/);
  await signIn(app, "ann", "共 3 项内容");
  await app.press("筛选");

  await app.press("绑定邮箱");
  await app.type("邮箱", "ann@example.com");
  await app.press("发送验证码");
  await waitForText(app, /秒后重发/);
  await app.wait(61_000);
  expect(app.screen.getByText("发送验证码")).toBeTruthy();
  await app.type("邮箱验证码", service.accounts.emailCode("ann@example.com"));
  await app.press("验证并绑定");
  await waitForText(app, /^邮箱已验证$/);

  await pressOnCard(app, "白描", "下载");
  await waitForText(app, "下载技能");
  await app.press("创建并选择技能库");
  const held = service.faults.next("POST", "/download").hold();
  await app.press("确认下载");
  await app.pressBack(); // ignored while the install runs
  expect(app.screen.getByText("下载技能")).toBeTruthy();
  held.release();
  await waitForText(app, /^技能已安装/);
  expect(storedTexts()).toContain("白描的正文");

  await app.press("查看甲详情");
  await waitForText(app, "作者：ann");
  await app.press("节奏");
  await waitForText(app, "正文 0");
  await app.pressBack();
  await pressOnCard(app, "甲", "下载");
  await waitForText(app, "通用 · 1 条技能");
  await app.press("查看条目预览");
  await app.press("确认下载");
  await waitForText(app, /^技能已安装/);

  await app.press("发布内容");
  await choose(app, "发布内容类型", "技能组");
  await choose(app, "选择本地分享内容", "甲");
  await waitForText(app, "按分类顺序发布本地技能库");
  await app.type("发布标题", " ");
  await app.press("预览发布内容");
  await waitForText(app, /^请检查标题/);
  await app.type("发布标题", "乙");
  await choose(app, "选择本地分享内容", "甲");
  expect(typed(app, "发布标题")).toBe("乙");
  await app.press("预览发布内容");
  await app.press("1. 开场");
  await app.press("提交审核");
  await waitForText(app, "待审核 · 已启用");
  await pressOnCard(app, "乙", "修改");
  await waitForText(app, "保留当前远程分组成员");
});

test("an unsent team comes back after a lost login, but not for another user or after signing out", async () => {
  const service = officialService();
  service.accounts.add("ann", PASSWORD);
  service.teams.seed(service.accounts.add("bob", PASSWORD), publishedTeam("审稿团"));
  const app = await startApp("/settings/agent-team-plaza");
  await signIn(app, "ann", "共 1 个团队");
  await app.press("查看审稿团详情");
  await waitForText(app, "团队详情");
  await app.press("查看审稿的提示词");
  await app.pressBack();
  await app.press("安装审稿团");
  await waitForText(app, "已安装");

  const submitWithLostLogin = async () => {
    await choose(app, "本地团队", "审稿团");
    await app.type("团队简介", "写了很久");
    service.accounts.revokeTokens();
    await app.press("提交审核");
  };
  await app.press("发布团队");
  await submitWithLostLogin();
  await signIn(app, "ann", "将发布的成员");
  expect(typed(app, "团队简介")).toBe("写了很久");

  await submitWithLostLogin();
  await signIn(app, "bob", "共 1 个团队");
  await app.press("发布团队");
  expect(typed(app, "团队简介")).toBe("");

  await app.type("团队简介", "不要了");
  await app.press("退出登录");
  await waitForText(app, "登录");
  await signIn(app, "bob", "共 1 个团队");
  await app.press("发布团队");
  expect(typed(app, "团队简介")).toBe("");
  await app.press("我的发布");
  await waitForText(app, "更新版本");
  await app.press("删除发布审稿团");
  await waitForText(app, "删除「审稿团」？");
});

test("a pull refreshes the list, and a sign-out that the key store refused is tried again", async () => {
  const service = officialService();
  const ann = service.accounts.add("ann", PASSWORD);
  const app = await startApp("/marketplace");
  await signIn(app, "ann", "共 0 项内容");
  const { act } = require("expo-router/testing-library");
  const pullControl = () => app.screen.UNSAFE_getByType(require("react-native").RefreshControl);
  service.skills.seed(ann, publishedSkill("白描"));
  await act(async () => pullControl().props.onRefresh());
  expect(pullControl().props.refreshing).toBe(true);
  await waitForText(app, "共 1 项内容");
  expect(pullControl().props.refreshing).toBe(false);

  const keyStore = require("expo-secure-store/build/ExpoSecureStore").default;
  jest.spyOn(keyStore, "deleteValueWithKeyAsync").mockRejectedValueOnce(new Error("Locked."));
  await app.press("退出登录");
  await waitForText(app, "系统登录凭据尚未清除，请重试退出。");
  await app.press("重试退出登录");
  await waitForText(app, "欢迎回来");
  await waitForText(await startApp("/marketplace"), "欢迎回来");
});

test("feedback is sent with a picture, and its draft outlasts a refusal and the history", async () => {
  const service = officialService();
  service.accounts.add("ann", PASSWORD);
  const app = await startApp("/settings/feedback");
  await signIn(app, "ann", "我的反馈");
  const submit = () => app.pressOn(required(app.screen.getAllByText("提交反馈").at(-1)));
  await app.press("其他");
  await app.type("反馈内容", "打不开");
  chooseNext({ "screen.png": { mimeType: "image/png", width: 4000, height: 3000 } });
  await app.press("选择图片");
  await waitForText(app, "移除截图 1");
  service.faults.next("POST", "/feedback").refuse(500);
  await submit();
  await waitForText(app, /尚未确认/);
  await app.press("我的反馈");
  await waitForText(app, "还没有提交过反馈。");
  await app.press("提交反馈");
  await submit();
  await waitForText(app, "其他 · 待处理");
  await app.press("查看截图（1）");
  await waitForText(app, "收起截图");
  expect(service.feedback.all).toMatchObject([{ tag: "", content: "打不开" }]);
});
