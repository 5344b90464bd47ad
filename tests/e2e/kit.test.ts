/*
 * Drives the gallery of controls and layers in a browser, by keyboard, mouse and history, and
 * checks what a user would meet: roles and names, focus, position, colour and the way back. Each
 * test works on a device of its own, so no history or typed text passes from one to the next.
 * Outcomes that settle some time after an action are polled or waited for.
 */
import type { Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { browserForTests, PHONE } from "../support/browser/pages";

const browser = browserForTests();
const GALLERY = `${inject("app")}/kit-gallery`;

async function openGallery(): Promise<Page> {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(GALLERY);
  await page.getByRole("heading", { name: "控件一览" }).waitFor();
  return page;
}

/** The focused control's role, name and state. */
async function focused(page: Page): Promise<string | undefined> {
  const [line] = (await page.locator(":focus").ariaSnapshot()).split("\n");
  // Keeps what stands between the list mark and a colon: - textbox "作品名": 雨夜 becomes textbox
  // "作品名".
  return line?.replace(/^- |:( .*)?$/g, "");
}

/**
 * The exact name keeps 删除 from matching 删除… or 删除附言; if several buttons share a name, the last in
 * the document is pressed.
 */
const press = (page: Page, name: string) =>
  page.getByRole("button", { name, exact: true }).last().click();

describe("the controls", () => {
  test("are reached one after the other, each with its role, name and state", async () => {
    const page = await openGallery();
    const reached: (string | undefined)[] = [];
    // One Tab for each of the 24 expected entries, so an additional or lost stop shifts the list
    // and fails the comparison.
    for (let at = 0; at < 24; at++) {
      await page.keyboard.press("Tab");
      reached.push(await focused(page));
    }
    expect(reached).toEqual([
      'button "返回"',
      'button "更多操作"',
      ...["保存", "预览", "删除", "取消", "紧凑"].map((name) => `button "${name}"`),
      'button "已选" [pressed]',
      ...["行内", "长篇小说", "查找"].map((name) => `button "${name}"`),
      'button "书架" [pressed]',
      'button "设置"',
      'textbox "作品名"',
      'button "选择思考强度"',
      'button "人物"',
      'switch "自动保存" [checked]',
      'button "正文字体"',
      ...["成功", "错误", "提醒", "打开面板", "删除…", "左下的选择"].map(
        (name) => `button "${name}"`,
      ),
    ]);
  });

  test("work by keyboard, and take presses just outside their edges", async () => {
    const page = await openGallery();
    const autosave = page.getByRole("switch", { name: "自动保存" });
    await autosave.press("Space");
    expect(await autosave.getAttribute("aria-checked")).not.toBe("true");
    await autosave.press("Enter");
    expect(await autosave.getAttribute("aria-checked")).toBe("true");

    const field = page.getByRole("button", { name: "选择思考强度" });
    await field.press("Enter");
    // The arrow key goes to whatever has the focus, so the list must have focused its chosen
    // option first.
    await page.getByRole("radio", { name: "深度" }).and(page.locator(":focus")).waitFor();
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Space");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    expect(await field.textContent()).toBe("快速");
    await expect.poll(() => focused(page)).toContain("选择思考强度");

    const more = await page.getByRole("button", { name: "更多操作" }).boundingBox();
    // Five pixels up and left of the corner is outside the button's box, yet has to open its menu.
    if (more) await page.mouse.click(more.x - 5, more.y - 5);
    await page.getByRole("menuitem", { name: "重命名" }).press("Space");
    await page.getByRole("alert", { name: "提示：重命名" }).waitFor();
  });

  test("change their colours with the device and keep what was typed", async () => {
    const page = await openGallery();
    const title = page.getByRole("textbox", { name: "作品名" });
    await title.fill("雨夜");
    const color = () => title.evaluate((field) => getComputedStyle(field).color);
    expect(await color()).toBe("rgb(26, 28, 31)");
    await page.emulateMedia({ colorScheme: "dark" });
    await expect.poll(color).toBe("rgb(243, 244, 246)");
    expect(await title.inputValue()).toBe("雨夜");
  });
});

describe("layers", () => {
  test("a list opens inside the window, wherever its field is, and a press beside it closes it", async () => {
    const page = await openGallery();
    for (const field of ["更多操作", "选择思考强度", "正文字体", "左下的选择", "右下的选择"]) {
      await press(page, field);
      const panel = await page.getByTestId("popover").boundingBox();
      if (!panel) throw new Error("There is no panel.");
      expect(panel.x, field).toBeGreaterThanOrEqual(8);
      expect(panel.y, field).toBeGreaterThanOrEqual(8);
      expect(panel.x + panel.width, field).toBeLessThanOrEqual(PHONE.width - 8);
      expect(panel.y + panel.height, field).toBeLessThanOrEqual(PHONE.height - 8);
      // Lies beside any panel that passed the checks above, as those start at least 8 pixels from
      // the edge.
      await page.mouse.click(2, 2);
      await page.getByRole("dialog").waitFor({ state: "detached" });
    }
  });

  test("a toast shows above the sheet that raised it", async () => {
    const page = await openGallery();
    await press(page, "打开面板");
    await press(page, "保存附言");
    const sheet = page.getByRole("dialog", { name: "面板" });
    // Looks inside the sheet's dialog, so a toast placed elsewhere in the page does not count.
    await sheet.getByRole("alert", { name: "成功：附言已保存。" }).waitFor();
  });

  test("a toast stays inside the window, also with a path that has no place to break", async () => {
    const page = await openGallery();
    await press(page, "错误");
    const { left, right, overflow } = await page.getByRole("alert").evaluate((toast) => {
      const { left, right } = toast.getBoundingClientRect();
      // Positive when the text is wider than the toast, even if its box still fits the window.
      return { left, right, overflow: toast.scrollWidth - toast.clientWidth };
    });
    expect([left, PHONE.width - right, overflow]).toEqual([16, 16, 0]);
  });

  test("a sheet ends where a keyboard begins that covers the page", async () => {
    const page = await openGallery();
    await press(page, "打开面板");
    const keyboardAt = (top: number) =>
      page.evaluate((height) => {
        // An own property hides the browser's read-only height, and must be configurable to be
        // defined again in the second round. No real resize takes place, so the event is sent by
        // hand.
        Object.defineProperty(visualViewport, "height", { value: height, configurable: true });
        visualViewport?.dispatchEvent(new Event("resize"));
      }, top);
    const lowest = page.getByRole("button", { name: "删除附言" });
    const foot = () => lowest.evaluate((button) => button.getBoundingClientRect().bottom + 16);
    // At 500 the button has to end at 484, 16 pixels above the keyboard; the full height then
    // stands for a keyboard that is gone.
    for (const top of [500, PHONE.height]) {
      await keyboardAt(top);
      await expect.poll(foot).toBe(top);
    }
  });

  test("a question that two quick presses raise is asked once", async () => {
    const page = await openGallery();
    // Both clicks run in one go inside the page; two presses by the test would let the question
    // open in between.
    await page.getByRole("button", { name: "删除…" }).evaluate((button: HTMLElement) => {
      button.click();
      button.click();
    });
    // With two questions open this locator would match two buttons and throw.
    await page.getByRole("dialog").getByRole("button", { name: "取消" }).click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
  });

  test("Escape and the browser's back button close the topmost one and give the focus back", async () => {
    const page = await openGallery();
    const sheet = page.getByRole("dialog", { name: "面板" });
    const question = page.getByRole("dialog", { name: "删除剧情结构？" });
    const closings = [() => page.keyboard.press("Escape"), () => page.goBack()];
    for (const close of closings) {
      await press(page, "打开面板");
      await press(page, "删除附言");
      await question.waitFor();
      await close();
      await question.waitFor({ state: "detached" });
      await expect.poll(() => focused(page)).toBe('button "删除附言"');
      await close();
      await sheet.waitFor({ state: "detached" });
      await expect.poll(() => focused(page)).toBe('button "打开面板"');
    }
    expect(page.url()).toBe(GALLERY);
  });

  test("Escape that ends a pinyin composition leaves the sheet open", async () => {
    const page = await openGallery();
    await press(page, "打开面板");
    const note = page.getByRole("textbox", { name: "附言" });
    await note.dispatchEvent("keydown", { key: "Escape", isComposing: true });
    // The button is in the sheet, so this press fails if the Escape closed it.
    await press(page, "保存附言");
  });

  test("closed layers add no step to going back, by either back button", async () => {
    const page = await (await browser.newDevice()).newPage();
    // Puts the app's first page into the history, as the place the last step back must reach.
    await page.goto(inject("app"));
    await page.goto(GALLERY);
    const openAndClose = async () => {
      await press(page, "打开面板");
      await page.keyboard.press("Escape");
    };
    const waysBack = [() => page.goBack(), () => press(page, "返回")];
    for (const goBack of waysBack) {
      await openAndClose();
      await press(page, "更多操作");
      await page.getByRole("menuitem", { name: "再开一页" }).click();
      await page.waitForURL(`${GALLERY}?page=2`);
      await openAndClose();
      // One step has to leave the second page; a history entry left by the closed sheet would use
      // it up and the wait below would time out.
      await goBack();
      await page.waitForURL(GALLERY);
    }
    await page.goBack();
    await page.waitForURL(`${inject("app")}/`);
  });
});
