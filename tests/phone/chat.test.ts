import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { chooseNext } from "./support/native-pickers";
import { emptyFiles, emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";
import { MANUSCRIPT, startWithWork } from "./support/works";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer({});
});
afterEach(() => server.close());

test("a prompt is answered after a question, another is stopped, and the chat is deleted", async () => {
  const app = await startChat(server);
  const options = [
    { id: "sun", label: "晴" },
    { id: "rain", label: "雨", description: "下了一夜" },
  ];
  const questions = [{ id: "sky", question: "天气？", options }];
  server.reply(
    { toolCalls: [{ name: "ask_user_question", arguments: { questions } }] },
    "雨下了一夜。",
    { text: "门外有人", cut: "hang" },
  );

  // The field gets back exactly what it reported, and no caret: Android's pinyin input needs both.
  for (const text of ["x", "xie ", "写", "写@kai'tou", "写开头 "]) {
    await app.type("智能体消息", text);
    const { value, selection } = app.screen.getByLabelText("智能体消息").props;
    expect({ value, selection }).toEqual({ value: text, selection: undefined });
  }
  await app.press("发送消息");
  await waitForText(app, "点击选项继续");
  await app.press("雨", "radio");
  await waitForText(app, "雨下了一夜。");
  await app.wait(3000);

  await app.press(/^模型配置，当前为 主力/);
  await app.press(/^思考等级/);
  await app.press("关闭", "radio");
  await app.pressBack();
  await app.press(/^选择正文修改权限/);
  await app.press(/^请求批准/, "radio");
  await app.press(/^上下文占用，已使用/);
  await app.pressBack();

  await app.type("智能体消息", "接着写");
  await app.press("发送消息");
  await waitForText(app, "门外有人");
  await app.press("停止生成");
  await waitForText(app, /^已停止生成/);
  expect(storedTexts().join()).toContain("门外有人");

  await app.press("新建对话");
  await app.press("历史对话");
  await app.press("打开对话：写开头");
  app.screen.getByText("门外有人");
  await app.press("历史对话");
  await app.press("对话操作：写开头");
  await app.press("删除对话", "menuitem");
  await app.press("删除对话");
  app.screen.getByText("还没有聊天记录");
});

test("an unsent prompt keeps its file while another chat is open, and outlasts its own chat", async () => {
  const app = await startChat(server);
  server.reply("雨下了一夜。");
  await app.type("智能体消息", "写开头");
  await app.press("发送消息");
  await waitForText(app, "雨下了一夜。");
  await app.wait(3000);
  chooseNext({ "设定.md": Buffer.from("雪国") });
  await app.press("添加文件");
  await app.press("选择文件");
  await app.type("智能体消息", "接着写");
  const unsent = () => [
    app.screen.getByLabelText("智能体消息").props.value,
    app.screen.queryAllByLabelText(/^预览附件 设定\.md/).length,
  ];
  expect(unsent()).toEqual(["接着写", 1]);

  await app.press("新建对话");
  expect(unsent()).toEqual(["", 0]);
  await app.press("历史对话");
  await app.press("打开对话：写开头");
  expect(unsent()).toEqual(["接着写", 1]);

  await app.press("历史对话");
  await app.press("对话操作：写开头");
  await app.press("删除对话", "menuitem");
  app.screen.getByText(/^对话记录将被永久删除，已写入作品的正文会保留。/);
  await app.press("删除对话");
  expect(unsent()).toEqual(["接着写", 1]);
});

test("an answer to a question whose run a crash has ended goes to the chat that is open", async () => {
  const first = await startChat(server);
  const options = ["晴", "雨"].map((label) => ({ id: label, label }));
  const questions = [{ id: "sky", question: "天气？", options }];
  server.reply({ toolCalls: [{ name: "ask_user_question", arguments: { questions } }] });
  await first.type("智能体消息", "写开头");
  await first.press("发送消息");
  await waitForText(first, "点击选项继续");
  await first.wait(3000);

  const app = await startApp();
  await waitForText(app, "点击选项继续");
  await app.press("新建对话");
  await app.press("雨", "radio");
  await waitForText(app, /回答已放进输入框/);
  expect(app.screen.getByLabelText("智能体消息").props.value).toContain("雨");
});

test("a model's new thinking setting holds at once, whatever was chosen under the prompt", async () => {
  const app = await startChat(server);
  const setMode = async (mode: string) => {
    await app.navigate("/settings/model");
    await app.press(/，1 个模型$/);
    await app.press("编辑模型 主力");
    await app.press("选择模型模式");
    await app.layOut();
    await app.press(mode, "radio");
    await app.press("应用到配置");
    await app.pressBack();
  };
  await setMode("不思考模式");
  await app.press(/^选择正文修改权限/);
  await app.press(/^请求批准/, "radio");
  app.screen.getByLabelText("模型配置，当前为 主力，温度 0.7");
  await setMode("思考模式");
  app.screen.getByLabelText(/^模型配置，当前为 主力，(?!温度|关闭)/);
});

test("a damaged chat and a damaged record of usage are kept aside, and begun anew", async () => {
  const first = await startChat(server);
  server.reply("雨下了一夜。", "天晴了。");
  await first.type("智能体消息", "写开头");
  await first.press("发送消息");
  await waitForText(first, "雨下了一夜。");
  await first.wait(3000);
  emptyFiles(/books.*conversation\.json$/);
  emptyFiles(/model-usage-v1\.json$/);

  const app = await startApp();
  app.screen.getByText(/^这里的对话记录无法读取，正文不受影响。/);
  await app.press("保留原记录，开始新对话");
  await app.type("智能体消息", "再写");
  await app.press("发送消息");
  await waitForText(app, "天晴了。");
  expect(app.screen.queryByText(/无法读取/)).toBeNull();

  await app.navigate("/settings/usage");
  app.screen.getByText(/^用量记录文件已损坏/);
  await app.press("保留原文件，重新开始");
  expect(app.screen.queryByText(/已损坏/)).toBeNull();
});

test("while something else is stored, a prompt can be typed, and a refusal gives its reason", async () => {
  const app = await startChat(server);
  const { act } = require("expo-router/testing-library");
  const { runningApp } = require("@/application/running-app");
  const field = () => app.screen.getByLabelText("智能体消息").props;

  await act(async () => runningApp.setState({ syncPending: true }));
  expect(field().editable).toBe(true);
  await app.type("智能体消息", "写一个开头");
  await app.press("发送消息");
  app.screen.getByText("正在同步或保存其他内容，完成后即可发送。");
  expect(field().value).toBe("写一个开头");

  await act(async () =>
    runningApp.setState({ syncPending: false, agentProposalActionIds: ["proposal"] }),
  );
  await app.press("新建对话");
  app.screen.getByText("正在保存其他内容，请稍后再新建对话。");
});

test("a tap on the manuscript begins typing, and only a swipe to the chat ends it", async () => {
  const app = await startWithWork("短篇");
  await app.layOut();
  const { act } = require("expo-router/testing-library");
  const { getByGestureTestId } = require("react-native-gesture-handler/jest-utils");
  const perform = (id: string, steps: Record<string, readonly unknown[]>) =>
    act(async () => {
      for (const [step, values] of Object.entries(steps)) {
        getByGestureTestId(id).handlers[step](...values);
      }
    });

  const changedTouches = [{ absoluteX: 100, absoluteY: 300 }];
  await perform("writing-field", {
    onTouchesDown: [{ numberOfTouches: 1, changedTouches }],
    onTouchesUp: [{ numberOfTouches: 0, changedTouches }],
  });
  expect(app.screen.getByLabelText(MANUSCRIPT).props.showSoftInputOnFocus).toBe(true);

  const closeKeyboard = jest.spyOn(require("react-native").Keyboard, "dismiss");
  for (const [translationX, page, closes] of [
    [100, "写作", 0],
    [150, "聊天", 1],
  ] as const) {
    const drag = { translationX };
    await perform("workspace-pager", { onStart: [], onUpdate: [drag], onEnd: [drag, true] });
    app.screen.getByRole("tab", { name: page, selected: true });
    expect(closeKeyboard).toHaveBeenCalledTimes(closes);
  }
});

test("a bound material is offered after @, and inserted with the caret behind it", async () => {
  const app = await startWithWork("短篇");
  await app.press("聊天", "tab");
  const { act, fireEvent } = require("expo-router/testing-library");
  const { runningApp } = require("@/application/running-app");
  const entry = { domain: "material", kind: "character", libraryTitle: "人物库", description: "" };
  const items = [
    { ...entry, runtimeId: "a", title: "角色旧卡", available: false },
    { ...entry, runtimeId: "a", title: "角色卡", available: true },
    { ...entry, runtimeId: "a", title: "角色副本", available: true },
  ];
  const field = () => app.screen.getByLabelText("智能体消息");
  await act(async () => {
    const loaded = runningApp.getState().agentResourceState;
    const descriptors = { ...loaded.descriptors, items };
    runningApp.setState({ agentResourceState: { ...loaded, descriptors } });
    fireEvent(field(), "focus");
  });
  await app.layOut();
  // The event bubbles to the composer, which must leave room for the menu.
  await act(async () => fireEvent(field(), "layout", { nativeEvent: { layout: { height: 100 } } }));

  await app.type("智能体消息", "参考@角");
  expect(app.screen.getAllByRole("button", { name: /^插入素材/ })).toHaveLength(1);
  app.screen.getByText("人设 · 人物库 · 当前作品已绑定");
  await app.press("插入素材：角色卡");
  expect(field().props.value).toBe("参考@角色卡 ");
  expect(require("react-native").TextInput.prototype.setSelection).toHaveBeenLastCalledWith(7, 7);
  expect(app.screen.queryByRole("button", { name: "关闭候选列表" })).toBeNull();

  await app.goToBackground();
  const restarted = await startApp(); // the system has ended the app meanwhile
  expect(restarted.screen.getByLabelText("智能体消息").props.value).toBe("参考@角色卡 ");
});
