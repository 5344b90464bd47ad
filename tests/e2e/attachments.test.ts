/*
 * Drives the chat page in a real browser to check how attachments are picked, shown, refused,
 * stored and sent to the model. Pictures are painted on a canvas inside the page and documents are
 * plain buffers, so no sample files are needed. The helper attach puts them through the page's
 * file picker, the prompt is sent, and imagesSent decodes what the model server received. The
 * tests queue a reply on the server before they send the prompt that it answers.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { latch } from "../support/apps/agent";
import { expectAccessible } from "../support/browser/accessibility";
import { button, expectToast, openFilePicker, showPage } from "../support/browser/author";
import {
  messageList,
  promptField,
  sendPrompt,
  startChat,
  waitForRunEnd,
} from "../support/browser/chat";
import { browserForTests } from "../support/browser/pages";
import { docxOf, paragraph } from "../support/documents/builders";
import type { ModelServer } from "../support/models/server";

const browser = browserForTests();

interface ChosenFile {
  readonly name: string;
  readonly mimeType: string;
  readonly buffer: Buffer;
}

const NARROW = { width: 360, height: 740 };

/**
 * The MIME type says nothing about the content, so a DOCX or a text made here has to be recognised
 * by its name or its bytes.
 */
const documentFile = (name: string, content: string | Uint8Array): ChosenFile => ({
  name,
  mimeType: "application/octet-stream",
  buffer: Buffer.from(content),
});
const WORD_FILE = documentFile("人物小传.docx", docxOf(paragraph("林晚怕水。")));

/** Blue in its left half and unpainted in its right, which a PNG keeps transparent. */
async function picture(page: Page, name: string, width: number, height: number) {
  const mimeType = name.endsWith(".png") ? "image/png" : "image/jpeg";
  const url = await page.evaluate(
    ({ mimeType, ...size }) => {
      // The MIME type was taken out of the argument, so size holds width and height alone and can
      // be assigned to the canvas as it is.
      const canvas = Object.assign(document.createElement("canvas"), size);
      const context = canvas.getContext("2d");
      if (context) context.fillStyle = "#3070c0";
      // Covers x from 0 to width / 2, so the last pixel at the bottom right stays unpainted. That
      // is the pixel which imagesSent reads.
      context?.fillRect(0, 0, size.width / 2, size.height);
      return canvas.toDataURL(mimeType);
    },
    { mimeType, width, height },
  );
  return { name, mimeType, buffer: Buffer.from(url.slice(url.indexOf(",") + 1), "base64") };
}

/** Adds the EXIF orientation with which a camera says "turn this by a quarter". */
function heldUpright({ buffer, ...file }: ChosenFile): ChosenFile {
  const exif = "ffe100224578696600004d4d002a00000008000101120003000000010006000000000000";
  // The block goes in right after the first two bytes, the marker with which a JPEG starts, so the
  // input has to be a JPEG. The pixels themselves stay as they were.
  const parts = [buffer.subarray(0, 2), Buffer.from(exif, "hex"), buffer.subarray(2)];
  return { ...file, buffer: Buffer.concat(parts) };
}

async function openPicker(page: Page, kind: "选择图片" | "选择文件") {
  await button(page, "添加文件").click();
  return openFilePicker(page, kind);
}

async function attach(page: Page, kind: "选择图片" | "选择文件", ...files: ChosenFile[]) {
  // Ends once the add button is visible, so that a following attach can click it. This doesn't
  // tell whether the files were accepted: refused picks pass here too.
  await (await openPicker(page, kind)).setFiles(files);
  await button(page, "添加文件").waitFor();
}

/**
 * The comma marks the end of the name, with details such as the character count behind it. The
 * name goes into the pattern unescaped, so its dot matches any character.
 */
const chip = (page: Page, name: string) => button(page, new RegExp(`^预览附件 ${name}，`));

/** Decodes the images of the last request: format, size, and the colour of the last pixel. */
function imagesSent(page: Page, server: ModelServer) {
  // Searches the whole request body, so pictures of earlier messages count as well as those of the
  // last prompt. A data URL runs up to the quote that closes its JSON string.
  const urls = JSON.stringify(server.requests.at(-1)?.body).match(/data:image[^"]+/g) ?? [];
  return page.evaluate(
    (all) =>
      Promise.all(
        all.map(async (url) => {
          const blob = await (await fetch(url)).blob();
          const image = await createImageBitmap(blob);
          const context = new OffscreenCanvas(1, 1).getContext("2d");
          // Shifts the picture so that its last pixel lands on the single pixel of the canvas: one
          // of 320 × 200 is drawn at -319, -199.
          context?.drawImage(image, 1 - image.width, 1 - image.height);
          const corner = [...(context?.getImageData(0, 0, 1, 1).data ?? [])];
          return { type: blob.type, size: `${image.width} × ${image.height}`, corner };
        }),
      ),
    [...urls],
  );
}

test("a photo and a DOCX are shown as chips, reach the model, and outlive a restart", async () => {
  const { page, server } = await startChat(await browser.newDevice(NARROW));
  await button(page, "添加文件").click();
  await expectAccessible(page);
  await button(page, "取消").click();
  await attach(page, "选择图片", await picture(page, "街景.jpg", 4000, 3000));
  // These are 1,024 characters but 3,072 bytes in UTF-8, and the chip has to count characters.
  await attach(page, "选择文件", WORD_FILE, documentFile("多余.md", "字".repeat(1024)));
  await button(page, "预览附件 多余.md，1,024 字符").waitFor();
  await expectAccessible(page);
  await button(page, "移除附件 多余.md").click();

  server.reply("都看到了。");
  await button(page, "发送消息").click(); // attachments need no text
  await messageList(page).getByText("都看到了。").waitFor();
  await waitForRunEnd(page);
  // The longer side comes down to 2048, a factor of 0.512, which turns 3000 into 1536. Matching
  // against an array checks its length too, so exactly one picture was sent.
  expect(await imagesSent(page, server)).toMatchObject([
    { type: "image/jpeg", size: "2048 × 1536" },
  ]);
  const prompt = JSON.stringify(server.requests.at(-1)?.body?.messages.at(-1));
  expect([prompt.includes("林晚怕水。"), prompt.includes("多余.md")]).toEqual([true, false]);
  expect(await button(page, /^移除附件/).count()).toBe(0);

  // A reload drops the state of the page, so from here on the attachments have to come from
  // storage.
  await page.reload();
  await chip(page, "街景.jpg").getByRole("img", { name: "街景.jpg" }).waitFor();
  await expectAccessible(page);
  await chip(page, "人物小传.docx").click();
  await page.getByText("林晚怕水。").waitFor();
  await expectAccessible(page);
  await button(page, "关闭").click();
  await chip(page, "街景.jpg").click();
  await page.getByRole("dialog").getByRole("img", { name: "街景.jpg" }).waitFor();
  await expectAccessible(page);
  await page.keyboard.press("Escape");

  server.reply("还记得。");
  await sendPrompt(page, "再看看那张图");
  await messageList(page).getByText("还记得。").waitFor();
  // The new prompt has no attachment of its own, so this picture comes from the earlier message.
  expect(await imagesSent(page, server)).toHaveLength(1);
});

test("a transparent picture arrives on white, and a turned photo upright", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  const turned = heldUpright(await picture(page, "竖拍.jpg", 400, 300));
  await attach(page, "选择图片", await picture(page, "手写.png", 320, 200), turned);
  server.reply("好。");
  await sendPrompt(page, "看图");
  await messageList(page).getByText("好。").waitFor();
  // JPEG has no transparency, and a canvas exported without a background would turn the unpainted
  // pixel black. The quarter turn swaps 400 × 300 to 300 × 400.
  expect(await imagesSent(page, server)).toMatchObject([
    { type: "image/jpeg", size: "320 × 200", corner: [255, 255, 255, 255] },
    { size: "300 × 400" },
  ]);
});

test("a cancelled or refused pick blocks nothing and keeps what was attached", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  // Seven files leave room for one more below the limit of eight.
  const notes = Array.from({ length: 7 }, (_, at) => documentFile(`${at}.txt`, "雨"));
  await attach(page, "选择文件", ...notes);

  const chooser = await openPicker(page, "选择图片");
  // An open picker already counts as reading and blocks sending, so the cancel has to end that
  // state.
  await page.getByText("正在读取附件…").waitFor();
  expect(await button(page, "发送消息").isDisabled()).toBe(true);
  await chooser.element().dispatchEvent("cancel");

  // 7 + 2 = 9 is over the limit, and the pick is refused as a whole. Taking one of the two would
  // give 8, but the count below stays at 7.
  await attach(page, "选择文件", WORD_FILE, WORD_FILE);
  await expectToast(page, /每条消息最多 8 个附件/);
  // DOCX bytes under the name of a JPEG can't be decoded as a picture.
  await attach(page, "选择图片", { ...WORD_FILE, name: "坏.jpg", mimeType: "image/jpeg" });
  await expectToast(page, /无法读取或保存附件/);
  expect(await button(page, /^移除附件/).count()).toBe(7);

  server.reply("收到。");
  await sendPrompt(page, "读一下");
  await messageList(page).getByText("收到。").waitFor();
});

test("a model without image input refuses, and the text and the attachments stay", async () => {
  const { page, server } = await startChat(await browser.newDevice(), "短篇", "deepseek-v4-pro");
  await attach(page, "选择图片", await picture(page, "街景.jpg", 400, 300));
  await attach(page, "选择文件", WORD_FILE);
  await promptField(page).fill("看图");
  await button(page, "发送消息").click();
  await expectToast(page, /当前模型不支持图片输入，请切换支持多模态的模型；附件已保留。/);
  expect(await promptField(page).inputValue()).toBe("看图");
  expect(await button(page, /^移除附件/).count()).toBe(2);
  // The refusal comes before a request is made.
  expect(server.requests).toEqual([]);

  server.reply("读完了。");
  await button(page, "移除附件 街景.jpg").click();
  await button(page, "发送消息").click();
  await messageList(page).getByText("读完了。").waitFor();
});

test("what is attached during a run waits for the next, which says what it leaves out", async () => {
  const { page, server } = await startChat(await browser.newDevice());
  const image = await picture(page, "街景.jpg", 40, 30);
  // Eight copies of one picture fill a message; equal files aren't merged.
  await attach(page, "选择图片", ...Array<ChosenFile>(8).fill(image));
  const firstReply = latch();
  // Holds the first reply back, so that the ninth picture is attached while the run is still
  // going.
  server.reply({ text: "八张。", holdUntil: firstReply.opened }, { text: "又一张", cut: "hang" });
  await sendPrompt(page, "看图");
  await attach(page, "选择图片", image);
  firstReply.open();
  await waitForRunEnd(page);

  await sendPrompt(page, "还有这张");
  await expectToast(page, /部分历史附件未进入本轮上下文/);
  await messageList(page).getByText("又一张").waitFor();
  // Eight pictures from the first message and a new one make nine, of which one is left out.
  expect(await imagesSent(page, server)).toHaveLength(8);
});

test("a pick that ends after the chat page was left is dropped", async () => {
  const { page } = await startChat(await browser.newDevice());
  const chooser = await openPicker(page, "选择文件");
  await showPage(page, "写作");
  // The picker was opened on the chat page and is answered after that page was left.
  await chooser.setFiles(WORD_FILE);
  await page.getByText("正在读取附件…").waitFor({ state: "detached" });
  await showPage(page, "聊天");
  expect(await button(page, /^移除附件/).count()).toBe(0);
});
