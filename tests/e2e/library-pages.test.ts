/*
 * Follows library entries through the moments that could lose their text: an agent's change, an
 * edited prompt, a switch of space or entry, a full disk, a reload and a closed window. Both tests
 * first write the entries into the device's files, then open a page and work through the screens
 * as an author does. What has been saved is judged by opening the entry anew and reading the
 * editor.
 */
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { expectAccessible } from "../support/browser/accessibility";
import { withAppFiles } from "../support/browser/app-files";
import {
  button,
  closeWindow,
  composePinyin,
  createWork,
  expectToast,
  field,
  manuscript,
  radio,
  showPage,
  waitForDocument,
  waitForNoOverlay,
  write,
} from "../support/browser/author";
import { addModel, chooseApprovalMode, sendPrompt, waitForRunEnd } from "../support/browser/chat";
import { fillDisk } from "../support/browser/page-disk";
import { browserForTests } from "../support/browser/pages";
import { startModelServer } from "../support/models/server";
import { addEntry, addLibrary } from "../support/storage/libraries";
import { appStorageOn } from "../support/storage/workspace";

const browser = browserForTests();

async function chooseEntry(page: Page, title: string): Promise<void> {
  await button(page, /^切换条目，/).click();
  // The comma ends the title in the option's name, so a longer title with the same beginning
  // doesn't match. The title goes into the pattern as it is and must hold no special characters.
  await radio(page, new RegExp(`^${title}，`)).click();
}

/** From the work's pages to the entry "雨夜". */
async function openRain(page: Page): Promise<void> {
  // The space button is pressed on the writing page, so this works from the chat as well.
  await showPage(page, "写作");
  await button(page, /^切换空间，/).click();
  await button(page, /^素材库，/).click();
  await radio(page, /^素材，/).click();
  await chooseEntry(page, "雨夜");
  await waitForDocument(page, "雨夜");
}

test("an entry is changed by the agent and by the author, and survives a closed window", async () => {
  const device = await browser.newDevice();
  await withAppFiles(device, async (files) => {
    const storage = appStorageOn({ ...memoryPlatform(), files });
    await addEntry(storage, await addLibrary(storage), "雨夜", "雨下了一夜。");
  });
  const server = await startModelServer({});
  onTestFinished(server.close);
  let page = await device.newPage();
  await addModel(page, "主力", server.baseUrl);
  await createWork(page, "短篇", "雨夜来客");
  await openRain(page);

  await showPage(page, "聊天");
  await page.getByText("从创建一个素材开始").waitFor();
  await expectAccessible(page);
  await chooseApprovalMode(page, "请求批准");
  const call = (name: string, args: object) => ({ toolCalls: [{ name, arguments: args }] });
  // One prompt uses up all three: read, edit, closing line.
  server.reply(
    call("read_material_entry", { name: "雨夜" }),
    call("edit_material_entry", { name: "雨夜", mode: "append", body: "天亮时停了。" }),
    "请过目。",
  );
  await sendPrompt(page, "补一句");
  await page.getByText("● 1 项待审阅").waitFor();
  await waitForRunEnd(page);
  await button(page, "雨夜").click();
  await button(page, "接受").waitFor();
  await expectAccessible(page);
  await button(page, "接受").click();
  await page.getByText("● 全部已保存").waitFor();
  await button(page, "跳转文件").click();
  await expect.poll(() => manuscript(page).inputValue()).toContain("天亮时停了。");

  // Editing the prompt replaces the reply, and leaves the accepted change in the entry.
  await showPage(page, "聊天");
  await button(page, "补一句").click({ button: "right" });
  await button(page, "编辑").click();
  // Left unsent while the steps below go to the work and back; the same words must stand in the
  // field afterwards.
  await field(page, "修改历史问题").fill("只读一遍");
  await showPage(page, "写作");
  await button(page, /^切换空间，/).click();
  await button(page, /^创作空间，/).click();
  await radio(page, /^雨夜来客，/).click();
  await openRain(page); // the text outlives the library's pages
  await showPage(page, "聊天");
  await button(page, "补一句").click({ button: "right" });
  await button(page, "编辑").click();
  expect(await field(page, "修改历史问题").inputValue()).toBe("只读一遍");
  server.reply("读过了。");
  await button(page, "重新发送").click();
  await page.getByRole("dialog").getByRole("button", { name: "重新发送", exact: true }).click();
  await page.getByText("读过了。").waitFor();
  await waitForRunEnd(page);
  // count does not wait, so the run has to be over before the old reply is looked for.
  expect(await page.getByText("请过目。").count()).toBe(0);
  await showPage(page, "写作");
  expect(await manuscript(page).inputValue()).toContain("天亮时停了。");

  await button(page, "素材说明").click();
  await field(page, "素材说明使用说明").fill("写雨时参考");
  await button(page, "取消").click();
  const question = page.getByRole("dialog", { name: "放弃未保存的填写？" });
  await question.getByRole("button", { name: "取消" }).click(); // the dialog has one too
  await expectAccessible(page);
  await button(page, "添加名称与说明").click();
  await expectToast(page, /名称与使用说明已保存。/);
  await waitForNoOverlay(page);
  await expectAccessible(page);
  // Saving the description has put a header before the text, and fill replaces the whole field, so
  // the new text is built from the current one.
  const text = `${await manuscript(page).inputValue()}最后一句。`;
  expect(text).toContain('description: "写雨时参考"');
  await manuscript(page).click();
  await manuscript(page).fill(text);
  // Closes right after typing, without waiting for a sign that the text was saved.
  await closeWindow(page);

  page = await device.newPage();
  await page.goto(inject("app"));
  await openRain(page);
  expect(await manuscript(page).inputValue()).toBe(text);
});

test("typed text stays with its entry through a switch, a full disk and a restart", async () => {
  const device = await browser.newDevice({ width: 360, height: 740 });
  await withAppFiles(device, async (files) => {
    const storage = appStorageOn({ ...memoryPlatform(), files });
    const library = await addLibrary(storage);
    await addEntry(storage, library, "雨夜", "雨。");
    await addEntry(storage, library, "码头", "雾。");
  });
  const page = await device.newPage();
  await page.goto(inject("app"));
  await createWork(page, "短篇", "雨夜来客");
  await openRain(page);

  await write(page, "甲");
  // The entry is switched straight after these letters, which must still end up in 雨夜, as 雨。甲yu,
  // and not in 码头.
  await composePinyin(page, "yu");
  await chooseEntry(page, "码头");
  await waitForDocument(page, "码头");
  expect(await manuscript(page).inputValue()).toBe("雾。");

  const freeDisk = await fillDisk(page);
  await write(page, "乙");
  await button(page, "重试保存").waitFor();
  // With 乙 unsaved the switch is refused: an error shows and 码头 stays open, so the text isn't
  // dropped.
  await chooseEntry(page, "雨夜");
  await expectToast(page, /^错误/);
  await waitForDocument(page, "码头");
  await button(page, "素材说明").click();
  await field(page, "素材说明使用说明").fill("写雾时");
  await button(page, "添加名称与说明").click();
  // The form is still there after the failed save, so the same press succeeds once the disk has
  // room.
  await page.getByText("使用配置说明").waitFor();
  await freeDisk();
  await button(page, "添加名称与说明").click();
  await expectToast(page, /名称与使用说明已保存。/);

  await page.reload();
  await openRain(page);
  expect(await manuscript(page).inputValue()).toBe("雨。甲yu");
  await chooseEntry(page, "码头");
  await waitForDocument(page, "码头");
  // Holds both things that met the full disk: the header and 乙, which is saved without pressing
  // the retry button.
  expect(await manuscript(page).inputValue()).toBe(
    '---\nname: "码头"\ndescription: "写雾时"\n---\n\n雾。乙',
  );
});
