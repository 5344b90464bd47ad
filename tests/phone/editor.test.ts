import { expect, test } from "@jest/globals";
import { emptyPhoneForEachTest, storedTexts } from "./support/phone";
import { MANUSCRIPT, startWithWork } from "./support/works";

emptyPhoneForEachTest();

test("find paints no second copy of the text; replace, undo and the preview work", async () => {
  const app = await startWithWork("短篇");
  await app.type(MANUSCRIPT, "雨停了，雨又来了。");
  await app.press("替换");
  await app.type("查找文字", "雨");
  const layer = app.screen.getByText("雨停了，雨又来了。", { includeHiddenElements: true });
  const { processColor, StyleSheet } = require("react-native");
  const color = processColor(StyleSheet.flatten(layer.props.style).color);
  expect(color >>> 24).toBe(0); // invisible…
  expect(color).not.toBe(0); // …but not "no colour", which Android draws black

  await app.type("替换为", "雪");
  await app.press("全部替换");
  await app.press("撤销");
  await app.press("还原");
  await app.press("预览", "tab");
  await app.wait(5000);
  expect(storedTexts()).toContain("雪停了，雪又来了。");
});

test("the pickers and the chapter dialogs of a novel open", async () => {
  const app = await startWithWork("长篇");
  await app.press(/^切换空间，/);
  await app.press(/^创作空间，/);
  app.screen.getByRole("radio", { name: /^雨夜来客/ });
  await app.pressBack();
  await app.press(/^本书目录，/);
  expect(app.screen.getAllByRole("radio")).not.toEqual([]);
  await app.pressBack();

  await app.press("更多操作");
  await app.press("修改", "menuitem");
  await app.type("章节标题", "灯塔");
  await app.press("选择章卡的主剧情点");
  await app.layOut();
  await app.press("未关联剧情点", "radio");
  await app.pressBack();
  await app.press("更多操作");
  await app.press("删除", "menuitem");
  app.screen.getByRole("button", { name: "确认删除" });
});
