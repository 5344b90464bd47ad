/*
 * Checks the manuscript editor in a browser: typing, undo, saving, find and replace, and keeping
 * the reading position. Most tests put a novel with given texts on a new device, open the app at
 * one document, act through real keys, gestures or buttons, and compare the value of the text
 * field. Tests of saving wait until the status message is gone and then reload, so that the text
 * they compare comes from storage. Some checks run inside the page, where layout, caret and
 * highlights can be measured.
 */
import type { BrowserContext, Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  expectToast,
  manuscript,
  reloadApp,
  showPage,
  tab,
} from "../support/browser/author";
import { browserForTests } from "../support/browser/pages";
import { generatedNovel } from "../support/works/novel";
import { writeOpenNovel } from "../support/works/open-novel";

const browser = browserForTests();

/**
 * Two of the three chapters are recorded, among them chapter 1, whose ledger text the last test
 * opens.
 */
const NOVEL = generatedNovel({ chapters: 3, volumes: 1, characters: 1, recorded: 2 });
const FIRST = "file_chapter_1:body";
const SECOND = "file_chapter_2:body";

/**
 * A text field reports every line break as "\n", so a text stored with "\r\n" is compared with
 * "\n" here.
 */
const written = (page: Page) => manuscript(page).inputValue();
/**
 * A failed save also shows a status, so this wait does not end while the failure is displayed.
 */
const saved = (page: Page) => page.getByRole("status").waitFor({ state: "detached" });

async function deviceWith(texts: Record<string, string>, open = SECOND): Promise<BrowserContext> {
  const device = await browser.newDevice();
  // Both chapters start out empty, and the given texts override that because they are spread last.
  const all = { [FIRST]: "", [SECOND]: "", ...texts };
  await withAppFiles(device, (files) =>
    writeOpenNovel(files, { novel: NOVEL, documentId: open, texts: all }),
  );
  return device;
}

async function openText(text: string, open = SECOND): Promise<Page> {
  const page = await (await deviceWith({ [open]: text }, open)).newPage();
  await page.goto(inject("app"));
  await showPage(page, "写作");
  await manuscript(page).waitFor();
  return page;
}

/** Starts editing at the end of the text. */
async function focusAtEnd(page: Page): Promise<void> {
  await manuscript(page).click();
  await page.keyboard.press("Control+End");
}

/** Types pinyin through an IME composition and commits the word. */
async function compose(page: Page, pinyin: string, word: string): Promise<void> {
  const debug = await page.context().newCDPSession(page);
  // For "deng" the composition grows through "d", "de", "den" and "deng". The inserted word then
  // replaces it, so none of the pinyin may remain in the text.
  for (let end = 1; end <= pinyin.length; end += 1) {
    const text = pinyin.slice(0, end);
    await debug.send("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
  }
  await debug.send("Input.insertText", { text: word });
}

describe("writing", () => {
  test("keeps every letter, however fast it comes, over a reload", async () => {
    const page = await openText("夜里。");
    await focusAtEnd(page);
    // Every seventh character, starting with the first, is a line break and the others are digits:
    // "\n123456\n890123\n" and so on. With the 3 characters before and the 5 after, the 400 make
    // the 408 that the counter must show, line breaks included.
    const letters = Array.from({ length: 400 }, (_, at) => (at % 7 ? at % 10 : "\n")).join("");
    await page.keyboard.type(letters);
    await compose(page, "tatuikaimen", "他推开门。");
    expect(await written(page)).toBe(`夜里。${letters}他推开门。`);
    await page.getByLabel("408 个字符").waitFor();
    await saved(page);
    await reloadApp(page);
    expect(await written(page)).toBe(`夜里。${letters}他推开门。`);
  });

  test("undoes and redoes in the steps in which it was typed", async () => {
    const page = await openText("夜里。");
    await focusAtEnd(page);
    await page.keyboard.type("abc");
    await compose(page, "tatuikaimen", "他推开门。");
    await page.keyboard.press("Enter");
    await compose(page, "deng", "灯");
    const steps = ["夜里。", "夜里。abc", "夜里。abc他推开门。", "夜里。abc他推开门。\n"];

    // The text now ends in "灯", which is not in the list, so the first undo leads to the last
    // step. Each later one takes back the line break, the composed sentence and the three letters
    // in turn.
    for (const before of steps.toReversed()) {
      await page.keyboard.press("Control+z");
      expect(await written(page)).toBe(before);
    }
    expect(await button(page, "撤销").isDisabled()).toBe(true);
    for (const after of [...steps.slice(1), `${steps.at(-1)}灯`]) {
      await button(page, "还原").click();
      expect(await written(page)).toBe(after);
    }
    // The buttons were clicked, yet the field must have the focus again, or the next key would not
    // reach the text. Typing after that leaves nothing to redo.
    await manuscript(page).and(page.locator(":focus")).waitFor();
    await page.keyboard.type("x");
    expect(await written(page)).toBe(`${steps.at(-1)}灯x`);
    expect(await button(page, "还原").isDisabled()).toBe(true);
  });

  test("undoes a run of typing in one step, and restores the caret", async () => {
    const page = await openText("夜里。\n门开着。");
    const caret = () =>
      manuscript(page).evaluate((area) => (area as HTMLTextAreaElement).selectionStart);
    await focusAtEnd(page);
    // With a delay, so that a frame is painted between two keys.
    for (const key of ["Home", ..."abcd", "Backspace", "Backspace", "Backspace"]) {
      await page.keyboard.press(key, { delay: 40 });
    }
    // Home puts the caret at offset 4, after "夜里。" and its line break. The four letters move it to
    // 8, and three Backspaces leave only "a". The first undo restores all the deleted letters at
    // once, the second removes all the typed ones.
    for (const [text, position] of [
      ["夜里。\nabcd门开着。", 8],
      ["夜里。\n门开着。", 4],
    ] as const) {
      await page.keyboard.press("Control+z");
      expect(await written(page)).toBe(text);
      expect(await caret()).toBe(position);
    }
  });

  test.each([
    ["at the end of the text", "Control+End"],
    ["in the middle of it", "Control+Home"],
  ])("keeps space below the line being typed %s", async (_, key) => {
    const page = await openText("雨还在下。\n".repeat(60));
    await manuscript(page).click();
    await page.keyboard.press(key);
    await page.keyboard.type(`${"\n".repeat(30)}x`);
    const linesBelowCaret = () =>
      manuscript(page).evaluate((area: HTMLTextAreaElement) => {
        const { lineHeight, paddingTop } = getComputedStyle(area);
        const line = area.value.slice(0, area.selectionEnd).split("\n").length;
        const visibleEnd = area.scrollTop + area.clientHeight - Number.parseFloat(paddingTop);
        return visibleEnd / Number.parseFloat(lineHeight) - line;
      });
    await expect.poll(linesBelowCaret).toBeGreaterThan(1.5);
  });

  test("begins with a tap, and not with a swipe", async () => {
    const page = await openText("雨还在下。\n".repeat(200));
    const debug = await page.context().newCDPSession(page);
    const finger = { x: 200, y: 600, gestureSourceType: "touch" } as const;
    await debug.send("Emulation.setTouchEmulationEnabled", { enabled: true });
    // A negative distance scrolls down through the text. The swipe and the later tap use the same
    // point, so only the kind of gesture differs.
    await debug.send("Input.synthesizeScrollGesture", { ...finger, yDistance: -300 });
    expect(await manuscript(page).getAttribute("inputmode")).toBe("none"); // which opens no keyboard
    // A tap too soon after a swipe only stops it, so the author taps until it counts.
    const tap = async () => {
      await debug.send("Input.synthesizeTapGesture", finger);
      return manuscript(page).getAttribute("inputmode");
    };
    await expect.poll(tap, { timeout: 30_000 }).toBe("text");
  });

  test("continues after the window loses and regains the focus", async () => {
    const page = await openText("夜里。");
    await focusAtEnd(page);
    // When a window loses focus, its field gets a blur event but stays the active element.
    await manuscript(page).dispatchEvent("focusout");
    // Lets a frame pass before the key is pressed, so that a reaction to the event that waits for
    // the next frame has taken place.
    await page.evaluate(() => new Promise(requestAnimationFrame));
    await page.keyboard.type("x");
    expect(await written(page)).toBe("夜里。x");
  });

  test.each([360, 412])("has tools whose touch areas are apart, %i px wide", async (width) => {
    const page = await openText("夜里。");
    await page.setViewportSize({ width, height: 740 });
    const tools = [
      tab(page, "预览"),
      ...["撤销", "还原", "查找", "替换"].map((name) => button(page, name)),
    ];
    // Measures the first child of each tool instead of the tool itself. The tools must be listed
    // from left to right, because each is compared with the one before it.
    const areas = await Promise.all(
      tools.map((tool) => tool.locator(":scope > :first-child").boundingBox()),
    );
    for (const [at, area] of areas.entries()) {
      const before = areas[at - 1];
      if (area && before) expect(area.x).toBeGreaterThanOrEqual(before.x + before.width);
    }
  });

  test("keeps most of a low page for the text, also while searching", async () => {
    const page = await openText("夜里。\n".repeat(40));
    for (const [width, height] of [
      [915, 212],
      [412, 480],
    ] as const) {
      await page.setViewportSize({ width, height });
      for (const tool of [null, "替换"]) {
        if (tool) await button(page, tool).click();
        // The field's share of the height that remains after subtracting 56. On the page 212
        // pixels high that leaves 156, so the field must be taller than 93.6 pixels, even with the
        // replace bar open.
        const share = async () =>
          ((await manuscript(page).boundingBox())?.height ?? 0) / (height - 56);
        await expect.poll(share).toBeGreaterThan(0.6);
      }
      // Closes the search, so that the next page size is again measured first without it.
      await button(page, "关闭查找").click();
    }
  });

  test("shows a failed save, on a narrow phone too, and loses nothing by it", async () => {
    const long = "雨".repeat(12_345);
    const page = await openText(long);
    await page.setViewportSize({ width: 360, height: 740 });
    // Every write to IndexedDB now throws as if the storage were full. The handle keeps the
    // function that puts the real method back inside the page, where it can be called later.
    const restoreWrites = await page.evaluateHandle(() => {
      const { put } = IDBObjectStore.prototype;
      IDBObjectStore.prototype.put = () => {
        throw new DOMException("The disk is full.", "QuotaExceededError");
      };
      return () => {
        IDBObjectStore.prototype.put = put;
      };
    });
    await focusAtEnd(page);
    await page.keyboard.type("x");
    await page.getByRole("status", { name: "文档保存失败" }).waitFor();
    const count = page.getByLabel("12346 个字符");
    // The whole count must be visible, not cut off by its own box, and it must end within the 360
    // pixels of the screen.
    expect(await count.evaluate((label) => label.scrollWidth <= label.clientWidth)).toBe(true);
    const { x, width } = (await count.boundingBox()) ?? { x: 0, width: 0 };
    expect(x + width).toBeLessThan(360);

    // Tries to open another chapter while the last change is unsaved. The dialog closes, but the
    // text with its "x" must stay, because leaving would lose it.
    await button(page, /^本书目录，/).click();
    await page.getByRole("radio", { name: "第 1 章" }).click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await focusAtEnd(page);
    expect(await written(page)).toBe(`${long}x`); // the chapter is not left

    await restoreWrites.evaluate((now) => now());
    // Another key gives the app a new change to save. After the reload both letters must be there,
    // the one from the failed save and this one.
    await page.keyboard.type("y");
    await saved(page);
    await reloadApp(page);
    expect(await written(page)).toBe(`${long}xy`);
  });

  test("pastes 50,000 characters, and undoes that in one step", async () => {
    const page = await openText("夜里。\r\n门开着。");
    // The sentence with its two line breaks has 13 characters, so 4,000 copies make 52,000, and
    // the cut leaves exactly 50,000. The last copy is incomplete, which would reveal a paste that
    // is trimmed to whole paragraphs.
    const pasted = "他推开门，屋里没有人。\n\n".repeat(4000).slice(0, 50_000);
    await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
    await page.evaluate((text) => navigator.clipboard.writeText(text), pasted);
    await focusAtEnd(page);
    await page.keyboard.press("Control+v");
    expect(await written(page)).toBe(`夜里。\n门开着。${pasted}`);
    await page.keyboard.press("Control+z");
    expect(await written(page)).toBe("夜里。\n门开着。");
    await page.keyboard.press("Control+Shift+z");
    await saved(page);
    await reloadApp(page);
    expect(await written(page)).toBe(`夜里。\n门开着。${pasted}`);
  });
});

describe("find and replace", () => {
  async function look(page: Page, query: string, replacement: string): Promise<void> {
    await page.getByRole("textbox", { name: "查找文字" }).fill(query);
    await page.getByRole("textbox", { name: "替换为" }).fill(replacement);
  }
  const result = (page: Page, label: string) => page.getByLabel(`匹配结果 ${label}`).waitFor();

  test("go from match to match, change one or all, and are undone at once", async () => {
    const page = await openText("林舟来了。林舟坐下。林舟不说话。");
    await button(page, "替换").click();
    await look(page, "林舟", "林周");
    await result(page, "1/3");
    // The search wraps around at both ends: back from the first match to the third, and forward
    // from there to the first, which is then the one replaced.
    await button(page, "查找上一个").click();
    await result(page, "3/3");
    await button(page, "查找下一个").click();
    await button(page, "替换当前匹配").click();
    expect(await written(page)).toBe("林周来了。林舟坐下。林舟不说话。");
    await result(page, "1/2");
    // Brings back the first name, so that replacing all finds three matches again. The single undo
    // at the end must then take back all three.
    await button(page, "撤销").click();

    await button(page, "全部替换").click();
    await expectToast(page, "成功：已替换 3 处文字");
    await result(page, "无结果");
    expect(await written(page)).toBe("林周来了。林周坐下。林周不说话。");
    await button(page, "撤销").click();
    expect(await written(page)).toBe("林舟来了。林舟坐下。林舟不说话。");
  });

  test("advance with every Enter, and highlight each match at its position", async () => {
    // Three kinds of line break are mixed on purpose. The field turns "\r\n" into one character,
    // so each of the 50 repeats is 19 characters long in storage and 18 in the field. A highlight
    // placed by stored offsets would be 50 characters off at the second match and 100 at the
    // third.
    const lines = "雨还在下。\r\n他没有回头。\r门开着。\n".repeat(50);
    const page = await openText(`林舟${lines}林舟${lines}林舟`);
    await button(page, "查找").click();
    await page.getByRole("textbox", { name: "查找文字" }).fill("林舟");
    // Filling in the query already selects the first match, so the first Enter leads to the
    // second, and the third wraps around.
    for (const label of ["2/3", "3/3", "1/3"]) {
      await page.keyboard.press("Enter");
      await result(page, label);
      await expect.poll(() => page.evaluate(textOverActiveMatch)).toBe("林舟");
    }
  });

  /** Runs in the page: what the field shows where the current match is painted. */
  function textOverActiveMatch(): string | undefined {
    const [match] = CSS.highlights.get("active-match") ?? [];
    if (!match) return undefined;
    // A highlight may hold ranges that cannot be measured, so the match is copied into a live
    // range that has a bounding box.
    const range = new Range();
    range.setStart(match.startContainer, match.startOffset);
    range.setEnd(match.endContainer, match.endOffset);
    const { left, top, height } = range.getBoundingClientRect();
    // Asks the browser which character lies one pixel inside the left edge of the painted match,
    // and reads two characters from there, the length of the query. Without a match or a field at
    // that place the result is undefined, and the caller polls again.
    const place = document.caretPositionFromPoint(left + 1, top + height / 2);
    if (!(place?.offsetNode instanceof HTMLTextAreaElement)) return undefined;
    return place.offsetNode.value.slice(place.offset, place.offset + 2);
  }

  test("treat special characters literally", async () => {
    const page = await openText("a.b\\c");
    await button(page, "替换").click();
    // As a regular expression the dot would match all five characters, and "$&" in a replacement
    // would insert the match. The second round works on the result of the first: the single
    // backslash becomes "$1" and two backslashes.
    for (const [query, replacement, text] of [
      [".", "$&", "a$&b\\c"],
      ["\\", "$1\\\\", "a$&b$1\\\\c"],
    ] as const) {
      await look(page, query, replacement);
      await button(page, "全部替换").click();
      expect(await written(page)).toBe(text);
    }
  });
});

describe("the reading position", () => {
  // Each paragraph begins with its own number, which tells where the reader is. The sentence is
  // repeated one to four times in turn, so the paragraphs differ in length.
  const LONG = Array.from(
    { length: 300 },
    (_, at) => `第 ${at + 1} 段。${"雨还在下，他没有回头。".repeat(1 + (at % 4))}`,
  ).join("\n\n");

  /** The number of the paragraph in the middle of the page. */
  const paragraph = (page: Page) =>
    page.evaluate(() => {
      // In the edit view the point falls into the field, and the last paragraph begun before it is
      // taken: a text cut off at "第 7 段。雨还" gives 7. In the preview the point falls on a piece of
      // text that is searched for its number itself. Without a number the result is NaN, which
      // fails every comparison, so a poll goes on.
      const place = document.caretPositionFromPoint(200, 520);
      const node = place?.offsetNode;
      const before =
        node instanceof HTMLTextAreaElement
          ? node.value.slice(0, place?.offset).split("\n\n").at(-1)
          : node?.textContent;
      return Number(/第 (\d+)/.exec(before ?? "")?.[1]);
    });
  const choose = (page: Page, mode: string) => page.getByRole("tab", { name: mode }).click();

  test("is kept between the edit view and the preview", async () => {
    const page = await openText(LONG);
    await manuscript(page).hover();
    await page.mouse.wheel(0, 9000);
    await expect.poll(() => paragraph(page)).toBeGreaterThan(50);
    const read = await paragraph(page);
    await choose(page, "预览");
    // The preview lays the text out differently, so fewer than five paragraphs of difference are
    // allowed there. Back in the edit view the position may be off by one at most.
    await expect.poll(() => paragraph(page)).toBeGreaterThan(read - 5);
    expect(await paragraph(page)).toBeLessThan(read + 5);
    await choose(page, "编辑");
    expect(Math.abs((await paragraph(page)) - read)).toBeLessThan(2);
  });

  test("is found again when another chapter was open", async () => {
    const device = await deviceWith({ [FIRST]: "第一章的正文。", [SECOND]: LONG });
    const page = await device.newPage();
    await page.goto(inject("app"));
    await showPage(page, "写作");
    await manuscript(page).hover();
    await page.mouse.wheel(0, 9000);
    await expect.poll(() => paragraph(page)).toBeGreaterThan(50);
    const read = await paragraph(page);
    for (const [title, text] of [
      ["第 1 章", "第一章的正文。"],
      ["第 2 章", LONG],
    ] as const) {
      await button(page, "打开导航").click();
      await button(page, title).click();
      // The other chapter must really be shown before the next step, or the return to the long one
      // would prove nothing.
      await expect.poll(() => written(page)).toBe(text);
    }
    await expect.poll(() => paragraph(page)).toBe(read); // once the drawer is out of the way

    await button(page, "查找").click(); // a search begins there, too
    await page.keyboard.type("段");
    // The character searched for occurs once in each paragraph, right after its number, so the
    // match number is also the paragraph number and can be compared with the reading position.
    const found = await page.getByLabel(/^匹配结果 \d+\/300$/).textContent();
    expect(Math.abs(Number.parseInt(found ?? "", 10) - read)).toBeLessThan(6);
  });
});

test("a text of the ledger can be read and searched, and not changed", async () => {
  const page = await openText("林舟来了。", "file_chapter_1:handoff");
  await page.getByText("只读", { exact: true }).waitFor();
  // Forcing skips the checks that Playwright makes before a click, so the attempt to type is made
  // even on a read-only field.
  await manuscript(page).click({ force: true });
  await page.keyboard.type("x");
  await button(page, "替换").click();
  await page.getByRole("textbox", { name: "查找文字" }).fill("林舟");
  // Waits for the match first, so that the disabled button cannot be explained by an empty search.
  await page.getByLabel("匹配结果 1/1").waitFor();
  expect(await button(page, "全部替换").isDisabled()).toBe(true);
  expect(await written(page)).toBe("林舟来了。");
});
