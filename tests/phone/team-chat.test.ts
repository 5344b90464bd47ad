import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { emptyPhoneForEachTest } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer({});
});
afterEach(() => server.close());

const state = () => require("@/application/running-app").runningApp.getState();

test("in team mode a draw is adopted and another rejected, and the cards open", async () => {
  const app = await startChat(server);
  await app.navigate("/settings/agent-teams");
  await app.press("配置短篇智能体团队");
  await app.press("添加子智能体");
  await app.type("成员名称", "起名");
  await app.type("调用说明", "需要名字时");
  await app.type("成员系统提示词", "你来起名。");
  await app.press("子智能体运行模式：纯净·无工具", "radio");
  await app.press("抽卡模式", "switch");
  await app.press("增加抽卡次数");
  await app.press("保存成员");
  await app.press("返回团队列表");
  await app.press("短篇智能体团队启用状态", "switch");
  await app.pressBack();
  await app.press("选择智能体运行模式，当前为普通模式");
  await app.press(/^团队模式，允许/, "radio");

  const [member] = require("@/domain/teams/catalog").availableTeamMembers(
    state().agentTeamCatalog,
    "short",
  );
  expect(app.screen.getByLabelText("智能体消息").props.placeholder).toContain("# 指派团队成员");

  const task = (text: string, ...depends_on: string[]) => ({
    subagent_id: member.id,
    task: text,
    depends_on,
  });
  const tasks = [task("主角"), task("配角", "t1"), task("合并", "t2")];
  const candidates = (text: string) => Array(4).fill({ thinking: "想一想", text });
  server.reply({ toolCalls: [{ name: "spawn_subagent", arguments: { tasks } }], chunkSize: 500 });
  server.reply(...candidates("林雨"), ...candidates("张三"), "都办完了。");
  const prompt = () => app.screen.getByLabelText("智能体消息");
  const { fireEvent } = require("expo-router/testing-library");
  await app.layOut();
  fireEvent(prompt(), "layout", { nativeEvent: { layout: { height: 120 } } }); // room for the menu
  fireEvent(prompt(), "focus");
  await app.type("智能体消息", "#没有");
  app.screen.getByText("没有匹配的条目，试试其他名称");
  await app.type("智能体消息", "#起");
  await app.press("指派成员：起名");
  expect(prompt().props.value).toBe("#起名 ");
  expect(app.screen.queryByLabelText("指派团队成员")).toBeNull();
  await app.type("智能体消息", "#起名 起两个名字");
  await app.press("发送消息");
  await waitForText(app, "起名 · t1 · 4 份候选");
  app.screen.getByText("3 个子任务 · 1 个运行中 · 2 个排队");
  await app.press("展开本次任务");
  await app.press(/^候选 2，2 字/, "tab");
  await app.type("给主智能体的附言", "更冷一点");
  await app.press("采用候选 2");
  await waitForText(app, "起名 · t2 · 4 份候选");
  expect(app.screen.getByLabelText("给主智能体的附言").props.value).toBe("");
  await app.press("都不采用");
  await waitForText(app, /^都办完了/);
  await waitForText(app, /^已处理/);
  await app.wait(3000);

  await app.press(/展开运行过程$/);
  app.screen.getByLabelText(/^t2 起名 · 抽卡×4 · 未采用/);
  await app.press(/^t3 起名 · 已跳过/);
  await app.press(/^t1 起名 · 抽卡×4 · 已采用候选 2/);
  app.screen.getByText("附言：更冷一点");
  await app.press(/^候选 2 起名 · 已完成，已采用/);
  app.screen.getByText("交接摘要");
});
