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

test("an unknown link opens the workspace, and never a second one in the running app", async () => {
  const app = await startApp("/unknown");
  for (const route of ["/", "/settings"]) {
    for (const link of ["/unknown", "/assistant"]) {
      await app.navigate(route);
      await app.navigate(link);
      expect(app.screen.getPathname()).toBe("/");
      expect(require("expo-router").router.canGoBack()).toBe(false);
    }
  }
});

const DRAWER_ROWS = {
  智能体团队: "/settings/agent-teams",
  短篇拆书分析: "/short-analysis",
  技能广场: "/marketplace",
  团队广场: "/settings/agent-team-plaza",
  打开设置: "/settings",
};

const SETTINGS_ROWS = {
  "常规，替我审批": "general",
  "外观，跟随系统": "appearance",
  "联网搜索，未配置密钥": "web-search",
  "上下文压缩，自动 · 16 万": "context",
  "用量，本机模型统计": "usage",
  "自定义模型配置，未配置": "model",
  "免费模型，0 个已启用": "free-models",
  "官方小站模型，模型与额度": "site-models",
  "短篇智能体管理，新建默认结构": "short-agent",
  "剧本智能体管理，新建默认结构": "script-agent",
  "长篇智能体管理，新建默认结构": "long-agent",
  技能库管理智能体: "library-agents?domain=skill",
  素材库管理智能体: "library-agents?domain=material",
};

test("each row of the drawer and of the settings opens its screen", async () => {
  const app = await startApp();
  for (const [row, route] of Object.entries(DRAWER_ROWS)) {
    await app.press("打开导航");
    await app.press(new RegExp(`^${row}`));
    expect(app.screen.getPathname()).toBe(route);
    await app.pressBack();
  }

  await app.navigate("/settings");
  const labels = app.screen.getAllByRole("button").map(({ props }) => props.accessibilityLabel);
  expect(labels).toEqual(["返回工作区", ...Object.keys(SETTINGS_ROWS)]);
  for (const [row, page] of Object.entries(SETTINGS_ROWS)) {
    await app.press(row);
    expect(app.screen.getPathnameWithParams()).toBe(`/settings/${page}`);
    await app.pressBack();
  }
});

test("the back key asks before it drops unsaved defaults or a key, then closes the drawer", async () => {
  const app = await startApp();
  await app.press("打开导航");
  await app.press("打开设置");
  await app.press(/^长篇智能体管理，/);
  await app.type("世界观分类1名称", "天道");
  await app.pressBack();
  await app.press("放弃修改");
  expect(app.screen.getPathname()).toBe("/settings");
  await app.press(/^自定义模型配置，/);
  await app.press("新增");
  await app.type("API Key", "sk-test");
  await app.pressBack();
  await app.press("放弃填写");
  expect(app.screen.getPathname()).toBe("/settings");
  await app.pressBack();
  expect(app.screen.getPathname()).toBe("/");
  await app.pressBack();
  expect(app.screen.queryByRole("button", { name: "新建书籍" })).toBeNull();
});
