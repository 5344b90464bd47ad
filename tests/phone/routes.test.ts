import { readdirSync } from "node:fs";
import { expect, test } from "@jest/globals";
import { emptyPhoneForEachTest, startApp } from "./support/phone";

emptyPhoneForEachTest();

const REDIRECTS = ["/assistant", "/+not-found"];

/** Read from the folder, so that a new route is run without being listed here. */
const routes = readdirSync("src/app", { recursive: true, encoding: "utf8" })
  .filter((file) => file.endsWith(".tsx") && !file.endsWith("_layout.tsx"))
  .map((file) => `/${file.replace(/\(\w+\)\/|\.tsx$/g, "").replace(/\/?index$/, "")}`);

test("every route renders without a warning, and so does each of its tabs", async () => {
  const app = await startApp();
  for (const route of routes) {
    await app.navigate(route);
    expect(app.screen.getPathname()).toBe(REDIRECTS.includes(route) ? "/" : route);
    for (const tab of app.screen.queryAllByRole("tab")) await app.pressOn(tab);
  }
});

test("the back key asks before it drops unsaved defaults, then closes the drawer", async () => {
  const app = await startApp();
  await app.press("打开导航");
  await app.press("设置");
  await app.press(/^长篇智能体管理，/);
  await app.type("世界观分类1名称", "天道");
  await app.pressBack();
  await app.press("放弃修改");
  expect(app.screen.getPathname()).toBe("/settings");
  await app.pressBack();
  expect(app.screen.getPathname()).toBe("/");
  await app.pressBack();
  expect(app.screen.queryByRole("button", { name: "新建书籍" })).toBeNull();
});
