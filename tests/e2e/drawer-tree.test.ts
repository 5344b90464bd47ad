/*
 * Checks the chapter list of the navigation drawer in a browser: where it opens, how many rows it
 * renders, and how chapters are reordered by mouse, finger and keyboard. A novel is first created
 * by the app's own code on an in-memory platform, and the resulting files are copied to a browser
 * device before the page loads. The tests then read the outcome from the rows and toasts on the
 * page. The chapter tests share one generated novel, but each takes a new device, so no changed
 * order carries over.
 */
import type { BrowserContext, Locator, Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { composeApp } from "@/application/compose";
import { RECORDED_CHAPTER_ORDER_MESSAGE } from "@/domain/novels/changes/chapter-order";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoryPlatform } from "@/platform/memory/platform";
import { withAppFiles } from "../support/browser/app-files";
import { button, showPage } from "../support/browser/author";
import { fillDisk, holdDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import { storageOn, textsIn } from "../support/storage/files";
import { novelSeed, novelsOn, openedDocument } from "../support/storage/novels";
import { generatedNovel } from "../support/works/novel";
import { smallNovelManifest } from "../support/works/small-novel-manifest";

const browser = browserForTests();

/** A device on which a novel is open at one of its chapters. */
async function deviceWithNovel(
  novel: LongWorkspaceIndex,
  chapter: number,
): Promise<BrowserContext> {
  const texts = await novelFiles(novel, chapter);
  const device = await browser.newDevice();
  await withAppFiles(device, (files) =>
    Promise.all(texts.map(([path, text]) => files.writeText(`quillmere-v1/${path}`, text))),
  );
  return device;
}

async function novelFiles(novel: LongWorkspaceIndex, chapter: number) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  // The manifest takes over the novel's book id, so that both describe the same book.
  const manifest = { ...smallNovelManifest(), id: novel.bookId };
  await novelsOn(device).novels.create(novelSeed(manifest, novel));
  const app = composeApp(device).getState();
  await app.initialize();
  // Selecting the chapter before the files are read makes the copied workspace one in which this
  // chapter is already open.
  await app.selectWorkspaceDocument(openedDocument(novel, `file_chapter_${chapter}:body`));
  const texts = Object.entries(await textsIn(storageOn(device).backend));
  if (novel.chapters.length < 100) return texts;
  // A large novel has tens of thousands of files, and few of them are ever opened here.
  const near = [chapter, chapter + 1].map((n) => `file_chapter_${n}:`);
  // Files outside the three folders are all kept. Inside them, only texts that begin with the id
  // of the open chapter or the next one stay: for chapter 2900 these are "file_chapter_2900:" and
  // "file_chapter_2901:". The colon keeps chapter 290 from matching 2900. A test that opens any
  // other chapter of a large novel would lack its text.
  return texts.filter(
    ([path, text]) =>
      !/\/long\/(chapters|continuity|ledger)\//.test(path) ||
      near.some((id) => text.startsWith(id)),
  );
}

const chapter = (page: Page, n: number) => button(page, `第 ${n} 章`);
const drawer = (page: Page) => page.getByRole("dialog", { name: "导航" });

/**
 * Returns only once the list is there, so that callers can count or measure rows at once.
 */
async function openDrawer(page: Page): Promise<void> {
  await button(page, "打开导航").click();
  await page.getByTestId("workspace-reorder-list").waitFor();
}

async function openApp(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(inject("app"));
  await showPage(page, "写作");
  await openDrawer(page);
  return page;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

/** The centre of a row, once the drawer has stopped moving. `hover` would scroll the list. */
async function middleOf(row: Locator): Promise<Point> {
  const measure = async () => {
    const box = await row.boundingBox();
    if (!box) throw new Error("The row is not rendered.");
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  };
  // The position counts as settled when two measurements 100 ms apart are exactly equal. A drag
  // that began at an earlier point could press a different row.
  let before = await measure();
  for (;;) {
    await row.page().waitForTimeout(100);
    const now = await measure();
    if (now.x === before.x && now.y === before.y) return now;
    before = now;
  }
}

test("a novel of 3,000 chapters opens at the current chapter, and renders only nearby rows", async () => {
  const novel = generatedNovel({ volumes: 20, characters: 0, recorded: 2890 });
  const page = await openApp(await deviceWithNovel(novel, 2900));
  // The vertical distance in pixels between the middle of the scrolling area and the middle of the
  // row of chapter n.
  const offCentre = async (n: number) => {
    const works = await middleOf(page.getByTestId("drawer-works"));
    return Math.abs(works.y - (await middleOf(chapter(page, n))).y);
  };
  await expect.poll(() => offCentre(2900)).toBeLessThan(2);
  expect(await chapter(page, 2900).getAttribute("aria-current")).toBe("true");

  const rows = page.getByTestId(/^workspace-tree-node-/);
  expect(await rows.count()).toBeLessThan(60);
  // The wheel scrolls whatever is under the mouse, so the mouse has to be over the list first.
  await chapter(page, 2900).hover();
  await page.mouse.wheel(0, -100_000);
  await button(page, "世界观，5").waitFor();
  await page.mouse.wheel(0, 100_000);
  await chapter(page, 3000).waitFor();
  expect(await rows.count()).toBeLessThan(60);

  // Goes back 4,312 pixels from the end of the list. Chapter 2901 lies 99 chapters before the last
  // one and has to be rendered before it can be clicked.
  await page.mouse.wheel(0, -98 * 44);
  await chapter(page, 2901).click();
  await drawer(page).waitFor({ state: "detached" });
  // The recording starts while the drawer is closed, so it holds exactly the rows that reopening
  // mounts. A list that first rendered its top and then jumped to the chapter would show up here,
  // though not in a count of the rows present at the end.
  const mounted = await watchMountedRows(page);
  await openDrawer(page);
  expect(await chapter(page, 2901).getAttribute("aria-current")).toBe("true");
  await expect.poll(() => offCentre(2901)).toBeLessThan(2);
  expect(await mounted.evaluate((names) => names.length)).toBeLessThan(60); // each of them once
});

/** Records the labels of all rows mounted from now on, even for a single frame. */
function watchMountedRows(page: Page) {
  // The handle refers to the array inside the page, which the observer goes on filling. Reading
  // its length later therefore gives the count at that moment, and a row that is mounted twice
  // counts twice.
  return page.evaluateHandle(() => {
    const names: (string | null)[] = [];
    new MutationObserver((changes) => {
      for (const added of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        if (!(added instanceof Element)) continue;
        const rows = added.querySelectorAll('[data-testid^="workspace-tree-node-"]');
        names.push(...[...rows].map((row) => row.ariaLabel));
      }
    }).observe(document.body, { childList: true, subtree: true });
    return names;
  });
}

describe("chapters", () => {
  // Two chapters are in the ledger.
  const novel = generatedNovel({ chapters: 40, volumes: 1, characters: 0, recorded: 2 });

  // Reads the chapter numbers of the first six rows, so "第 5 章" gives 5. The list has to be
  // scrolled to its top, since only nearby rows are rendered.
  const order = async (page: Page) => {
    const rows = await page.getByTestId(/^workspace-reorder-row-/).allTextContents();
    return rows.slice(0, 6).map((label) => Number(label.match(/\d+/)?.[0]));
  };
  // Waiting for the end matters when the same message is expected twice in a row: a toast left
  // over from the first action would otherwise pass for the second one.
  const expectToastAndItsEnd = async (page: Page, message: string) => {
    const toast = page.getByRole("alert", { name: message });
    await toast.waitFor();
    await toast.waitFor({ state: "detached" });
  };

  /** A long press either starts a drag, which locks the drawer's scrolling, or shows a refusal. */
  const waitForLongPress = (page: Page) =>
    page.waitForFunction((refusal) => {
      // This function runs in the page and cannot see the constants of the test, which is why the
      // refusal is handed over as an argument.
      const works = document.querySelector('[data-testid="drawer-works"]');
      const isDragging = works !== null && getComputedStyle(works).overflowY === "hidden";
      // Not just any toast: the chat's notice about a missing model may still be showing.
      return isDragging || document.querySelector('[role="alert"]')?.textContent?.includes(refusal);
    }, RECORDED_CHAPTER_ORDER_MESSAGE);

  // The pointer stays still until the long press has taken effect, and only then moves, in five
  // steps. With equal points it is a long press without a drag.
  async function dragByMouse(page: Page, from: Point, to: Point): Promise<void> {
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    await waitForLongPress(page);
    await page.mouse.move(to.x, to.y, { steps: 5 });
    await page.mouse.up();
  }

  // Sends raw touch events through the browser's debugging protocol. The finger moves only
  // vertically: from y 300 to y 200 it passes 280, 260, 240, 220 and 200. The final event has no
  // touch points, because no finger is left on the screen.
  async function dragByFinger(page: Page, from: Point, to: Point): Promise<void> {
    const debug = await page.context().newCDPSession(page);
    const touch = (type: "touchStart" | "touchMove" | "touchEnd", at?: Point) =>
      debug.send("Input.dispatchTouchEvent", { type, touchPoints: at ? [at] : [] });
    await touch("touchStart", from);
    await waitForLongPress(page);
    for (const share of [0.2, 0.4, 0.6, 0.8, 1]) {
      await touch("touchMove", { x: from.x, y: from.y + share * (to.y - from.y) });
    }
    await touch("touchEnd");
  }

  // A point in the upper part of a row, where a drop puts the dragged chapter before that row:
  // chapter 5 dropped above chapter 3 gives 1, 2, 5, 3, 4, 6.
  const above = ({ x, y }: Point) => ({ x, y: y - 10 });

  test("are dragged by mouse and finger, and stay where they were put", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    await dragByMouse(
      page,
      await middleOf(chapter(page, 5)),
      above(await middleOf(chapter(page, 3))),
    );
    await expectToastAndItsEnd(page, "成功：顺序已保存。");
    expect(await order(page)).toEqual([1, 2, 5, 3, 4, 6]);

    await dragByFinger(
      page,
      await middleOf(chapter(page, 6)),
      above(await middleOf(chapter(page, 3))),
    );
    await expectToastAndItsEnd(page, "成功：顺序已保存。");
    expect(await order(page)).toEqual([1, 2, 5, 6, 3, 4]);

    // After a reload nothing is left in the page's memory, so the order has to come from what was
    // saved.
    await page.reload();
    await openDrawer(page);
    expect(await order(page)).toEqual([1, 2, 5, 6, 3, 4]);
  });

  test("auto-scroll the list when dragged to its edge", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    const from = await middleOf(chapter(page, 4));
    const works = await page.getByTestId("drawer-works").boundingBox();
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    await waitForLongPress(page);
    // The mouse stops 20 pixels above the lower edge and moves no more, so chapter 35 can only
    // come into view if the list scrolls by itself.
    await page.mouse.move(from.x, (works?.y ?? 0) + (works?.height ?? 0) - 20, { steps: 3 });
    await chapter(page, 35).waitFor();
    await page.mouse.up();
    await expectToastAndItsEnd(page, "成功：顺序已保存。");
    // Back to the top, where the first six rows no longer include chapter 4.
    await page.mouse.wheel(0, -10_000);
    expect(await order(page)).toEqual([1, 2, 3, 5, 6, 7]);
  });

  test("are moved by the keyboard, which stays on the row", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    await chapter(page, 3).focus();
    // The plain arrow only moves the focus, from chapter 3 to chapter 4. With Alt, the focused
    // chapter itself moves, so 4 changes places with 5.
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Alt+ArrowDown");
    await expectToastAndItsEnd(page, "成功：顺序已保存。");
    expect(await order(page)).toEqual([1, 2, 3, 5, 4, 6]);
    await chapter(page, 4).and(page.locator(":focus")).waitFor();
  });

  test("show their new order while it is saved, and go back when that fails", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    // The save is made to fail and is also held back, so the new order can be seen before the
    // error arrives. Meanwhile the other rows are disabled, and both the order and the rows must
    // recover after the failure.
    await fillDisk(page);
    const freeDisk = await holdDisk(page);
    await chapter(page, 4).press("Alt+ArrowDown");
    await expect.poll(() => order(page)).toEqual([1, 2, 3, 5, 4, 6]);
    expect(await chapter(page, 6).isDisabled()).toBe(true);
    await freeDisk();
    await page.getByRole("alert", { name: /^错误：/ }).waitFor();
    await expect.poll(() => order(page)).toEqual([1, 2, 3, 4, 5, 6]);
    expect(await chapter(page, 6).isDisabled()).toBe(false);
  });

  test("stay where the ledger has recorded them, and no other passes them", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    const refusal = "错误：已写入连续性账本的章节位置固定，其他章节也不能越过它们调整顺序。";
    // Chapters 1 and 2 are recorded. The three attempts cover an unrecorded chapter dragged above
    // a recorded one, a recorded chapter dragged down, and chapter 3 moved by keyboard past
    // chapter 2.
    await dragByMouse(
      page,
      await middleOf(chapter(page, 4)),
      above(await middleOf(chapter(page, 1))),
    );
    await expectToastAndItsEnd(page, refusal);
    await dragByMouse(page, await middleOf(chapter(page, 1)), await middleOf(chapter(page, 4)));
    await expectToastAndItsEnd(page, refusal);
    await chapter(page, 3).press("Alt+ArrowUp");
    await expectToastAndItsEnd(page, refusal);
    expect(await order(page)).toEqual([1, 2, 3, 4, 5, 6]);
  });

  test("are not opened by a long press without a drag", async () => {
    const page = await openApp(await deviceWithNovel(novel, 3));
    const row = await middleOf(chapter(page, 5));
    // The chapter that was open stays current after both presses. The plain click that follows
    // proves that the same row can still be opened.
    await dragByMouse(page, row, row);
    await dragByFinger(page, row, row);
    expect(await chapter(page, 3).getAttribute("aria-current")).toBe("true");
    await chapter(page, 5).click();
    await drawer(page).waitFor({ state: "detached" });
  });
});
