import {
  IMAGE_ATTACHMENT_MAX_BYTES,
  type ImageAttachment,
  promptAttachmentSchema,
} from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { toHex } from "@/domain/core/sha256";
import type { EncodedImage, Platform } from "@/platform/platform";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";

export type ImageDevice = Pick<Platform, "files" | "binaryFiles" | "digests" | "random">;

export const ATTACHMENT_IMAGE_DIRECTORY = `${WORKSPACE_ROOT_DIRECTORY}/conversation-attachments`;

const MISSING_OR_DAMAGED = "附件图片缺失或损坏，请重新添加；原会话已保留。";

/**
 * The images of all conversations, each stored once under the hash of its bytes. Every read checks
 * that hash. No image is ever deleted, since any conversation may refer to it.
 */
export class AttachmentImageFiles {
  private readonly device: ImageDevice;

  constructor(device: ImageDevice) {
    this.device = device;
  }

  async save(
    { bytes, width, height }: EncodedImage,
    { id, name }: Pick<ImageAttachment, "id" | "name">,
  ): Promise<ImageAttachment> {
    if (bytes.length > IMAGE_ATTACHMENT_MAX_BYTES) {
      throw new QuillmereError("configuration", "处理后的图片超过 5 MB，请选择较小图片。");
    }
    const digest = await this.digestOf(bytes);
    const image: ImageAttachment = {
      id,
      name,
      size: bytes.length,
      kind: "image",
      mediaType: "image/jpeg",
      digest,
      width,
      height,
    };
    const file = imageFile(image);
    // A damaged or unreadable file is replaced, so that adding the picture again repairs it.
    const isStored = await this.holds(file, image).catch(() => false);
    if (!isStored) await this.write(image, bytes);
    return image;
  }

  async imageUri(image: ImageAttachment): Promise<string> {
    return this.device.binaryFiles.imageUri(await this.verify(image), image.mediaType);
  }

  /** The image's bytes as Base64. */
  async readImage(image: ImageAttachment): Promise<string> {
    return this.device.binaryFiles.readBase64(await this.verify(image));
  }

  private async write(image: ImageAttachment, bytes: Uint8Array): Promise<void> {
    const { files, binaryFiles, random } = this.device;
    const temporary = `${ATTACHMENT_IMAGE_DIRECTORY}/${image.digest}.tmp-${random.uuid()}`;
    try {
      await binaryFiles.writeBytes(temporary, bytes);
      await files.flush([temporary]);
      if (!(await this.holds(temporary, image))) {
        throw new QuillmereError("storage", "图片写入校验失败，请重试。");
      }
      await files.move(temporary, imageFile(image)); // the commit point
    } catch (failure) {
      await files.delete(temporary).catch(() => {}); // the first failure says more
      throw failure;
    }
    await this.verify(image);
  }

  /** Returns the image's file, if that holds exactly the recorded bytes. */
  private async verify(image: ImageAttachment): Promise<string> {
    const file = imageFile(image);
    const isIntact = await this.holds(file, image).catch((cause) => {
      throw new QuillmereError("storage", MISSING_OR_DAMAGED, { cause });
    });
    if (!isIntact) throw new QuillmereError("storage", MISSING_OR_DAMAGED);
    return file;
  }

  private async holds(file: string, { size, digest }: ImageAttachment): Promise<boolean> {
    const bytes = await this.device.binaryFiles.readBytes(file);
    return bytes.length === size && (await this.digestOf(bytes)) === digest;
  }

  private async digestOf(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
    return toHex(await this.device.digests.sha256(bytes));
  }
}

function imageFile(image: ImageAttachment): string {
  parse(promptAttachmentSchema, image); // its digest becomes part of a path
  const extension = image.mediaType === "image/png" ? "png" : "jpg";
  return `${ATTACHMENT_IMAGE_DIRECTORY}/${image.digest}.${extension}`;
}
