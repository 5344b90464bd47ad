/*
 * Checks the dialog that manages a short story's plot stages, characters and writing context, down
 * to the files it leaves on the disk. A test writes a book into the storage of a new device with
 * deviceWithBook, lets openStructure start the app and walk to the dialog, and then works through
 * buttons, fields and toasts. To see the result, storedBook closes the page and reads the manifest
 * and the texts back, so a test that goes on afterwards has to open the same device again. Some
 * tests hold, fill or stop the disk to see what a slow, full or killed save leaves behind.
 */
import type { BrowserContext, Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { type BookProjectManifest, bookFileReferences } from "@/domain/books/manifest";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  expectToast,
  field,
  radio,
  showPage,
  tab,
  toggle,
} from "../support/browser/author";
import { fillDisk, holdDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import { smallBook } from "../support/works/small-book";

const browser = browserForTests();
const BOOK = "quillmere-v1/catalog-projects/books/book_small";
/**
 * The leading blanks, the two empty lines in a row, the emoji of two code points and the final
 * line break would show if a conversion trimmed or split the text.
 */
const CHARACTERS = "  守塔人林深，怕水。\n\n\n她的妹妹 👧🏻 不见了。\n";

/** A device with the short story 雨夜来客. */
async function deviceWithBook(manifest = smallBook()): Promise<BrowserContext> {
  const device = await browser.newDevice();
  await withAppFiles(device, async (files) => {
    // Writes a file for each reference in the manifest, so that the book is complete on the disk.
    // They are empty but for doc_characters.
    for (const { id, path } of bookFileReferences(manifest)) {
      await files.writeText(`${BOOK}/${path}`, id === "doc_characters" ? CHARACTERS : "");
    }
    await files.writeText(`${BOOK}/quillmere.json`, JSON.stringify(manifest));
  });
  return device;
}

async function openStructure(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(inject("app"));
  await showPage(page, "写作");
  await button(page, "打开导航").click();
  await button(page, "雨夜来客更多操作").click();
  await page.getByRole("menuitem", { name: "结构管理" }).click();
  // The choice of style is on the tab that is shown first, so the dialog is ready once it appears.
  await radio(page, "条目样式").waitFor();
  return page;
}

/** Reads what is on the disk of the book, once the app is closed. */
async function storedBook(device: BrowserContext, page: Page) {
  // Closed first, so that no later write of the app can change what is read here.
  await page.close();
  return withAppFiles(device, async (files) => {
    const manifest: BookProjectManifest = JSON.parse(
      await files.readText(`${BOOK}/quillmere.json`),
    );
    const texts = await Promise.all(
      manifest.documents.map(
        async ({ title, path }) => [title, await files.readText(`${BOOK}/${path}`)] as const,
      ),
    );
    const names = async (folder: string) => (await files.list(folder)).map(({ name }) => name);
    // The texts are keyed by title, so of two documents with the same title just the later one
    // would be left.
    return {
      manifest,
      texts: Object.fromEntries(texts),
      stageFiles: await names(`${BOOK}/stages`),
    };
  });
}

describe("the plot stages of a short story", () => {
  test("are made, switched, moved and deleted, with their files and their place in the drawer", async () => {
    const device = await deviceWithBook();
    const page = await openStructure(device);
    await tab(page, "剧情结构管理").click();

    await button(page, "新建结构").click();
    // The blanks around the name don't count in the comparison, so this equals the existing 剧情设计
    // and is refused.
    await field(page, "剧情结构名称").fill(" 剧情设计 ");
    await field(page, "剧情结构说明").fill("写清每次反转。");
    await button(page, "保存").click();
    await expectToast(page, "错误：剧情结构“剧情设计”已经存在。");
    // A refused save leaves the form open with what was typed, so just the name has to be
    // corrected.
    expect(await field(page, "剧情结构说明").inputValue()).toBe("写清每次反转。");
    await field(page, "剧情结构名称").fill(" 反转设计 ");
    await field(page, "剧情结构名称").press("Enter"); // leads on to the description
    await button(page, "保存").click();
    await expectToast(page, "成功：剧情结构已创建。");

    await button(page, "上移反转设计").click();
    await expectToast(page, "成功：剧情结构顺序已更新。");
    await toggle(page, "关闭导语设计").click();
    await expectToast(page, "成功：已关闭该剧情结构。");
    await button(page, "删除大纲").click();
    await page.getByText("“大纲”及对应 Markdown 内容会被永久删除，此操作无法撤销。").waitFor();
    await button(page, "删除").click();
    await expectToast(page, "成功：剧情结构已删除。");

    await page.keyboard.press("Escape"); // closes the structure, and not the drawer below it
    // The pattern ends the name at a comma or at its end, so that 剧情设计 doesn't match.
    await page.getByRole("button", { name: /^剧情(，|$)/ }).click();
    await button(page, "反转设计").waitFor();
    expect(await button(page, "剧情设计").count()).toBe(1);
    // This stage still exists, but the drawer leaves out what is switched off.
    expect(await button(page, "导语设计").count()).toBe(0);

    const { manifest, texts, stageFiles } = await storedBook(device, page);
    const stages = manifest.plotStages.map(({ title, enabled, order }) => [title, enabled, order]);
    // After the deletion the orders run from 1 without a gap, and the stage that is switched off
    // keeps its place among them.
    expect(stages).toEqual([
      ["剧情设计", true, 1],
      ["导语设计", false, 2],
      ["反转设计", true, 3],
    ]);
    expect(texts.反转设计).toBe("");
    // The file of a new stage is named after its id and not its title; index 2 is 反转设计.
    expect(stageFiles).toContain(`${manifest.plotStages[2]?.id}.md`);
    expect(stageFiles).not.toContain("outline.md");
  });

  test("always keep one that is switched on", async () => {
    const page = await openStructure(await deviceWithBook());
    await tab(page, "剧情结构管理").click();
    await toggle(page, "关闭导语设计").click();
    // The label names what a click would do, so it turns from 关闭 to 启用 once the stage is off. That
    // leaves 剧情设计 as the last one on.
    await toggle(page, "启用导语设计").waitFor();

    await toggle(page, "关闭剧情设计").click();
    await expectToast(page, "错误：至少需要保留一个启用的剧情结构项。");
    expect(await toggle(page, "关闭剧情设计").isChecked()).toBe(true);
    // Here the refusal comes after the deletion was confirmed, and the row has to stay.
    await button(page, "删除剧情设计").click();
    await button(page, "删除").click();
    await expectToast(page, "错误：请先启用其他剧情结构，再删除当前项。");
    await button(page, "编辑剧情设计").waitFor();
  });
});

test("the structure can't be left while a change is being saved", async () => {
  const page = await openStructure(await deviceWithBook());
  await tab(page, "剧情结构管理").click();
  // The list is on the screen before the disk is held, so what hangs afterwards is the save and
  // not the loading.
  await button(page, "下移剧情设计").waitFor();
  const freeDisk = await holdDisk(page);
  await button(page, "下移剧情设计").click();
  await page.getByRole("progressbar", { name: "保存中" }).waitFor();
  expect(await tab(page, "人物结构管理").isDisabled()).toBe(true);
  // Escape, a click outside and a step back are tried while the save hangs, and the dialog has to
  // outlast all three.
  await page.keyboard.press("Escape");
  await page.mouse.click(5, 5);
  await page.goBack();
  await freeDisk();
  await expectToast(page, "成功：剧情结构顺序已更新。");
  // With the save done, one step back closes the dialog and leaves the drawer below it open. The
  // step that was blocked before must not have used up the history entry for this.
  await page.goBack();
  await tab(page, "剧情结构管理").waitFor({ state: "detached" });
  await button(page, "雨夜来客更多操作").waitFor();
});

test("a long text never pushes the button that saves it out of a small screen", async () => {
  const page = await openStructure(await deviceWithBook());
  await page.setViewportSize({ width: 360, height: 640 });
  const isInSight = (name: string) =>
    button(page, name).evaluate((it) => {
      // Tests the middle of the button, 2 pixels above its lower edge. Outside the window
      // elementFromPoint gives null, and contains(null) is false: with a window height of 640, a
      // lower edge at 650 is tested at 648 and fails. Another element lying over the button fails
      // too.
      const { left, bottom, width } = it.getBoundingClientRect();
      return it.contains(document.elementFromPoint(left + width / 2, bottom - 2));
    });
  await tab(page, "短篇上下文").click();
  await field(page, "短篇上下文内容").fill("雨。\n".repeat(300));
  expect(await isInSight("保存短篇上下文")).toBe(true);
  await tab(page, "剧情结构管理").click();
  // The 300 lines are unsaved, so the change of tab raises a question that has to be answered
  // first.
  await button(page, "放弃填写").click();
  await button(page, "编辑剧情设计").click();
  await field(page, "剧情结构说明").fill("雨。\n".repeat(300));
  expect(await isInSight("保存")).toBe(true);
});

test("no tap takes an unsaved text away unasked", async () => {
  const page = await openStructure(await deviceWithBook());
  await tab(page, "短篇上下文").click();
  const text = field(page, "短篇上下文内容");
  await text.fill("少用副词。");
  // The point 5, 5 lies outside the dialog. The same click closes it at the end of the test, when
  // nothing is unsaved any more.
  await page.mouse.click(5, 5);
  await expectToast(page, "提示：内容尚未保存，窗口保持打开。");
  // Both ways out have to ask. Cancelling the question keeps the dialog and its text, so that the
  // next way can be tried.
  for (const leaving of [tab(page, "剧情结构管理"), button(page, "关闭结构管理").last()]) {
    await leaving.click();
    await page.getByRole("dialog", { name: "放弃未保存的填写？" }).waitFor();
    await button(page, "取消").click();
  }
  expect(await text.inputValue()).toBe("少用副词。");
  await button(page, "保存短篇上下文").click();
  await expectToast(page, "成功：短篇上下文已保存。");
  await page.mouse.click(5, 5);
  await text.waitFor({ state: "detached" });
});

test("a form that is cancelled asks once a long text was typed", async () => {
  const page = await openStructure(await deviceWithBook());
  await tab(page, "剧情结构管理").click();
  await button(page, "编辑剧情设计").click();
  // Nothing was typed yet, so the form closes unasked and the edit button can be clicked again.
  await button(page, "取消").click();
  await button(page, "编辑剧情设计").click();
  await field(page, "剧情结构说明").fill("雨越下越大。");
  await button(page, "取消").click();
  const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
  await question.getByRole("button", { name: "取消" }).click(); // the form has one too
  expect(await field(page, "剧情结构说明").inputValue()).toBe("雨越下越大。");
  await button(page, "取消").click();
  await button(page, "放弃填写").click();
  await button(page, "编辑剧情设计").waitFor();
});

describe("the characters of a short story", () => {
  const convert = async (page: Page, to: string) => {
    await radio(page, to).click();
    await button(page, "确认转换").click();
  };

  test("go from one text to single entries and back without a lost word", async () => {
    const device = await deviceWithBook();
    const page = await openStructure(device);
    await convert(page, "条目样式");
    await expectToast(page, "成功：人物结构样式已转换。");
    await button(page, "编辑人物设定").waitFor();
    const list = await storedBook(device, page);
    // The text becomes a single entry, character for character, beside an empty overview. It isn't
    // split at its empty lines.
    expect(list.texts).toMatchObject({ 概览: "", 人物设定: CHARACTERS });

    const again = await openStructure(device);
    // The second name differs in case alone and is refused, which leaves one new entry.
    for (const name of ["Anna", "anna"]) {
      await button(again, "新建人物").click();
      await field(again, "人物条目名称").fill(name);
      await button(again, "保存").click();
    }
    await expectToast(again, "错误：人物条目“anna”已经存在。");
    expect(await field(again, "人物条目名称").inputValue()).toBe("anna");
    await button(again, "取消").click();
    await button(again, "上移Anna").click();
    await expectToast(again, "成功：人物条目顺序已更新。");
    await convert(again, "文本样式");
    await expectToast(again, "成功：人物结构样式已转换。");
    const text = await storedBook(device, again);
    // Entries become headings in the order of the list, so Anna, moved up, comes first and has no
    // text below. The empty overview adds nothing, and the blanks at both ends of the text are
    // gone.
    expect(text.texts.人物设计).toBe(`# Anna\n\n# 人物设定\n\n${CHARACTERS.trim()}`);
  });

  test("are virtualized in a long list, which keeps its scroll position during an edit", async () => {
    const page = await openStructure(await deviceWithBook(bookWithCharacters(200)));
    const edit = button(page, "编辑人物 40");
    const isReached = () =>
      edit.evaluateAll((rows) =>
        rows.some((row) => row.getBoundingClientRect().bottom < window.innerHeight),
      );
    // Puts the mouse over the list, so that the wheel scrolls it.
    await button(page, "编辑人物 1").hover();
    // In small steps: Playwright's own scrolling fails when the list unmounts the row meanwhile.
    while (!(await isReached())) await page.mouse.wheel(0, 300);
    await edit.click();
    const place = await edit.boundingBox();
    // Enter saves here, unlike in the form of a plot stage, where it leads on to the description.
    await field(page, "人物条目名称").press("Enter");
    await expectToast(page, "成功：人物条目已更新。");
    await expect.poll(() => edit.evaluate((it) => it === document.activeElement)).toBe(true);
    // The same place on the screen means that the list has neither jumped nor been scrolled by the
    // returning focus.
    expect(await edit.boundingBox()).toEqual(place);
    expect(await button(page, /^编辑/).count()).toBeLessThan(80);
  });

  // Builds a book in the list format. An entry and its document have to agree on the document id:
  // entry 40 is character_40, points to doc_character_40 and has its text in
  // stages/characters/character_40.md.
  function bookWithCharacters(count: number): BookProjectManifest {
    const book = smallBook();
    const items = Array.from({ length: count }, (_, i) => ({
      id: `character_${i + 1}`,
      title: `人物 ${i + 1}`,
      order: i + 1,
      documentId: `doc_character_${i + 1}`,
    }));
    const documents = items.map(({ id, title, documentId }) => ({
      id: documentId,
      title,
      path: `stages/characters/${id}.md`,
      createdAt: book.createdAt,
      updatedAt: book.updatedAt,
    }));
    return {
      ...book,
      characterStructure: { format: "list", overviewDocumentId: "doc_characters", items },
      documents: [...book.documents, ...documents],
    };
  }

  test.each([
    ["条目样式", "quillmere.json"],
    ["条目样式", "characters.md"],
    ["文本样式", "quillmere.json"],
  ])("are all there when the page is killed on the way to %s, before %s", async (to, file) => {
    const device = await deviceWithBook();
    const page = await openStructure(device);
    // The way back to text starts from a list, which has to be made before the stop is installed.
    // Otherwise this first conversion would already hang.
    if (to === "文本样式") {
      await convert(page, "条目样式");
      await expectToast(page, "成功：人物结构样式已转换。");
    }
    await stopBeforeWriting(page, file);
    await convert(page, to);
    await page.waitForFunction(() => "stopped" in window);
    const { texts } = await storedBook(device, page);
    // The texts were read through the stored manifest, so the full text has to be in a document
    // that the book still knows, not just somewhere on the disk.
    expect(Object.values(texts)).toContain(CHARACTERS);

    const restarted = await openStructure(device);
    // The kill may leave the old or the new style behind, so the restarted app converts to the one
    // that it doesn't have.
    const inList = (await button(restarted, "编辑人物设定").count()) > 0;
    await convert(restarted, inList ? "文本样式" : "条目样式");
    await expectToast(restarted, "成功：人物结构样式已转换。");
    const { texts: converted } = await storedBook(device, restarted);
    expect(Object.values(converted).join("\n")).toContain(CHARACTERS.trim());
  });

  /** Makes all writes hang from the first write of this file on. */
  async function stopBeforeWriting(page: Page, file: string): Promise<void> {
    await page.evaluate((name) => {
      const put = IDBObjectStore.prototype.put;
      IDBObjectStore.prototype.put = function (value, key) {
        // The name of a file is the third part of its key. Writes with another name, or with a key
        // that is no array, pass until the stop has happened.
        if (!("stopped" in window) && !(Array.isArray(key) && key[2] === name)) {
          return put.call(this, value, key);
        }
        Object.assign(window, { stopped: true });
        // The abort also drops earlier writes of the same transaction, as a kill would. The empty
        // object returned is no real request, so neither success nor an error is ever reported on
        // it.
        this.transaction.abort();
        return {} as IDBRequest<IDBValidKey>;
      };
    }, file);
  }
});

describe("the writing context of a work", () => {
  test("stays as typed when the disk is full, and is saved once there is space again", async () => {
    const device = await deviceWithBook();
    const limit = 10_000;
    // One character over the limit: the app shows the first 10,000 and has to warn that there is
    // more.
    await withAppFiles(device, (files) =>
      files.writeText(`${BOOK}/AGENTS.md`, "雨".repeat(limit + 1)),
    );
    const page = await openStructure(device);
    await tab(page, "短篇上下文").click();
    await expectToast(page, "提醒：短篇上下文过长，当前只显示前 10000 个字符。");
    const text = field(page, "短篇上下文内容");
    expect(await text.inputValue()).toBe("雨".repeat(limit));
    // Nothing was typed yet, so the shortened view can't be saved over the longer file.
    expect(await button(page, "保存短篇上下文").isDisabled()).toBe(true);

    await text.fill("😀".repeat(limit + 1));
    await page.getByText("已超过最大字符数，请精简后保存。").waitFor();
    expect(await button(page, "保存短篇上下文").isDisabled()).toBe(true);
    // The limit counts code points and not UTF-16 units: 10,000 of this emoji are 20,000 units
    // long and still fit, while one more was refused above.
    const longest = "😀".repeat(limit);
    await text.fill(longest);

    const restoreWrites = await fillDisk(page);
    await button(page, "保存短篇上下文").click();
    await page.getByRole("dialog", { name: "删除没有显示的部分？" }).waitFor();
    await button(page, "保存并删除其余").click();
    await expectToast(page, "错误：无法写入本地工作区文件。请检查存储空间。");
    expect(await text.inputValue()).toBe(longest);

    await restoreWrites();
    await button(page, "保存短篇上下文").click();
    // The failed save left the longer file in place, so the question about its hidden part comes
    // again.
    await button(page, "保存并删除其余").click();
    await expectToast(page, "成功：短篇上下文已保存。");
    await page.close();
    const stored = await withAppFiles(device, (files) => files.readText(`${BOOK}/AGENTS.md`));
    expect(stored).toBe(longest);
  });
});
