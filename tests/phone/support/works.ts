import { startApp } from "./phone";

export const MANUSCRIPT = /Markdown 文本$/;

export type WorkType = "短篇" | "剧本" | "长篇";
type App = Awaited<ReturnType<typeof startApp>>;

/** Ends on the writing page. */
export async function startWithWork(type: WorkType): Promise<App> {
  const app = await startApp();
  await createWork(app, type, "雨夜来客");
  await app.press("写作", "tab");
  return app;
}

export async function createWork(app: App, type: WorkType, title: string): Promise<void> {
  await app.press("打开导航");
  await app.press("新建书籍");
  await app.press(`新建${type}`, "menuitem");
  await app.type(`${type}作品名称`, title);
  await app.press("创建");
}
