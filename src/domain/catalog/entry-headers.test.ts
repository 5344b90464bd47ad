/*
 * Checks how the "---" header of library entries is read and written, for materials and for
 * skills, and pins the revision hash to known values. The two kinds follow different rules: a
 * material gets a state and falls back to its title and text, while a skill either parses or gives
 * an error code. `framed` builds a text with a header, and `given` is the metadata that both
 * update tests write.
 */
import { describe, expect, test } from "vitest";
import { createShortWorkspaceContentRevision } from "./content-revision";
import { parseMaterialMarkdown, updateMaterialMarkdownMetadata } from "./material-markdown";
import { resolveMaterialMetadata } from "./material-metadata";
import { parseSkillMarkdown, updateSkillMarkdownMetadata } from "./skill-markdown";

const framed = (header: string) => `---\n${header}\n---\n正文`;
/**
 * The line break and outer spaces test that a name is brought onto one line: it is written as "雨
 * 夜".
 */
const given = { name: " 雨\n夜 ", description: '写 "雨"' };

describe("materials", () => {
  // Each row gives a text, then the expected state, name and description. An unclosed block is
  // malformed when a later line sets a field, and otherwise passes as plain content. A name that
  // is set twice is dropped, yet the description beside it survives.
  test.each([
    [framed("name: 雨 # 注\ndescription: 'it''s'"), "configured", "雨", "it's"],
    [`\uFEFF${framed('name : "雨#1"')}`, "partial", "雨#1", undefined],
    [framed("name:\nauthor: 我"), "legacy", undefined, undefined],
    [framed("只是一段话"), "legacy", undefined, undefined],
    ["---\n没有结束", "legacy", undefined, undefined],
    ["---\n没有结束\ndescription: 雨", "malformed", undefined, undefined],
    [framed("name: 雨\n一段话"), "malformed", undefined, undefined],
    [framed("name: 甲\nname: 乙\ndescription: 雨"), "malformed", undefined, "雨"],
    [framed("name: 雨\ndescription: 甲\n  乙"), "malformed", "雨", undefined],
    [framed('name: "雨" # 注\ndescription: ~'), "malformed", undefined, undefined],
  ])("%j is %s", (text, ...expected) => {
    const { state, name, description } = parseMaterialMarkdown(text);
    expect([state, name, description]).toEqual(expected);
  });

  test("without a header, the first paragraph describes the entry", () => {
    // The heading, code block, field line and image leave nothing in the description, while the
    // link keeps its text. The title is 81 UTF-16 units long with the emoji as units 79 and 80, so
    // the expected cut after 78 doesn't split it.
    const content = "# 题\n```\n码\n```\nname: 甲\n> **雨**![图](a)[夜](b)<br>\n- 来客\n\n第二段";
    expect(resolveMaterialMetadata({ id: "e", title: `${"长".repeat(78)}😀多`, content })).toEqual({
      name: `${"长".repeat(78)}…`,
      nameSource: "title",
      description: "雨夜 来客",
      descriptionSource: "excerpt",
    });
  });

  test("a written header reads back, and a malformed one is left alone", () => {
    // The byte-order mark, the CRLF line breaks and the unrelated `author` line must all survive
    // the update.
    expect(updateMaterialMarkdownMetadata("\uFEFF---\r\nauthor: 我\r\n---\r\n正文", given)).toEqual(
      {
        updated: true,
        content:
          '\uFEFF---\r\nauthor: 我\r\nname: "雨 夜"\r\ndescription: "写 \\"雨\\""\r\n---\r\n正文',
      },
    );
    expect(updateMaterialMarkdownMetadata(framed("name: ["), given).updated).toBe(false);
  });
});

describe("skills", () => {
  // `toMatchObject` compares just the listed fields. Unlike a material, a skill keeps the quotes
  // around its name, and CRLF in its body becomes a plain line break.
  test.each([
    [`\uFEFF${framed("name: 雨\ndescription: 夜")}`, { name: "雨", body: "正文" }],
    [framed("name: 雨").slice(1), { code: "missing-opening-delimiter" }],
    ["---\nname: 雨\n--- ", { code: "missing-closing-delimiter" }],
    ["---\n---\n正文", { code: "missing-name" }],
    [framed("name: \nname: 雨"), { code: "empty-name" }],
    [framed("name: 雨"), { code: "missing-description" }],
    ["---\nname: 雨\ndescription: 夜\n---", { code: "empty-body" }],
    ['---\r\nname: "雨"\r\ndescription: 夜\r\n---\r\n甲\r\n乙', { name: '"雨"', body: "甲\n乙" }],
  ])("%j", (text, expected) => {
    expect(parseSkillMarkdown(text)).toMatchObject(expected);
  });

  // Skills get their values as bare text, where the material test above expects JSON strings.
  const header = '---\nname: 雨 夜\ndescription: 写 "雨"\n---\n';
  // A block without any field counts as content, so the new header goes in front and the whole
  // block stays below it. A value over several lines or a missing end is refused with a message.
  test.each([
    [framed("name: 旧"), { content: `${header}正文` }],
    [framed("只是一段话"), { content: `${header}\n${framed("只是一段话")}` }],
    [framed("name: 甲\n  乙"), { message: expect.stringContaining("多行配置") }],
    ["---\nname: 甲", { message: expect.stringContaining("缺少结束分隔符") }],
    [`\uFEFF${framed("name: 旧")}`, { content: `\uFEFF${header}正文` }],
  ])("writing into %j", (text, expected) => {
    expect(updateSkillMarkdownMetadata(text, given)).toMatchObject(expected);
  });
});

test("content revisions match the known values", () => {
  // The empty text never enters the hash loop, so its hash is the FNV offset basis itself,
  // 811c9dc5 in hex.
  expect(["", "abc"].map(createShortWorkspaceContentRevision)).toEqual([
    "v1:0:811c9dc5",
    "v1:3:1a47e90b",
  ]);
});
