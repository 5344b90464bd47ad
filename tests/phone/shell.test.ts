import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, jest, test } from "@jest/globals";
import { emptyPhoneForEachTest, startApp } from "./support/phone";
import { startWithWork } from "./support/works";

jest.mock("@/ui/workspace/drawer/author-card", () => ({
  authorCard: () => ({ wechatId: "linshen", appreciationCode: "data:image/png;base64," }),
}));

emptyPhoneForEachTest();

test("the author's menu opens both of its dialogs, and the back key closes them", async () => {
  const app = await startApp();
  await app.press("打开导航");
  for (const [title, text] of [
    ["联系作者", "linshen"],
    ["赞赏作者", "微信赞赏"],
  ] as const) {
    await app.press("作者，打开作者菜单");
    await app.layOut();
    await app.press(title);
    app.screen.getByText(text);
    await app.pressBack();
    expect(app.screen.queryByText(text)).toBeNull();
  }
});

test("the compact drawer groups the works by type", async () => {
  const app = await startWithWork("短篇");
  await app.navigate("/settings/general");
  await app.press(/^展开左侧目录，/, "switch");
  await app.navigate("/");
  await app.press("打开导航");
  await app.press("收起短篇，1 部作品");
  expect(app.screen.queryByRole("button", { name: "雨夜来客" })).toBeNull();
  await app.press("展开短篇，1 部作品");
  await app.press("雨夜来客");
});

test("the lower system bar follows the app's theme, also in dialogs", async () => {
  const { setStyle } = globalThis.expo.modules.ExpoNavigationBar as unknown as {
    setStyle: jest.Mock;
  };
  const app = await startApp("/settings/appearance");
  const setColorScheme = jest.spyOn(require("react-native").Appearance, "setColorScheme");
  for (const [theme, buttons, colorScheme] of [
    ["深色", "light", "dark"],
    ["浅色", "dark", "light"],
  ] as const) {
    await app.press(theme, "radio");
    expect(setStyle).toHaveBeenLastCalledWith(buttons);
    expect(setColorScheme).toHaveBeenLastCalledWith(colorScheme);
  }
  await app.press("跟随系统", "radio");
  expect(setColorScheme).toHaveBeenLastCalledWith("unspecified");
});

test("a start that fails says so, and a reload opens the workspace", async () => {
  const inTheWay = join(process.env.PHONE_DOCUMENTS ?? "", "quillmere-v1");
  writeFileSync(inTheWay, "");
  const app = await startApp();
  app.screen.getByRole("alert");
  rmSync(inTheWay);
  await app.press("重新加载");
  app.screen.getByRole("button", { name: "打开导航" });
});

test("a first text that can't be read is kept, and the author begins a new one", async () => {
  const root = join(process.env.PHONE_DOCUMENTS ?? "", "quillmere-v1");
  mkdirSync(join(root, "document.md"), { recursive: true }); // as unreadable as a damaged file
  const app = await startApp();
  await app.press("保留原文件，重新开始");
  app.screen.getByRole("button", { name: "打开导航" });
  expect(readdirSync(root)).toContainEqual(expect.stringMatching(/^document\.md\.corrupt-/));
});
