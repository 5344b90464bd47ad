/*
 * Drives a browser through the markdown comparison page: wide content must scroll inside a
 * container, the single link must open a popup at its web address, and a mouse drag must select
 * text over several paragraphs. Requests to example.com are answered here, so the link needs no
 * network.
 */
import { expect, inject, test } from "vitest";
import { browserForTests } from "../support/browser/pages";

const browser = browserForTests();

test("a reply is read, selected across paragraphs, and leads only to web addresses", async () => {
  const device = await browser.newDevice();
  await device.route("https://example.com/**", (route) => route.fulfill({ body: "旧案" }));
  const page = await device.newPage();
  await page.goto(`${inject("app")}/markdown-compare`);
  const table = page.getByRole("table", { name: "表格，4 列，2 行数据" });
  await table.waitFor();

  for (const wide of [table, page.getByText("这一行很长")]) {
    const scrolled = await wide.evaluate((element) => {
      let scroller = element.parentElement;
      // Climbs to the nearest ancestor whose content is wider than its box. With none, the result
      // is undefined and the check for 50 fails.
      while (scroller && scroller.scrollWidth <= scroller.clientWidth) {
        scroller = scroller.parentElement;
      }
      scroller?.scrollBy({ left: 50 });
      return scroller?.scrollLeft;
    });
    expect(scrolled).toBe(50);
  }

  const link = page.getByRole("link");
  expect(await link.allTextContents()).toEqual(["雨夜旧案"]);
  // Waiting starts before the click, so a popup that opens at once is not missed.
  const opened = page.waitForEvent("popup");
  await link.click();
  expect((await opened).url()).toBe("https://example.com/case");

  const from = await page.getByText("这一章的节奏很稳").boundingBox();
  const to = await page.getByText("信压在杯底，不要").boundingBox();
  if (!from || !to) throw new Error("The paragraphs are not there.");
  await page.mouse.move(from.x + 2, from.y + 5);
  await page.mouse.down();
  await page.mouse.move(to.x + 80, to.y + 10, { steps: 5 });
  await page.mouse.up();
  const selected = await page.evaluate(() => String(getSelection()));
  expect(selected).toMatch(/^这一章的节奏很稳[\s\S]+\n[\s\S]*先写雨声[\s\S]+\n[\s\S]*信压在/);
});
