import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { chooseNext } from "./support/native-pickers";
import { receivedFiles } from "./support/native-sharing";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";

let model: ModelServer;
jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();
beforeEach(async () => {
  model = await startModelServer({});
});
afterEach(() => model.close());

async function addSkill(): Promise<void> {
  const state = require("@/application/running-app").runningApp.getState;
  const library = { domain: "skill", title: "文风", libraryType: "short", skillKind: "style" };
  await state().createCatalogLibrary(library);
  const libraryId = state().catalogLibraries.skills[0].id;
  const entry = { domain: "skill", libraryId, title: "对话", stageId: "draft" };
  await state().createCatalogEntry({ ...entry, content: "少用副词。" });
}

test("a member is drafted from a skill, and stored only when it is saved", async () => {
  const app = await startChat(model);
  await require("expo-router/testing-library").act(addSkill);
  await app.press("打开导航");
  await app.press(/^智能体团队/);
  await app.press("配置短篇智能体团队");
  await app.press("从技能生成子智能体");
  await app.press("文风 · 对话");
  const draft = { name: "对话师", description: "改对话时", system_prompt: "你是对话子智能体。" };
  model.reply({ toolCalls: [{ name: "write_subagent_draft", arguments: draft }] }, "好了。");
  await app.press("只交回结论");
  await app.press("生成成员草稿");
  await waitForText(app, "保存成员");
  const readOnly = { name: "子智能体运行模式：纯净·只读", checked: true };
  expect(app.screen.getByRole("radio", readOnly)).toBeTruthy();
  expect(storedTexts().join()).not.toContain("对话师");

  await app.press("展开职责与工作方法");
  await app.type("成员系统提示词", "你是对话子智能体。\n少用副词。");
  await app.pressBack();
  await app.press("子智能体运行模式：纯净·无工具", "radio");
  await app.press("抽卡模式", "switch");
  await app.press("减少抽卡次数");
  await app.press("选择方式：自动", "radio");
  await app.press("评估助手模型：独立配置");
  await app.press("保存成员");
  expect(app.screen.getAllByText("评估助手：请选择可用模型。")).not.toEqual([]);
  await app.press("评估助手模型：选择模型");
  await app.layOut();
  await app.press("主力", "radio");
  await app.press("保存成员");
  expect(app.screen.getByText("抽卡×2")).toBeTruthy();
  expect(storedTexts().join()).toContain("你是对话子智能体。\\n少用副词。");

  // Closing the panel stops a draft that is under way.
  model.reply({ text: "我先想想", cut: "hang" });
  await app.press("从技能生成子智能体");
  await app.press("文风 · 对话");
  await app.press("生成成员草稿");
  await waitForText(app, "正在根据技能生成子智能体草稿…");
  await app.pressBack();
  expect(require("@/application/running-app").runningApp.getState().activeRunId).toBeNull();
});

test("a team with the longest name is shared, installed and deleted; a manager is configured", async () => {
  const name = `#${"长".repeat(79)}`;
  const app = await startApp("/settings/agent-teams");
  await app.press("新建团队");
  await app.type("团队名称", name);
  await app.press("创建团队");
  await app.press(`${name}更多操作`);
  const cache = join(process.env.PHONE_DOCUMENTS ?? "", "cache");
  const [expired, recent] = [25, 23].map((hours) => `team-export-${Date.now() - hours * 3.6e6}-x`);
  for (const folder of [expired, recent]) mkdirSync(`${cache}/${folder}`, { recursive: true });
  await app.press("导出团队包");
  expect(Object.keys(receivedFiles())).toEqual([`${name.slice(0, 79)}.quillmere-team.zip`]);
  expect(readdirSync(cache)).toContain(recent);
  expect(readdirSync(cache)).not.toContain(expired);

  await app.press("安装团队包"); // cancelled
  chooseNext({ "team.zip": Object.values(receivedFiles())[0] ?? new Uint8Array() });
  await app.press("安装团队包");
  expect(app.screen.getByText("5 支团队")).toBeTruthy();
  await app.press(`${name}更多操作`);
  await app.press("删除团队");
  await app.press("确认删除团队");
  expect(app.screen.getByText("4 支团队")).toBeTruthy();

  await app.press("素材管理启用状态", "switch");
  await app.press("配置素材管理");
  await app.type("素材管理子智能体调用说明", " 只在我说时 ");
  expect(app.screen.getByText("未保存")).toBeTruthy();
  await app.press("保存委派设置");
  expect(app.screen.queryByText("未保存")).toBeNull();
  expect(storedTexts().join()).toMatch(/"只在我说时",\s+"enabled": false/);
});
