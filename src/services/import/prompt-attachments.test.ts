import { createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import type { ImageAttachment } from "@/domain/conversation/attachments/attachments";
import { memoryFile, memoryImage } from "@/platform/memory/pickers";
import { memoryPlatform } from "@/platform/memory/platform";
import type { BinaryFiles, PickedFile, PickedImage } from "@/platform/platform";
import { readPickedText } from "@/services/standalone/picked-text";
import { docxOf, paragraph, pdfOf } from "../../../tests/support/documents/builders";
import { expectSampleOutcome, sampleDocuments } from "../../../tests/support/documents/samples";
import { describeWithSamples } from "../../../tests/support/samples";
import { ATTACHMENT_IMAGE_DIRECTORY } from "./image-files";
import { PlatformPromptAttachments } from "./prompt-attachments";

const MIB = 2 ** 20;
const DAMAGED = "附件图片缺失或损坏，请重新添加；原会话已保留。";
const PICK_FAILED = "无法读取或保存附件，请检查文件、权限和设备剩余空间后重试。";
const TOO_MANY = "每条消息最多添加 8 个附件。";

const fail = () => Promise.reject(new Error("EIO"));
const photo = memoryImage("街景.jpg", 4000, 3000);

async function start(faults: (real: BinaryFiles) => Partial<BinaryFiles> = () => ({})) {
  const platform = memoryPlatform();
  await platform.claimWorkspace();
  const { files, pickers, binaryFiles } = platform;
  await files.createFolder(ATTACHMENT_IMAGE_DIRECTORY);
  const service = new PlatformPromptAttachments({
    ...platform,
    binaryFiles: { ...binaryFiles, ...faults(binaryFiles) },
  });
  const pickImages = (...images: PickedImage[]) => {
    pickers.imageChoices.push(images);
    return service.pick("image");
  };
  return {
    platform,
    service,
    pickImages,
    pickImage: async (image: PickedImage) => (await pickImages(image))[0] as ImageAttachment,
    pickFiles: (...picked: PickedFile[]) => {
      pickers.documentChoices.push(picked);
      return service.pick("file");
    },
    stored: async () => (await files.list(ATTACHMENT_IMAGE_DIRECTORY)).map(({ name }) => name),
  };
}

test("a second pick is refused while one waits, and a cancelled one blocks nothing", async () => {
  const { platform, service, pickImages } = await start();
  expect([await service.pick("image"), await service.pick("file")]).toEqual([[], []]);
  const first = pickImages(photo);
  await expect(service.pick("file")).rejects.toThrow("正在读取附件，请稍后重试。");
  expect(await first).toHaveLength(1);

  platform.pickers.documentChoices.push(fail());
  await expect(service.pick("file")).rejects.toThrow(PICK_FAILED);
  expect(await service.pick("file")).toEqual([]);
});

describe("images", () => {
  test.each([
    [4000, 3000, 2048, 1536],
    [100, 5000, 41, 2048],
    [10_000, 1, 2048, 1],
    [1000, 800, 1000, 800],
  ])("%i × %i is stored as %i × %i", async (fromWidth, fromHeight, width, height) => {
    const { pickImage } = await start();
    const image = await pickImage(memoryImage(null, fromWidth, fromHeight));
    expect(image).toMatchObject({ name: "图片", width, height });
  });

  test("the same picture is stored once, under its hash, and is read back", async () => {
    const { service, pickImage, stored } = await start();
    const [first, second] = [await pickImage(photo), await pickImage(photo)];
    const bytes = Buffer.from("街景.jpg 2048x1536");
    expect(first.id).not.toBe(second.id);
    expect(await stored()).toEqual([`${createHash("sha256").update(bytes).digest("hex")}.jpg`]);
    expect(await service.readImage(second)).toBe(bytes.toString("base64"));
    await expect(service.readImage({ ...first, digest: "../../config/models" })).rejects.toThrow();
  });

  test.each([
    ["deleted", () => null],
    ["cut short", () => new Uint8Array(3)],
    ["changed", (size: number) => new Uint8Array(size)],
  ])("a file that was %s is refused until the picture is added again", async (_, damage) => {
    const { platform, service, pickImage, stored } = await start();
    const image = await pickImage(photo);
    const file = `${ATTACHMENT_IMAGE_DIRECTORY}/${image.digest}.jpg`;
    const bytes = damage(image.size);
    await (bytes ? platform.binaryFiles.writeBytes(file, bytes) : platform.files.delete(file));
    await expect(service.imageUri(image)).rejects.toThrow(DAMAGED);
    await expect(service.readImage(image)).rejects.toThrow(DAMAGED);

    await pickImage(photo);
    expect(await service.imageUri(image)).toMatch(/^data:image\/jpeg/);
    expect(await stored()).toHaveLength(1);
  });

  const hugeResult: PickedImage["encode"] = async (asked) => ({
    ...(await photo.encode(asked)),
    bytes: new Uint8Array(5 * MIB + 1),
  });
  test.each<[string, PickedImage[], string]>([
    ["nine", Array(9).fill(photo), TOO_MANY],
    ["over 25 MiB", [{ ...photo, size: 25 * MIB + 1 }], "原图超过 25 MB"],
    ["over 50 million pixels", [memoryImage("a", 10_000, 5001)], "原图超过 25 MB"],
    ["too large when encoded", [{ ...photo, encode: hugeResult }], "处理后的图片超过 5 MB"],
    ["without dimensions", [memoryImage("a", 0, 0)], PICK_FAILED],
    ["undecodable", [{ ...photo, encode: fail }], PICK_FAILED],
  ])("refused: %s", async (_, images, message) => {
    const { pickImages, stored } = await start();
    await expect(pickImages(...images)).rejects.toThrow(message);
    expect(await stored()).toEqual([]);
  });

  test.each<[string, (real: BinaryFiles) => Partial<BinaryFiles>, string]>([
    [
      "loses a byte",
      (real) => ({ writeBytes: (file, bytes) => real.writeBytes(file, bytes.subarray(1)) }),
      "图片写入校验失败，请重试。",
    ],
    [
      "fills up",
      (real) => ({ writeBytes: (file) => real.writeBytes(file, Uint8Array.of(1)).then(fail) }),
      PICK_FAILED,
    ],
    ["cannot be read", () => ({ readBytes: fail }), PICK_FAILED],
  ])("a disk that %s fails the pick and keeps no file", async (_, faults, message) => {
    const { pickImage, stored } = await start(faults);
    await expect(pickImage(photo)).rejects.toThrow(message);
    expect(await stored()).toEqual([]);
  });
});

describe("documents", () => {
  const note = memoryFile("笔记.MD", "\ufeff# 雨");

  test("each goes to the reader for its ending, in any letter case", async () => {
    const { pickFiles } = await start();
    const word = memoryFile("人物.Docx", docxOf(paragraph("林晚怕水。")));
    expect(await pickFiles(note, word, memoryFile("旧稿.PDF", pdfOf(["门外有人"])))).toMatchObject([
      { name: "笔记.MD", mediaType: "text/markdown", content: "# 雨", size: 8 },
      { mediaType: "text/plain", content: "林晚怕水。" },
      { mediaType: "text/plain", content: expect.stringContaining("门外有人") },
    ]);
  });

  test("what old editors and downloads leave in a text doesn't keep it out", async () => {
    const { pickFiles } = await start();
    const old = memoryFile("旧稿.txt", "第一章\f雨\uFFFD停了。\x1a");
    const word = memoryFile("旧稿.docx", docxOf(paragraph("雨\uFFFD停了。")));
    expect(await pickFiles(old, word)).toMatchObject([
      { content: "第一章\n雨停了。" },
      { content: "雨停了。" },
    ]);
  });

  const long = memoryFile("长.txt", "字".repeat(100_000));
  const oversized = memoryFile("大.txt", new Uint8Array(5 * MIB + 1));
  const ENCODING = "请保存为 UTF-8 文本后添加";
  test.each<[string, PickedFile[], string]>([
    ["nine", Array(9).fill(note), TOO_MANY],
    ["a picture among them", [note, memoryFile("图.png", "x")], "图片请使用“选择图片”"],
    ["over 5 MiB, unread", [{ ...oversized, bytes: fail }], "文件超过 5 MB，请选择更小的文件。"],
    ["over 5 MiB, unannounced", [{ ...oversized, size: null }], "文件超过 5 MB，请拆分后添加。"],
    ["unreadable", [{ ...note, bytes: fail }], "无法读取附件，请检查文件是否损坏"],
    ["GBK", [memoryFile("a.txt", Uint8Array.of(0xd3, 0xea))], ENCODING],
    [
      "partly GBK",
      [memoryFile("a.txt", Buffer.from([...Buffer.from("雨\uFFFD"), 0xd3]))],
      ENCODING,
    ],
    ["UTF-16", [memoryFile("a.txt", Buffer.from("\ufeff雨", "utf16le"))], ENCODING],
    ["too much text together", [long, long, note], "文本合计不超过 20 万字符"],
  ])("refused: %s", async (_, files, message) => {
    const { pickFiles } = await start();
    await expect(pickFiles(...files)).rejects.toThrow(message);
  });

  test("a file is read as plain text, unless it is too large", async () => {
    expect(await readPickedText(memoryFile("a.csv", "雨"))).toEqual({ text: "雨", size: 3 });
    await expect(readPickedText({ ...oversized, bytes: fail })).rejects.toThrow(
      "文本文件超过 5 MB",
    );
  });
});

describeWithSamples("other people's text files", () => {
  test("each gives its phrases or its refusal", async () => {
    const { pickFiles } = await start();
    const samples = sampleDocuments(/\.(txt|md)$/i);
    expect(samples).not.toEqual([]);
    for (const sample of samples) {
      await expectSampleOutcome(sample, async () => {
        const [attachment] = await pickFiles(memoryFile(sample.name, sample.bytes));
        return attachment?.kind === "text" ? attachment.content : "";
      });
    }
  });
});
