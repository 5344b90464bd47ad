/*
 * Turns the documents an author picks into titled texts for an analysis. The number of files is
 * checked first, then each name's extension, and a file's bytes are read only after both. The
 * bytes go to `documentText` together with a strict decoder, so a wrong encoding ends in an error
 * instead of a damaged text.
 */
import { type AnalysisSource, MAX_ANALYSIS_SOURCES } from "@/domain/analysis/records";
import { QuillmereError } from "@/domain/core/app-error";
import type { PdfExtractor, PickedFile, Platform } from "@/platform/platform";
import { readDocumentBytes } from "@/services/import/document-bytes";
import { DOCUMENT_EXTENSION, documentText } from "@/services/import/document-text";

/** Neither trimmed nor checked yet. */
export type PickedSource = Pick<AnalysisSource, "title" | "text">;

export interface AnalysisFiles {
  /** Empty when the author cancels. One file that can't be read fails the whole pick. */
  pick(): Promise<readonly PickedSource[]>;
}

/**
 * 26,214,400 bytes for each file, not for the whole pick.
 */
const MAX_FILE_BYTES = 25 * 2 ** 20;

export function analysisFiles(device: Pick<Platform, "pickers" | "pdfExtractor">): AnalysisFiles {
  return {
    async pick() {
      const files = await device.pickers.pickDocuments();
      if (files.length > MAX_ANALYSIS_SOURCES) {
        throw new QuillmereError("configuration", "一次最多导入 10 本短篇。");
      }
      const sources: PickedSource[] = [];
      // One at a time, which keeps the order of the pick and never has two files being read at
      // once.
      for (const file of files) sources.push(await readSource(file, device.pdfExtractor));
      return sources;
    },
  };
}

async function readSource(file: PickedFile, pdfExtractor: PdfExtractor): Promise<PickedSource> {
  const { name } = file;
  if (!DOCUMENT_EXTENSION.test(name)) {
    throw new QuillmereError("configuration", "请选择 TXT、Markdown、DOCX 或文本型 PDF。");
  }
  try {
    const bytes = await readDocumentBytes(file, MAX_FILE_BYTES);
    const text = await documentText(name, bytes, pdfExtractor, decodeStrictly);
    return { title: name.replace(DOCUMENT_EXTENSION, ""), text };
  } catch (cause) {
    // Errors already worded for the author pass unchanged; others, such as the decoder's
    // `TypeError`, become the cause of a general one.
    if (cause instanceof QuillmereError) throw cause;
    throw new QuillmereError("storage", "无法读取短篇文件，请检查格式和编码后重试。", { cause });
  }
}

/** Chinese stories often come in GBK or UTF-16, which a lenient decoder would turn into garbage. */
function decodeStrictly(bytes: Uint8Array): string {
  const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  // UTF-16 can pass as valid UTF-8: "A" is the bytes 41 00, which decode to "A" and U+0000.
  if (text.includes("\0")) throw new Error("UTF-16 without a byte order mark, or no text at all.");
  return text;
}
