// What an author does with libraries in the browser. All of it begins in the open drawer.
import type { Page } from "playwright-core";
import { button, expectToast, field, menuItem, tab } from "./author";

export async function createLibraryProject(page: Page, kind: string, title: string): Promise<void> {
  await button(page, kind.includes("技能") ? "新建技能库项目" : "新建素材库项目").click();
  await menuItem(page, `新建${kind}`).click();
  await field(page, `${kind}名称`).fill(title);
  await button(page, "创建").click();
  await expectToast(page, `成功：“${title.trim()}”已创建。`);
}

/** Chooses from the menu of a row that is in sight. */
export async function chooseRowAction(page: Page, row: string, action: string | RegExp) {
  await button(page, `${row}更多操作`).click();
  await menuItem(page, action).click();
}

export async function createEntry(page: Page, library: string, title: string): Promise<void> {
  await chooseRowAction(page, library, /^新建..条目$/);
  await field(page, "库或条目名称").fill(title);
  await button(page, "创建").click();
  await button(page, `打开${title}`).waitFor();
}

/** In the bindings dialog. */
export async function tickLibrary(
  page: Page,
  domain: "素材库" | "技能库",
  title: string,
): Promise<void> {
  await tab(page, domain).click();
  await field(page, `搜索${domain}`).fill(title);
  await page.getByRole("checkbox", { name: new RegExp(`^${title}，`) }).click();
}
