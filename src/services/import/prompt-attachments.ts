import {
  ATTACHMENT_MAX_ITEMS,
  type AttachmentPickKind,
  IMAGE_MAX_PIXELS,
  type ImageAttachment,
  NAME_MAX_LENGTH,
  type PromptAttachment,
  validatePromptAttachments,
} from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";
import type { PickedImage, Platform } from "@/platform/platform";
import { readDocumentAttachment } from "./document-attachment";
import { AttachmentImageFiles, type ImageDevice } from "./image-files";

type AttachmentDevice = ImageDevice & Pick<Platform, "pickers" | "pdfExtractor">;

const ORIGINAL_MAX_BYTES = 25 * 2 ** 20;
const ORIGINAL_MAX_PIXELS = 50_000_000;
const JPEG_QUALITY = 0.85;

/** Turns what the author picks into attachments, and finds a stored image again. */
export class PlatformPromptAttachments {
  private readonly device: AttachmentDevice;
  private readonly images: AttachmentImageFiles;
  private picking = false;

  constructor(device: AttachmentDevice) {
    this.device = device;
    this.images = new AttachmentImageFiles(device);
  }

  readonly imageUri = (image: ImageAttachment) => this.images.imageUri(image);
  readonly readImage = (image: ImageAttachment) => this.images.readImage(image);

  /** Empty when the author cancels. One file that fails, fails the whole pick. */
  async pick(kind: AttachmentPickKind): Promise<readonly PromptAttachment[]> {
    if (this.picking) throw new QuillmereError("busy", "正在读取附件，请稍后重试。");
    this.picking = true;
    try {
      const picked = kind === "image" ? await this.pickImages() : await this.pickDocuments();
      return validatePromptAttachments(picked);
    } catch (cause) {
      if (cause instanceof QuillmereError) throw cause;
      throw new QuillmereError(
        "storage",
        "无法读取或保存附件，请检查文件、权限和设备剩余空间后重试。",
        { cause },
      );
    } finally {
      this.picking = false;
    }
  }

  private async pickDocuments(): Promise<PromptAttachment[]> {
    const { pickers, random, pdfExtractor } = this.device;
    return attachEach(await pickers.pickDocuments(), (file) =>
      readDocumentAttachment(random.uuid(), file, pdfExtractor),
    );
  }

  private async pickImages(): Promise<PromptAttachment[]> {
    const { pickers, random } = this.device;
    return attachEach(await pickers.pickImages(ATTACHMENT_MAX_ITEMS), async (original) => {
      assertUsable(original);
      const encoded = await original.encode({ ...scaledSize(original), quality: JPEG_QUALITY });
      const name = textStart(original.name || "图片", NAME_MAX_LENGTH);
      return this.images.save(encoded, { id: random.uuid(), name });
    });
  }
}

/** One after another: a decoded photo takes up to 200 MB. */
async function attachEach<Item>(
  picked: readonly Item[],
  attach: (item: Item) => Promise<PromptAttachment>,
): Promise<PromptAttachment[]> {
  if (picked.length > ATTACHMENT_MAX_ITEMS) {
    throw new QuillmereError("configuration", "每条消息最多添加 8 个附件。");
  }
  const attachments: PromptAttachment[] = [];
  for (const item of picked) attachments.push(await attach(item));
  return attachments;
}

function assertUsable({ size, width, height }: PickedImage): void {
  if ((size ?? 0) > ORIGINAL_MAX_BYTES || width * height > ORIGINAL_MAX_PIXELS) {
    throw new QuillmereError("configuration", "原图超过 25 MB 或 5000 万像素，请缩小后添加。");
  }
  // It would otherwise be scaled to a single pixel, and sent as that.
  if (width < 1 || height < 1) throw new Error("The picker could not measure the image.");
}

function scaledSize({ width, height }: PickedImage) {
  const scale = Math.min(1, IMAGE_MAX_PIXELS / Math.max(width, height));
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  return { width: scaled(width), height: scaled(height) };
}
