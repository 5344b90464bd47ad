import { TEXT_ATTACHMENT_MAX_BYTES } from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import { utf8Decode } from "@/domain/core/sha256";
import type { PickedFile } from "@/platform/platform";

/** A picked file as plain UTF-8 text, whatever its name. */
export async function readPickedText(file: PickedFile): Promise<{ text: string; size: number }> {
  if ((file.size ?? 0) > TEXT_ATTACHMENT_MAX_BYTES) {
    throw new QuillmereError("configuration", "文本文件超过 5 MB，请拆分后添加。");
  }
  const bytes = await file.bytes();
  return { text: utf8Decode(bytes), size: bytes.length };
}
