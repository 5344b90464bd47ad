import { expect, test } from "vitest";
import {
  documentXml,
  docxOf,
  paragraph,
  zipOf,
} from "../../../../tests/support/documents/builders";
import { expectSampleOutcome, sampleDocuments } from "../../../../tests/support/documents/samples";
import { describeWithSamples } from "../../../../tests/support/samples";
import { Dice } from "../../../../tests/support/walk/dice";
import { extractDocxText } from "./text";

const UNREADABLE = "无法读取 DOCX，请确认文件未损坏、未加密，并保存为标准 DOCX 后重试。";
const NO_TEXT = "DOCX 中没有可提取的正文文字；文档内图片不会自动识别。";
const TOO_LONG = "DOCX 正文超过 10 万字符，请拆分后添加；文件未被截断。";

const name = "word/document.xml";
const docxOfXml = (content: string | Uint8Array) => zipOf([{ name, content }]);
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
const alternatives = (choice: string, fallback: string) =>
  `<mc:AlternateContent><mc:Choice>${choice}</mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent>`;
const textBox = `<a:shape><w:txbxContent>${paragraph("框")}</w:txbxContent></a:shape>`;
const nested = (depth: number) => `${"<a:g>".repeat(depth)}${run("深")}${"</a:g>".repeat(depth)}`;
const table = `<w:tbl><w:tr><w:tc>${paragraph("A")}</w:tc><w:tc>${paragraph("B")}</w:tc></w:tr></w:tbl>`;

test.each([
  ["a table", paragraph("第一章") + table + paragraph("完"), "第一章\nA\n\tB\n\t\n完"],
  ["tabs and breaks", `${run("a")}<w:tab/>${run("b")}<w:br/><w:cr/>${run("c")}`, "a\tb\n\nc"],
  ["references and CDATA", run("&#x20BB7;&amp;<![CDATA[<完>]]>"), "𠮷&<完>"],
  [
    "tracked changes",
    `<w:ins>${run("增")}</w:ins><w:del>${paragraph("删")}</w:del>${run("留")}`,
    "增留",
  ],
  [
    "moved text once",
    `<w:moveFrom>${run("移")}</w:moveFrom><w:moveTo>${run("移")}</w:moveTo>`,
    "移",
  ],
  ["a text box once", run("前") + alternatives(textBox, textBox) + run("后"), "前框\n后"],
  ["an emoji that is only in the fallback", alternatives("<a:symEx/>", "<w:t>😀</w:t>"), "😀"],
  ["no tab stops", `${run("甲")}<w:pPr><w:tabs><w:tab/></w:tabs></w:pPr>${run("乙")}`, "甲乙"],
  [
    "no field codes or foreign text",
    `<w:instrText>PAGE</w:instrText><a:t>图</a:t>${run("文")}`,
    "文",
  ],
  ["256 levels", nested(252), "深"],
  ["100,000 characters", paragraph("字".repeat(99_999)), "字".repeat(99_999)],
])("reads %s", (_, body, text) => {
  expect(extractDocxText(docxOf(body))).toBe(text);
});

test("reads the strict format after a byte order mark, under any prefix, and only its body", () => {
  const xml = `\uFEFF<?xml version="1.0"?><document xmlns="http://purl.oclc.org/ooxml/wordprocessingml/main"><t>前</t><body><t>文</t></body><t>后</t></document>`;
  expect(extractDocxText(docxOfXml(xml))).toBe("文");
});

/** As Word for the web writes it, or as an attacker does. */
const related = (target: string, rels = "") =>
  zipOf([
    {
      name: "_rels/.rels",
      content: `${rels}<Relationships><Relationship Type="urn:x/relationships/officeDocument" Target="${target}"/><Relationship Type="urn:x/other" Target="a.xml"/></Relationships>`,
    },
    { name: "word/document2.xml", content: documentXml(run("文")) },
  ]);

test.each(["/word/document2.xml", "word/document2.xml"])("finds the body at %s", (target) => {
  expect(extractDocxText(related(target))).toBe("文");
});

const entities = Array.from(
  { length: 10 },
  (_, n) => `<!ENTITY e${n + 1} "${`&e${n};`.repeat(10)}">`,
);
const entityBomb = `<!DOCTYPE d [<!ENTITY e0 "哈">${entities.join("")}]>${documentXml(run("&e10;"))}`;
const zipBomb = { name, content: new Uint8Array(64 * 2 ** 20) };

test.each([
  ["only a picture and blanks", docxOf(`<w:drawing/>${paragraph("\u3000")}`), NO_TEXT],
  ["only moved text", docxOf(`<w:moveFrom>${run("移")}</w:moveFrom>`), NO_TEXT],
  ["100,001 characters", docxOf(paragraph("字".repeat(100_000))), TOO_LONG],
  ["257 levels", docxOf(nested(253)), UNREADABLE],
  ["no body", docxOfXml("<document><body/></document>"), UNREADABLE],
  ["XML that is cut off", docxOfXml(documentXml(run("文")).slice(0, -5)), UNREADABLE],
  ["another encoding", docxOfXml(Buffer.from(documentXml(run("é")), "latin1")), UNREADABLE],
  ["a document type", docxOfXml(`<!DOCTYPE d>${documentXml(run("文"))}`), UNREADABLE],
  ["an entity bomb", docxOfXml(entityBomb), UNREADABLE],
  ["a body outside of the archive", related("../../word/document2.xml"), UNREADABLE],
  ["a body that is its own relationships", related("_rels/.rels"), UNREADABLE],
  ["relationships with entities", related("&a;", '<!DOCTYPE d [<!ENTITY a "b">]>'), UNREADABLE],
  ["more than 4 MiB of XML", zipOf([zipBomb]), TOO_LONG],
])("refuses %s", (_, docx, refusal) => {
  expect(outcomeOf(docx)).toBe(refusal);
});

test("a ZIP bomb that claims to be small is stopped at the limit", () => {
  expect(() => extractDocxText(zipOf([{ ...zipBomb, size: 100 }]))).toThrow(
    expect.objectContaining({
      message: UNREADABLE,
      cause: new Error("备份压缩包解压内容超过限制。"),
    }),
  );
});

test("a mutated archive gives the true text or the refusal", () => {
  const dice = new Dice(1);
  const content = documentXml(paragraph("话说天下大势") + table);
  const outcomes = new Set<string>();
  for (const stored of [false, true]) {
    const archive = zipOf([
      { name: "other.xml", content: "<a/>" },
      { name, content, stored },
    ]);
    for (let round = 0; round < 3000; round++) outcomes.add(outcomeOf(mutated(dice, archive)));
  }
  expect(outcomes).toEqual(new Set(["话说天下大势\nA\n\tB", UNREADABLE, TOO_LONG]));
});

describeWithSamples("sample Word files", () => {
  test.each(sampleDocuments(/\.docx$/))("$name", (sample) =>
    expectSampleOutcome(sample, () => extractDocxText(sample.bytes)),
  );

  test("mutated, each gives what it gave before or the refusal", () => {
    const dice = new Dice(2);
    for (const { bytes } of sampleDocuments(/\.docx$/)) {
      const allowed = [outcomeOf(bytes), UNREADABLE, TOO_LONG];
      for (let round = 0; round < 100; round++) {
        expect(allowed).toContain(outcomeOf(mutated(dice, bytes)));
      }
    }
  });
});

function mutated(dice: Dice, original: Uint8Array): Uint8Array {
  const bytes = original.slice();
  const at = dice.below(bytes.length);
  if (dice.chance(10)) return Buffer.concat([bytes.subarray(0, at), bytes.subarray(at + 3)]);
  if (dice.chance(30)) return bytes.fill(dice.chance(50) ? 0xff : 0, at, at + 4);
  for (let left = 1 + dice.below(3); left > 0; left--) {
    bytes[dice.below(bytes.length)] = dice.below(256);
  }
  return bytes;
}

function outcomeOf(docx: Uint8Array): string {
  try {
    return extractDocxText(docx);
  } catch (error) {
    return (error as Error).message;
  }
}
