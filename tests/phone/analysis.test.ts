import { setTimeout as realDelay } from "node:timers/promises";
import { afterEach, beforeEach, expect, jest, test } from "@jest/globals";
import { docxOf, paragraph } from "../support/documents/builders";
import { type ModelServer, startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { chooseNext } from "./support/native-pickers";
import { emptyPhoneForEachTest, storedTexts } from "./support/phone";

let model: ModelServer;
jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();
beforeEach(async () => {
  model = await startModelServer({});
});
afterEach(() => model.close());

const appState = () => require("@/application/running-app").runningApp.getState();
const act = (action: () => Promise<unknown>) => require("expo-router/testing-library").act(action);

const delivery = (name: string) => {
  const result = { name, description: "写告别时", content: "## 节奏\n\n先给动作。" };
  return { toolCalls: [{ name: "write_analysis_result", arguments: result }] };
};

test("a story is analysed, stopped, retried, edited and saved into a library", async () => {
  const app = await startChat(model);
  const library = {
    domain: "material",
    title: "桥段",
    libraryType: "short",
    materialKind: "mixed",
  };
  await act(() => appState().createCatalogLibrary(library));
  await app.press("打开导航");
  await app.press(/^短篇拆书分析/);
  await app.press("粘贴正文");
  await app.type("短篇书名", "雨夜来信");
  await app.type("短篇完整正文", "雨停了。");
  await app.press("添加短篇");
  chooseNext({ "旧编码.txt": Uint8Array.of(0xd3, 0xea, 0xd2, 0xb9) });
  await app.press("导入");
  await waitForText(app, "无法读取短篇文件，请检查格式和编码后重试。");
  chooseNext({ "风.txt": Buffer.from("\uFEFF起风了😀"), "灯.docx": docxOf(paragraph("灯灭了。")) });
  await app.press("导入");
  await waitForText(app, "5 字 · 文件导入");
  await app.press("移除《灯》");
  await app.press("确认删除");
  await app.press("编辑预设「人物」");
  await app.type("预设说明", "只看主角");
  await app.press("保存预设");

  await app.press(/^雨夜来信，/, "radio");
  await app.press(/^人物，.*只看主角$/, "checkbox");
  await app.press(/^分析模型：主力/);
  await app.pressBack();
  model.reply(delivery("蓝图"), { text: "我想想", cut: "hang" });
  await app.press("开始分析");
  await waitForText(app, "进行中 · 已完成 1 / 2");
  await act(async () => {
    while (model.requests.length < 2)
      await Promise.all([jest.advanceTimersByTimeAsync(20), realDelay(20)]);
  });
  await app.press("停止");
  await waitForText(app, "完成 1 / 2 个预设");
  model.reply(delivery("档案"));
  await app.press("重试「人物」");
  await waitForText(app, "完成 1 / 1 个预设");

  await app.press("查看结果");
  await app.press("档案，人物，待保存，打开详情");
  await app.press("编辑");
  await app.type("结果正文", "她从不");
  require("expo-router/testing-library").fireEvent.press(app.screen.getByText("保存修改"));
  await app.type("结果正文", "她从不解释。"); // while the first edit is being written
  await waitForText(app, "结果修改已保存");
  await app.press("保存修改");
  await app.press("保存到素材库");
  await app.press("桥段，0 条内容", "radio");
  await waitForText(app, "已保存到素材库，可在工作区资料库中继续编辑。");
  expect(storedTexts()).toContain("---\nname: 档案\ndescription: 写告别时\n---\n\n她从不解释。");
  await app.pressBack();
  await app.press("返回工作区");
  expect(app.screen.getPathname()).toBe("/");
});

test("a load that another run holds up is made when that run ends", async () => {
  const app = await startChat(model);
  model.reply({ text: "我想想", cut: "hang" });
  await app.type("智能体消息", "写吧");
  await app.press("发送消息");
  await app.navigate("/short-analysis");
  expect(app.screen.getByText("正在读取导入的短篇与预设…")).toBeTruthy();
  await act(async () => void appState().stopRun());
  await waitForText(app, "分析预设");
});
