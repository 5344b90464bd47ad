import { TEXT_ATTACHMENT_MAX_LENGTH } from "@/domain/conversation/attachments/attachments";
import { QuillmereError } from "@/domain/core/app-error";

interface OpenElement {
  /** With our own prefix for its namespace, whichever the file uses. */
  readonly name: string;
  /** Inside the body, and not inside something that is left out. */
  readonly isRead: boolean;
  readonly lengthAtStart: number;
}

const PREFIXES = new Map([
  ["http://schemas.openxmlformats.org/wordprocessingml/2006/main", "w"],
  ["http://purl.oclc.org/ooxml/wordprocessingml/main", "w"],
  ["http://schemas.openxmlformats.org/markup-compatibility/2006", "mc"],
]);
const MAX_DEPTH = 256;

/** Deleted text, the old place of moved text, and the definitions of tab stops. */
const LEFT_OUT = new Set(["w:del", "w:moveFrom", "w:tabs"]);
const AT_START = new Map([
  ["w:tab", "\t"],
  ["w:br", "\n"],
  ["w:cr", "\n"],
]);
const AT_END = new Map([
  ["w:p", "\n"],
  ["w:tr", "\n"],
  ["w:tc", "\t"],
]);

export function tooLongError(): QuillmereError {
  return new QuillmereError(
    "configuration",
    "DOCX 正文超过 10 万字符，请拆分后添加；文件未被截断。",
  );
}

/** Collects the text of a WordprocessingML body from an XML parser's events. */
export class BodyText {
  private readonly path: OpenElement[] = [];
  private readonly pieces: string[] = [];
  private length = 0;
  private hasBody = false;

  open(element: { readonly uri: string; readonly local: string }): void {
    if (this.path.length === MAX_DEPTH) throw new Error("Document nesting limit");
    const name = `${PREFIXES.get(element.uri) ?? ""}:${element.local}`;
    const isRead = this.isRead(name, this.path.at(-1));
    this.path.push({ name, isRead, lengthAtStart: this.length });
    if (name === "w:body") this.hasBody = true;
    if (isRead) this.append(AT_START.get(name));
  }

  addCharacters(text: string): void {
    const element = this.path.at(-1);
    if (element?.isRead && element.name === "w:t") this.append(text);
  }

  close(): void {
    const element = this.path.pop();
    if (element?.isRead) this.append(AT_END.get(element.name));
  }

  finish(): string {
    if (!this.hasBody) throw new Error("Missing body");
    return this.pieces.join("");
  }

  private isRead(name: string, parent: OpenElement | undefined): boolean {
    if (!parent?.isRead) return name === "w:body";
    // Of a text's alternative forms, the first that gives any counts. A text box is stored in both
    // forms, while Word keeps an emoji as text only in the fallback.
    if (name === "mc:Choice" || name === "mc:Fallback") return this.length === parent.lengthAtStart;
    return !LEFT_OUT.has(name);
  }

  private append(text: string | undefined): void {
    if (!text) return;
    this.pieces.push(text);
    this.length += text.length;
    if (this.length > TEXT_ATTACHMENT_MAX_LENGTH) {
      throw tooLongError();
    }
  }
}
