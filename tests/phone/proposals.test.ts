import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { rewriteOpenSection } from "../support/models/section-edits";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { emptyPhoneForEachTest, startApp, storedTexts } from "./support/phone";
import { MANUSCRIPT } from "./support/works";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer({});
});
afterEach(() => server.close());

const NEW_TEXT = "雨下了一夜。";

test("a proposal is accepted and undone, and after a restart its prompt is sent again", async () => {
  let app = await startChat(server);
  await app.press(/^选择正文修改权限/);
  await app.press(/^请求批准/, "radio");
  let thought = () => {};
  let written = () => {};
  server.reply(
    ...rewriteOpenSection(NEW_TEXT, {
      thinking: "先读一遍。",
      holdUntil: new Promise<void>((resolve) => (thought = resolve)),
    }),
    { text: "请过目。", holdUntil: new Promise<void>((resolve) => (written = resolve)) },
  );
  await app.type("智能体消息", "重写开头");
  await app.press("发送消息");
  await waitForText(app, "思考中");
  await app.layOut(); // gives the label a width, so that it shimmers
  await app.press("思考中，展开处理步骤");
  await app.press("思考中，展开");
  app.screen.getByText("先读一遍。");
  thought();

  await waitForText(app, "请过目。");
  await app.press("执行完成，展开工具调用");
  await app.press("已读取文件，展开详情");
  await app.press("查看变更");
  app.screen.getByLabelText("文件差异，新增 1 行，删除 0 行");
  written();
  await waitForText(app, "● 1 项待审阅");
  await app.wait(1000);

  await app.press("导语");
  app.screen.getByLabelText("文件差异，新增 1 行，删除 0 行");
  await app.press("接受并保存");
  await waitForText(app, "● 全部已保存");
  expect(storedTexts()).toContain(NEW_TEXT);
  await app.press("跳转文件：导语");
  expect(app.screen.getByLabelText(MANUSCRIPT).props.value).toBe(NEW_TEXT);
  await app.press("聊天", "tab");
  await app.press("撤销修改");
  await app.press("取消");
  expect(storedTexts()).toContain(NEW_TEXT);
  await app.press("撤销修改");
  await app.press("确认撤销");
  await waitForText(app, "已撤销");
  expect(storedTexts()).not.toContain(NEW_TEXT);

  app = await startApp();
  await app.layOut();
  await waitForText(app, "已撤销");
  await app.press(/^已处理 \d+s，展开运行过程$/);
  app.screen.getByText("处理完成");

  const { fireEvent, within } = require("expo-router/testing-library");
  fireEvent(app.screen.getByRole("button", { name: "重写开头" }), "longPress");
  await app.layOut();
  await app.press("编辑");
  await app.type("修改历史问题", "重写结尾 ");
  expect(app.screen.getByLabelText("修改历史问题").props.value).toBe("重写结尾 ");
  server.reply("结尾在此。");
  await app.press("重新发送");
  const dialog = within(app.screen.UNSAFE_getByType(require("react-native").Modal));
  await app.pressOn(dialog.getByRole("button", { name: "重新发送" }));
  await waitForText(app, "结尾在此。");
  expect(app.screen.queryByText("请过目。")).toBeNull();
});

test("a key that comes without the agent's new text takes nothing of it away", async () => {
  const app = await startChat(server);
  const { TextInput } = require("react-native");
  jest.spyOn(TextInput.prototype, "isFocused").mockReturnValue(true);
  server.reply(...rewriteOpenSection(NEW_TEXT), "好。");
  await app.type("智能体消息", "写开头");
  await app.press("发送消息");
  await waitForText(app, "● 全部已保存");
  await app.press("写作", "tab");
  expect(app.screen.getByLabelText(MANUSCRIPT).props.value).toBe(NEW_TEXT);
  await app.type(MANUSCRIPT, "门"); // into the empty text, which the field still showed
  const { value } = app.screen.getByLabelText(MANUSCRIPT).props;
  expect([value.includes(NEW_TEXT), value.includes("门")]).toEqual([true, true]);
});
