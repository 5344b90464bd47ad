import { TEXT_ATTACHMENT_MAX_LENGTH } from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";
import type { PdfExtractor } from "@/platform/platform";
import { isPasswordError, withPdf } from "./open";
import { replaceRadicals } from "./radicals";

const MAX_PAGES = 200;
const PAGE_SEPARATOR = "\n\n";

const REFUSALS = {
  pageCount: "PDF 页数无效或超过 200 页，请拆分后添加。",
  tooLong: "PDF 正文超过 10 万字符，请拆分后添加；文件未被截断。",
  noText: "PDF 没有可提取文字，可能是扫描件或空白文档；请先 OCR 后重新添加。",
  password: "PDF 受密码保护，请解除密码后重新添加。",
  unreadable: "无法提取 PDF 文字，请确认文件未损坏且为文本型 PDF；扫描件请先 OCR。",
};

/** The text of all pages. Fails only with a refusal for the author. */
export async function extractPdfText(extractor: PdfExtractor, bytes: Uint8Array): Promise<string> {
  try {
    return await withPdf(extractor.open(bytes), (pdf) =>
      readPdfPages(pdf.getPageCount(), (page) => pdf.extractTextFromPage(page)),
    );
  } catch (error) {
    throw pdfError(error);
  }
}

export async function readPdfPages(
  pageCount: number,
  readPage: (page: number) => Promise<string>,
): Promise<string> {
  if (!Number.isInteger(pageCount) || pageCount < 1 || pageCount > MAX_PAGES) {
    throw new QuillmereError("configuration", REFUSALS.pageCount);
  }
  const entries: string[] = [];
  let length = -PAGE_SEPARATOR.length;
  let hasText = false;
  for (let page = 1; page <= pageCount; page++) {
    const text = replaceRadicals(await readPage(page))
      .replaceAll("\f", "\n")
      .trim();
    hasText ||= text !== "";
    const entry = text || `[第 ${page} 页未提取到文字，可能为空白页或扫描页；图片内容未识别]`;
    entries.push(entry);
    length += PAGE_SEPARATOR.length + entry.length;
    if (length > TEXT_ATTACHMENT_MAX_LENGTH) {
      throw new QuillmereError("configuration", REFUSALS.tooLong);
    }
  }
  if (!hasText) throw new QuillmereError("configuration", REFUSALS.noText);
  return entries.join(PAGE_SEPARATOR);
}

function pdfError(cause: unknown): QuillmereError {
  if (cause instanceof QuillmereError) return cause;
  const message = isPasswordError(cause) ? REFUSALS.password : REFUSALS.unreadable;
  return new QuillmereError("configuration", message, { cause });
}
