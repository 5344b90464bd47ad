/*
 * Checks how the chat and writing pages, which lie side by side, are switched by swipes, tabs and
 * keyboard. Swipes are sent as raw touch events, and a switch counts when the tab is selected and
 * the page has come to rest at the left edge.
 */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { field, tab } from "../support/browser/author";
import { browserForTests, PHONE } from "../support/browser/pages";

const browser = browserForTests();

async function openPager(): Promise<Page> {
  const page = await (await browser.newDevice()).newPage();
  await page.goto(inject("app"));
  await tab(page, "聊天").waitFor();
  return page;
}

const selected = (page: Page) =>
  page.getByRole("tab", { name: /聊天|写作/, selected: true }).textContent();
/**
 * The left edge of a page: 0 when it is in view, and undefined when it has no box.
 */
const leftOf = async (page: Page, name: "聊天" | "写作") =>
  (
    await page
      .locator(".workspace-pages > *")
      .nth(name === "聊天" ? 0 : 1)
      .boundingBox()
  )?.x;

/** A finger that moves over the page in a few steps, and is lifted at the end. */
async function swipe(page: Page, by: { readonly x: number; readonly y: number }): Promise<void> {
  // The touchscreen of Playwright offers taps but no movement, so the finger is driven through the
  // debugging protocol of Chromium.
  const debug = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", share: number) => {
    // The finger starts in the middle of the screen, and share tells how much of the way it has
    // gone. When it is lifted the list of points has to be empty.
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
  // Each swipe starts from the page that the one before it left. 5 pixels under a third stays on
  // 聊天 and 5 over goes to 写作. A further swipe to the left finds no page there, and the way back
  // has the same limit.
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
    await expect.poll(() => leftOf(page, page_)).toBe(0);
  }
});

test("scrolling up or down leaves the page where it is", async () => {
  const page = await openPager();
  // Sideways this goes a full third, but twice as far upwards, so it has to count as scrolling.
  await swipe(page, { x: -THIRD, y: -2 * THIRD });
  expect(await selected(page)).toBe("聊天");
  expect(await leftOf(page, "聊天")).toBe(0);
});

test("a tab switches the page, and the keyboard passes over the hidden one", async () => {
  const page = await openPager();
  await field(page, "智能体消息").fill("半句话");
  await tab(page, "写作").click();
  await expect.poll(() => leftOf(page, "写作")).toBe(0);
  // The button stands before the pages, so the next stop of the Tab key would be the chat if the
  // hidden page could take the focus.
  await page.getByRole("button", { name: "新建对话" }).focus();
  await page.keyboard.press("Tab");
  expect(await page.locator(".workspace-pages > *").nth(1).locator(":focus").count()).toBe(1);
  await tab(page, "聊天").click();
  // The half-written message outlives the change of pages.
  expect(await field(page, "智能体消息").inputValue()).toBe("半句话");
});
