/*
 * Pins down the Markdown dialect: how text is cut into blocks, tables and inline parts, and which
 * addresses may be opened. Most tests compare a short text with its exact result. The last one
 * grows random texts piece by piece and holds the incremental parser to the result of a full
 * parse, so a change to what ends a block is tested there as well.
 */
import { describe, expect, it } from "vitest";
import { type MarkdownBlock, type ParsedMarkdown, parseBlocks, parseMarkdown } from "./blocks";
import { isSafeExternalUrl, parseInline } from "./inline";
import { parseTable } from "./table";

const paragraph = (content: string) => ({ type: "paragraph", content }) as const;

describe("a text becomes blocks", () => {
  // Some results follow from details of the patterns. "# " stays a paragraph because its one blank
  // leaves no content, while "#  " has a second blank that becomes the content. "```end" closes a
  // fence since only the line's beginning is looked at, and its "end" is dropped. "- " with
  // nothing after it ends a paragraph without being an item, so it becomes a paragraph of its own,
  // trimmed to "-".
  const cases: [what: string, text: string, blocks: MarkdownBlock[]][] = [
    [
      "four marks, no blank or an indent make no heading",
      "#### 一\n\n#二\n\n  # 三",
      [paragraph("#### 一"), paragraph("#二"), paragraph("  # 三")],
    ],
    [
      "a heading keeps the last blank when nothing else follows",
      "# \n\n#  ",
      [paragraph("#"), { type: "heading", level: 1, content: " " }],
    ],
    [
      "an open fence takes the rest; only one at the line's start closes it",
      "```ts x\n\n ```\n```end\n后\n```\n尾",
      [
        { type: "code", language: "ts", content: "\n ```" },
        paragraph("后"),
        { type: "code", language: "", content: "尾" },
      ],
    ],
    [
      "items are flat, one a line, also after an ideographic indent",
      "　- 一\n12. 二\n1.5 里\n-3 度",
      [
        { type: "list", marker: "-", content: "一" },
        { type: "list", marker: "12.", content: "二" },
        paragraph("1.5 里\n-3 度"),
      ],
    ],
    [
      "a marker alone ends a paragraph; one with a tab does not",
      "甲\n- \n\n乙\n-\t丙",
      [paragraph("甲"), paragraph("-"), paragraph("乙\n-\t丙")],
    ],
    [
      "a quote loses one blank a line",
      "> 甲\n>乙\n>> 丙\n> \n丁",
      [{ type: "quote", content: "甲\n乙\n> 丙\n" }, paragraph("丁")],
    ],
    [
      "a row that opens a table ends the one before",
      "|甲|乙|\n|-|-|\n|1|2|\n|丙|丁|\n|-|-|\n完",
      [
        { type: "table", content: "|甲|乙|\n|-|-|\n|1|2|", cellCount: 4 },
        { type: "table", content: "|丙|丁|\n|-|-|", cellCount: 2 },
        paragraph("完"),
      ],
    ],
    [
      "other line ends read the same",
      "　　甲  \r\n乙\r\r丙",
      [paragraph("　　甲\n乙"), paragraph("丙")],
    ],
  ];
  it.each(cases)("%s", (_, text, blocks) => {
    expect(parseBlocks(text)).toEqual(blocks);
  });
});

it("rows are cut and filled to the table's columns", () => {
  // The escaped bar stays within its cell, so the header has two columns. The row with three cells
  // loses its last one, and "||" yields two empty cells.
  const table = parseTable("甲 | 乙\\|丙\n--- | :-:\n1\n| 1 | 2 | 3 |\n||");
  expect(table).toEqual({
    headers: ["甲", "乙|丙"],
    alignments: ["left", "center"],
    rows: [
      ["", ""],
      ["1", "2"],
      ["", ""],
    ],
  });
  // The header has two columns but the row of dashes three, so this is no table at all.
  expect(parseTable("甲 | 乙\n--- | --- | ---")).toBeNull();
});

it("tables that would freeze the app stay text, also when it is their number that would", () => {
  // Builds a header, a row of dashes and `rows` equal rows. The dashes don't count as cells: 20
  // columns with the default nine rows make 20 × 10 = 200.
  const table = (columns: number, row = "|b".repeat(columns), rows = 9) =>
    [`${"|a".repeat(columns)}|`, `${"|-".repeat(columns)}|`, ...Array(rows).fill(`${row}|`)].join(
      "\n",
    );
  const typesOf = (...tables: string[]) => parseBlocks(tables.join("\n\n")).map(({ type }) => type);
  // A table may not have more cells than characters. Rows of just "||" are filled up to 50 cells
  // each, so the count far exceeds the length of the text.
  expect(typesOf(table(50, "|", 30))).toEqual(["paragraph"]); // 1,550 cells, most of them empty
  // 201 columns by ten rows make 2,010 cells. The text is longer than that, so here it is the
  // limit on cells that refuses the table.
  expect(typesOf(table(201))).toEqual(["paragraph"]);
  // The tables share one budget: 1,000 and 800 cells leave room for 200. The third needs 210 and
  // stays text, which uses up nothing, so the fourth with exactly 200 still fits.
  expect(typesOf(table(100), table(80), table(21), table(20), "雨。")).toEqual([
    "table",
    "table",
    "paragraph",
    "table",
    "paragraph",
  ]);
});

it("bold, code and links are found, and nothing else", () => {
  const shown = (text: string) =>
    parseInline(text).map((part) =>
      part.type === "link" ? [part.text, part.address] : [part.type, part.text],
    );
  // Backticks within bold remain plain characters, since spans don't nest. Two code spans may
  // touch without any text between them.
  expect(shown("a**粗`体`**`一``二`")).toEqual([
    ["text", "a"],
    ["bold", "粗`体`"],
    ["code", "一"],
    ["code", "二"],
  ]);
  // A single star inside keeps "**a*b**" from being bold. The "!" of an image is ordinary text
  // before a link, and a line end before the closing bracket prevents a link.
  expect(shown("**a*b** ![图](x) [半](\n) `")).toEqual([
    ["text", "**a*b** !"],
    ["图", "x"],
    ["text", " [半](\n) `"],
  ]);
  // At the first star the bold would be empty, so the search moves on by one character and finds
  // it there.
  expect(shown("***甲**")).toEqual([
    ["text", "*"],
    ["bold", "甲"],
  ]);
});

it("only web addresses are opened", () => {
  const safe = ["https://a.cn/b", "HTTP://a.cn"];
  // "/a", "a.cn" and the empty string are refused because they don't parse as URLs without a base;
  // the others parse but have another scheme.
  const refused = ["javascript:alert(1)", "mailto:a@b.cn", "/a", "a.cn", "", "data:text/html,x"];
  expect([...safe, ...refused].filter(isSafeExternalUrl)).toEqual(safe);
});

it("a text that replaces another one keeps its beginning", () => {
  // The earlier text's only block starts at offset 4, after the blank lines. Resuming there would
  // cut the new text down to "夜。".
  const earlier = parseMarkdown("\n\n　\n甲");
  expect(parseMarkdown("雨下了一夜。", earlier).blocks).toEqual([paragraph("雨下了一夜。")]);
});

it("incremental parsing equals a full parse, however the text is split", () => {
  // The pieces are chosen to change what came before: a row of dashes turns the line above into a
  // table, and a "\n" after a "\r" joins it into one line end.
  const bits = [
    "# ",
    "甲",
    "\n",
    "\n\n",
    "- ",
    "> ",
    "```",
    "|a|b|",
    "|-|-|",
    "\r\n",
    "\r",
    "  ",
    "乙。",
    "1. ",
  ];
  // A fixed seed gives the same texts in every run, so a failure can be repeated.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  for (let text = 0; text < 300; text += 1) {
    let grown = "";
    let parsed: ParsedMarkdown | undefined;
    for (let piece = 0; piece < 40; piece += 1) {
      grown += bits[random(bits.length)];
      // Each result is passed on to the next call, so an error in a reused block would carry
      // forward and show up in a later comparison.
      parsed = parseMarkdown(grown, parsed);
      // The message prints the text with its line ends escaped, ready to be copied into a case of
      // its own.
      expect(parsed.blocks, JSON.stringify(grown)).toEqual(parseBlocks(grown));
    }
  }
});
