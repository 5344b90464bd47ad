import { SaxesParser } from "saxes";
import { QuillmereError } from "@/domain/core/app-error";
import { utf8Decode } from "@/domain/core/sha256";
import { readZipEntry } from "@/services/import/zip/archive";
import { BodyText } from "./body-text";

const DOCUMENT_ENTRY = "word/document.xml";
const MAX_XML_BYTES = 4 * 2 ** 20;

/** The text of a Word file's body, never empty. Fails only with a refusal for the author. */
export function extractDocxText(bytes: Uint8Array): string {
  try {
    const text = bodyTextOf(docxDocumentXml(bytes)).trim();
    if (text) return text;
    throw new QuillmereError(
      "configuration",
      "DOCX 中没有可提取的正文文字；文档内图片不会自动识别。",
    );
  } catch (cause) {
    if (cause instanceof QuillmereError) throw cause;
    throw new QuillmereError(
      "configuration",
      "无法读取 DOCX，请确认文件未损坏、未加密，并保存为标准 DOCX 后重试。",
      { cause },
    );
  }
}

function docxDocumentXml(bytes: Uint8Array): string {
  const xml = utf8Decode(readZipEntry(bytes, DOCUMENT_ENTRY, MAX_XML_BYTES));
  if (xml.includes("\uFFFD")) throw new Error("Invalid encoding");
  return xml;
}

function bodyTextOf(xml: string): string {
  const body = new BodyText();
  const parser = new SaxesParser({ xmlns: true });
  parser.on("doctype", () => {
    throw new Error("Unsupported document declaration"); // the only place for entity definitions
  });
  parser.on("opentag", (element) => body.open(element));
  parser.on("text", (text) => body.addCharacters(text));
  parser.on("cdata", (text) => body.addCharacters(text));
  parser.on("closetag", () => body.close());
  parser.write(xml).close();
  return body.finish();
}
