import { writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { expect, jest, test } from "@jest/globals";
import type { JpegWriter } from "@/platform/phone/pickers";
import type { Platform } from "@/platform/platform";
import { docxOf, paragraph } from "../support/documents/builders";
import { startModelServer } from "../support/models/server";
import { startChat, waitForText } from "./support/chat";
import { chooseNext, leftovers } from "./support/native-pickers";
import { emptyPhoneForEachTest, startApp } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyPhoneForEachTest();

test("a photo and a DOCX reach the model and outlive a restart, and a damaged photo is repaired", async () => {
  const server = await startModelServer({ fallback: "都看到了。" });
  try {
    let app = await startChat(server);
    const pick = async (kind: string, files: Parameters<typeof chooseNext>[0]) => {
      chooseNext(files);
      await app.press("添加文件");
      await app.press(kind);
    };
    await pick("选择图片", {});
    await pick("选择文件", {});
    const photo = { "街景.jpg": { mimeType: "image/jpeg", width: 4000, height: 3000 } };
    await pick("选择图片", photo);
    await pick("选择文件", {
      "人物 小传.docx": docxOf(paragraph("林晚怕水。")),
      "多余.md": Buffer.from("\ufeff不要了"),
    });
    await app.press("移除附件 多余.md");
    await app.press("发送消息");
    await waitForText(app, "都看到了。");
    await app.wait(3000);

    const sent = JSON.stringify(server.requests.at(-1)?.body?.messages.at(-1));
    const jpeg = Buffer.alloc(2048, "2048x1536 on white at 85 ").toString("base64");
    expect(sent).toContain(`data:image/jpeg;base64,${jpeg}`);
    expect(sent).toContain("林晚怕水。");
    expect(sent).not.toContain("不要了");
    expect(leftovers()).toEqual([]);

    app = await startApp();
    await app.layOut();
    await waitForText(app, "2 KB");
    const { uri } = app.screen.getByLabelText("街景.jpg").props.source;
    expect(uri).toMatch(/^file:.*\/quillmere-v1\/conversation-attachments\/[0-9a-f]{64}\.jpg$/);
    await app.press("预览附件 人物 小传.docx，5 字符");
    expect(app.screen.queryByText("林晚怕水。")).not.toBeNull();
    await app.pressBack();
    expect(app.screen.queryByText("林晚怕水。")).toBeNull();

    writeFileSync(fileURLToPath(uri), Buffer.alloc(2048));
    app = await startApp();
    await app.layOut();
    await waitForText(app, "图片无法读取，请重新添加");
    await pick("选择图片", photo);
    server.reply("又看到了。");
    await app.press("发送消息");
    await waitForText(app, "又看到了。");
    await app.wait(3000);
    expect(JSON.stringify(server.requests.at(-1)?.body).split(jpeg)).toHaveLength(3);
  } finally {
    await server.close();
  }
});

test("a picture whose JPEG cannot be written leaves nothing behind", async () => {
  jest.resetModules();
  const { pickers }: Platform = require("@/platform/device-platform").devicePlatform();
  const writer = globalThis.expo.modules.QuillmereJpegWriter as unknown as JpegWriter;
  jest.spyOn(writer, "saveOnWhite").mockRejectedValueOnce(new Error("ENOSPC"));
  chooseNext({ "图.png": { mimeType: "image/png", width: 80, height: 60 } });
  const [picked] = await pickers.pickImages(8);
  await expect(picked?.encode({ width: 40, height: 30, quality: 0.85 })).rejects.toThrow("ENOSPC");
  expect(leftovers()).toEqual([]);
});
