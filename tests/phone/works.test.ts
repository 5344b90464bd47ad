import { expect, test } from "@jest/globals";
import { emptyPhoneForEachTest } from "./support/phone";
import { createWork, startWithWork } from "./support/works";

emptyPhoneForEachTest();

test("a short story is restructured, renamed and deleted", async () => {
  const app = await startWithWork("短篇");
  await app.press("打开导航");
  await app.press("雨夜来客更多操作");
  await app.press("结构管理", "menuitem");
  await app.press("条目样式", "radio");
  await app.press("确认转换");
  await app.press("新建人物");
  app.screen.getByLabelText("人物条目名称");
  await app.press("剧情结构管理", "tab");
  await app.press("新建结构");
  app.screen.getByLabelText("剧情结构说明");
  await app.press("短篇上下文", "tab");
  app.screen.getByLabelText("短篇上下文内容");
  await app.pressBack();

  await app.press("雨夜来客更多操作");
  await app.press("修改名称", "menuitem");
  await app.type("新的作品名称", "灯塔");
  await app.press(/^保存/);
  await app.press("灯塔更多操作");
  await app.press("删除作品", "menuitem");
  await app.press("永久删除");
  expect(app.screen.queryByRole("button", { name: "灯塔更多操作" })).toBeNull();
});

test("the structure dialogs of a novel open", async () => {
  const app = await startWithWork("长篇");
  await createWork(app, "长篇", "群山之间");
  await app.press("打开导航");
  await app.press("雨夜来客更多操作");
  await app.press("结构管理", "menuitem");
  await app.press("加载其他书籍世界观");
  app.screen.getByRole("button", { name: "核对同步影响" });
  await app.pressBack();
  await app.press("新建世界观分类");
  app.screen.getByLabelText("世界观分类名称");
  await app.press("取消");
  await app.press("人物类型", "tab");
  app.screen.getByRole("button", { name: "新建人物类型" });
  await app.press("功能配置", "tab");
  await app.press("长篇上下文", "tab");
  expect(app.screen.getAllByLabelText("长篇上下文")).not.toEqual([]);
});
