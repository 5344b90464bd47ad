import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { emptyPhoneForEachTest, storedTexts } from "./support/phone";
import { MANUSCRIPT } from "./support/works";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer({});
});
afterEach(() => server.close());

test("skills are made in a library's chat and from a work's, and edited in the library", async () => {
  const app = await startChat(server);
  const { act } = require("expo-router/testing-library");
  const { runningApp } = require("@/application/running-app");
  const library = { domain: "skill", title: "文风", libraryType: "long", skillKind: "style" };
  await act(async () => void runningApp.getState().createCatalogLibrary(library));
  await app.wait();
  await app.press(/^选择正文修改权限/);
  await app.press(/^请求批准/, "radio");
  await app.type("智能体消息", "还没发出的话");
  await app.press("写作", "tab");
  await app.press(/^切换空间，/);
  await app.press(/^技能库，/);
  await app.press(/^文风，/, "radio");
  app.screen.getByLabelText("库说明 Markdown 文本");

  await app.press("聊天", "tab");
  await app.layOut();
  expect(app.screen.getByLabelText("智能体消息").props.value).toBe("");
  await app.press("创建一个技能");
  const skill = {
    stage_id: "draft",
    title: "冷峻",
    name: "冷峻",
    description: "短句",
    body: "少用形容词。",
  };
  server.reply({ toolCalls: [{ name: "create_skill_entry", arguments: skill }] }, "请过目。");
  await app.press("发送消息");
  await waitForText(app, "● 1 项待审阅");
  await app.wait(1000);
  await app.press("冷峻");
  await app.press("接受");
  await waitForText(app, "● 全部已保存");
  await app.press("跳转文件");
  expect(app.screen.getByLabelText(MANUSCRIPT).props.value).toContain("少用形容词。");

  await app.type(MANUSCRIPT, "多用动词。");
  app.screen.getByText("技能格式错误 · 首行缺少 ---，请编辑后再使用此技能。");
  await app.press("技能说明");
  await app.type("技能说明使用说明", "写动作时");
  await app.press("添加名称与说明");
  expect(storedTexts()).toContain("---\nname: 冷峻\ndescription: 写动作时\n---\n\n多用动词。");

  // As if the agent's change had landed under the author's typing.
  const { libraryWorkspace: open, libraryDraft: stored } = runningApp.getState();
  const libraryDraft = stored.replace("多用动词。", "");
  const document = { ...open.document, content: libraryDraft, revision: "v1:0:00000000" };
  const libraryWorkspace = { ...open, document };
  await act(async () => runningApp.setState({ libraryWorkspace, libraryDraft }));
  await app.type(MANUSCRIPT, `${libraryDraft}我的修改。`);
  await app.wait(1000);
  for (const words of ["多用动词。", "我的修改。"]) {
    expect(app.screen.getByLabelText(MANUSCRIPT).props.value).toContain(words);
    expect(storedTexts().join()).toContain(words);
  }

  await app.press(/^切换条目，/);
  await app.press(/^库说明，/, "radio");
  await app.press(/^切换空间，/);
  await app.press(/^创作空间，/);
  await app.press(/^雨夜来客/, "radio");

  const { activeDocument, catalogLibraries, ...actions } = runningApp.getState();
  const { projectId } = activeDocument;
  const libraryId = catalogLibraries.skills[0].id;
  const bindings = [{ domain: "skill", kind: "style", libraryId }];
  await app.press("聊天", "tab");
  expect(app.screen.getByLabelText("智能体消息").props.value).toBe("还没发出的话");
  await act(async () => {
    void actions.saveAgentResourceBindings({ projectId, expectedRevision: 0, bindings });
  });
  await app.wait();
  await app.layOut();
  const task = { subagent_id: "builtin:skill-manager", library_id: libraryId, task: "记下来" };
  server.reply(
    { toolCalls: [{ name: "spawn_subagent", arguments: { tasks: [task] } }] },
    { toolCalls: [{ name: "create_skill_entry", arguments: { ...skill, title: "留白" } }] },
    "记下了。",
    "办完了。",
  );
  await app.type("智能体消息", "记录这个技能");
  await app.press("发送消息");
  await waitForText(app, "● 1 项待审阅");
  await app.wait(1000);
  await app.press("留白");
  await app.press("接受");
  await waitForText(app, "● 全部已保存");
  await app.press("跳转文件");
  app.screen.getByLabelText("留白 Markdown 文本");
});
