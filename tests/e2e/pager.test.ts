import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { browserForTests, PHONE } from "../support/browser";

const browser = browserForTests();

async function openPager(): Promise<Page> {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(`${inject("app")}/pager-gallery`);
  await page.getByRole("tab", { name: "聊天" }).waitFor();
  return page;
}

const selected = (page: Page) => page.getByRole("tab", { selected: true }).textContent();
const leftOf = async (page: Page, name: string) =>
  (await page.locator(`[aria-label="${name}"]`).boundingBox())?.x;

/** A finger that moves over the page in a few steps, and is lifted at the end. */
async function swipe(page: Page, by: { readonly x: number; readonly y: number }): Promise<void> {
  const debug = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", share: number) => {
    const point = { x: PHONE.width / 2 + by.x * share, y: PHONE.height / 2 + by.y * share };
    return debug.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: type === "touchEnd" ? [] : [point],
    });
  };
  await touch("touchStart", 0);
  for (const share of [0.25, 0.5, 0.75, 1]) await touch("touchMove", share);
  await touch("touchEnd", 1);
}

const THIRD = PHONE.width / 3;

test("a swipe over a third of the width switches the page, a shorter one does not", async () => {
  const page = await openPager();
  const swipes = [
    [-THIRD + 5, "聊天"],
    [-THIRD - 5, "写作"],
    [-THIRD - 5, "写作"],
    [THIRD - 5, "写作"],
    [THIRD + 5, "聊天"],
  ] as const;
  for (const [x, page_] of swipes) {
    await swipe(page, { x, y: 20 });
    await expect.poll(() => selected(page), { message: `after ${x}` }).toBe(page_);
    await expect.poll(() => leftOf(page, `${page_}页`)).toBe(0);
  }
});

test("scrolling up or down leaves the page where it is", async () => {
  const page = await openPager();
  await swipe(page, { x: -THIRD, y: -2 * THIRD });
  expect(await selected(page)).toBe("聊天");
  expect(await leftOf(page, "聊天页")).toBe(0);
});

test("a tab switches the page, and the keyboard passes over the hidden one", async () => {
  const page = await openPager();
  await page.getByRole("textbox", { name: "聊天页" }).fill("半句话");
  await page.getByRole("tab", { name: "写作" }).click();
  await expect.poll(() => leftOf(page, "写作页")).toBe(0);
  await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe(
    "写作页",
  );
  await page.getByRole("tab", { name: "聊天" }).click();
  expect(await page.getByRole("textbox", { name: "聊天页" }).inputValue()).toBe("半句话");
});
