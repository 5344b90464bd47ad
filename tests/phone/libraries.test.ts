import { expect, test } from "@jest/globals";
import { emptyPhoneForEachTest, storedTexts } from "./support/phone";
import { createWork, startWithWork } from "./support/works";

emptyPhoneForEachTest();

test("a library is made in the drawer, bound to a work, configured and deleted", async () => {
  const app = await startWithWork("短篇");
  await app.press("打开导航");
  await app.press("新建素材库项目");
  await app.press("新建人设素材库", "menuitem");
  await app.type("人设素材库名称", "群像");
  await app.press("选择适用创作类型");
  await app.layOut();
  await app.press(/^长篇/, "radio");
  await app.press("创建");
  expect(storedTexts()).toContainEqual(expect.stringMatching(/"materialType": ?"long"/));

  await app.press("群像更多操作");
  await app.press("新建素材条目", "menuitem");
  await app.type("库或条目名称", "守塔人");
  await app.press("创建");
  await app.press("打开守塔人");
  await app.type("守塔人 Markdown 文本", "寡言。");
  await app.wait(1000);

  await app.press("打开导航");
  await app.press("雨夜来客更多操作");
  await app.press("资料绑定", "menuitem");
  await app.press("群像，人设，1 个条目", "checkbox");
  await app.press("保存绑定");
  app.screen.getByText("已选 1 个库 · 绑定已同步");
  await app.press("群像的条目预览");
  app.screen.getByText(/^• .*守塔人/);
  await app.pressBack();

  await app.press("群像更多操作");
  await app.press("素材库管理智能体配置", "menuitem");
  await app.type("素材库管理智能体系统提示词", "只整理，不发挥。");
  await app.press("可用技能");
  await app.press("添加技能");
  await app.press("保存素材库配置");
  expect(storedTexts()).toContainEqual(expect.stringContaining("只整理，不发挥。"));
  await app.press("作品内委派");
  await app.pressBack();

  await app.press("打开导航");
  await app.press("群像更多操作");
  await app.press("删除", "menuitem");
  await app.press("确认删除");
  app.screen.getByText("还没有素材库");
  expect(storedTexts()).not.toContain("寡言。");
  await app.press("雨夜来客更多操作");
  await app.press("资料绑定", "menuitem");
  app.screen.getByText("来源当前不可用；可取消已有绑定。");
  app.screen.getByText("资料诊断");
});

test("the bindings dialog loads again when its load is dropped or another work takes the state", async () => {
  const app = await startWithWork("短篇");
  const { act, fireEvent } = require("expo-router/testing-library");
  const { runningApp } = require("@/application/running-app");
  const other = runningApp.getState().activeDocument.projectId;
  await createWork(app, "剧本", "灯塔");
  await app.press("打开导航");
  await app.press("灯塔更多操作");

  fireEvent.press(app.screen.getByRole("menuitem", { name: "资料绑定" }));
  app.screen.getByText("正在加载本书的资料绑定…");
  act(() =>
    runningApp.setState({ catalogLibraries: { ...runningApp.getState().catalogLibraries } }),
  );
  await app.wait();
  app.screen.getByText("已选 0 个库 · 绑定已同步");

  await act(async () => void runningApp.getState().loadAgentResourceState(other));
  await app.wait();
  app.screen.getByText("已选 0 个库 · 绑定已同步");
});

test("the drawer stays open when a library with unsaved text can't give way to a work", async () => {
  const app = await startWithWork("短篇");
  const { act } = require("expo-router/testing-library");
  const { runningApp } = require("@/application/running-app");
  await app.press("打开导航");
  await app.press("新建技能库项目");
  await app.press("新建通用技能库", "menuitem");
  await app.type("通用技能库名称", "心得");
  await app.press("创建");
  await app.press("心得，已折叠");
  await app.press("打开库说明");

  // As if the library's files were gone, so that no save succeeds.
  const open = runningApp.getState().libraryWorkspace;
  const selection = { ...open.document.selection, libraryId: "skilllib_gone" };
  const document = { ...open.document, selection };
  await act(async () => runningApp.setState({ libraryWorkspace: { ...open, document } }));
  await app.type("库说明 Markdown 文本", "还没存下的话。");
  await app.press("打开导航");
  await app.press(/^雨夜来客，/);
  await app.press("正文");
  await app.press("导语");
  await app.wait(1000);
  app.screen.getByRole("button", { name: "新建书籍" });
  expect(runningApp.getState().libraryDraft).toBe("还没存下的话。");
});
