import {
  type PromptAttachment,
  TEXT_ATTACHMENT_MAX_BYTES,
  textAttachment,
} from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import type { PdfExtractor, PickedFile } from "@/platform/platform";
import { decodeText } from "./decode-text";
import { readDocumentBytes } from "./document-bytes";
import { DOCUMENT_EXTENSION, documentText } from "./document-text";

/** Turns a picked document into a text attachment, or throws the reason for the author. */
export async function readDocumentAttachment(
  id: string,
  file: PickedFile,
  pdfExtractor: PdfExtractor,
): Promise<PromptAttachment> {
  const { name } = file;
  if (!DOCUMENT_EXTENSION.test(name)) {
    throw new QuillmereError(
      "configuration",
      "请选择 TXT、Markdown、DOCX 或文本型 PDF；图片请使用“选择图片”。",
    );
  }
  try {
    const bytes = await readDocumentBytes(file);
    const size = bytes.length;
    if (size > TEXT_ATTACHMENT_MAX_BYTES) {
      throw new QuillmereError("configuration", "文件超过 5 MB，请拆分后添加。");
    }
    const text = await documentText(name, bytes, pdfExtractor, decodeText);
    return textAttachment({ id, name, size, text });
  } catch (cause) {
    if (cause instanceof QuillmereError) throw cause;
    throw new QuillmereError(
      "storage",
      "无法读取附件，请检查文件是否损坏、编码和设备剩余空间后重试。",
      { cause },
    );
  }
}
