import { SaxesParser } from "saxes";
import { QuillmereError } from "@/domain/core/app-error";
import { decodeText } from "@/services/import/decode-text";
import { LargeEntryError, readZipEntry, zipEntryNames } from "@/services/import/zip/archive";
import { BodyText, tooLongError } from "./body-text";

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
    if (cause instanceof LargeEntryError) throw tooLongError(); // a whole novel, and nothing damaged
    throw new QuillmereError(
      "configuration",
      "无法读取 DOCX，请确认文件未损坏、未加密，并保存为标准 DOCX 后重试。",
      { cause },
    );
  }
}

function docxDocumentXml(bytes: Uint8Array): string {
  const isUsual = zipEntryNames(bytes).includes(DOCUMENT_ENTRY);
  return readXml(bytes, isUsual ? DOCUMENT_ENTRY : relatedDocument(bytes));
}

/** Word for the web names it differently, and says so in the package's relationships. */
function relatedDocument(bytes: Uint8Array): string {
  let target = "";
  const parser = safeParser();
  parser.on("opentag", ({ local, attributes }) => {
    const isDocument = attributes.Type?.value.endsWith("/relationships/officeDocument");
    if (local === "Relationship" && isDocument) target = attributes.Target?.value ?? "";
  });
  parser.write(readXml(bytes, "_rels/.rels")).close();
  return target.replace(/^\//, "");
}

function readXml(bytes: Uint8Array, name: string): string {
  const xml = decodeText(readZipEntry(bytes, name, MAX_XML_BYTES));
  if (xml.includes("\uFFFD")) throw new Error("Invalid encoding");
  return xml;
}

function safeParser() {
  const parser = new SaxesParser({ xmlns: true });
  parser.on("doctype", () => {
    throw new Error("Unsupported document declaration"); // the only place for entity definitions
  });
  return parser;
}

function bodyTextOf(xml: string): string {
  const body = new BodyText();
  const parser = safeParser();
  parser.on("opentag", (element) => body.open(element));
  parser.on("text", (text) => body.addCharacters(text));
  parser.on("cdata", (text) => body.addCharacters(text));
  parser.on("closetag", () => body.close());
  parser.write(xml).close();
  return body.finish();
}
