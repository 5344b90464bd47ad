import { expect, test } from "vitest";
import { editText } from "./edit-text";
import { unsavedText } from "./unsaved-text";

type Pairs = readonly (readonly [string, string])[];

function replaced(text: string, ...pairs: Pairs) {
  return replacedAfter([], text, ...pairs);
}

function replacedAfter(earlierTexts: readonly string[], text: string, ...pairs: Pairs) {
  const target = { workspaceType: "short", kind: "plot_stage", id: "stage_plot" } as const;
  const replacements = pairs.map(([originalText, replacementText]) => ({
    originalText,
    replacementText,
  }));
  return editText(unsavedText(target, "剧情", text, []), "read", {
    change: { mode: "replace", replacements },
    allowOverwrite: false,
    earlierTexts,
  });
}

test("replacements are literal, and each works on the result of the ones before it", () => {
  expect(replaced("雨停了", ["雨", "$&$1"])).toEqual({ content: "$&$1停了" });
  expect(replaced("雨停了", ["雨", "大雪"], ["雪停", "风起"])).toEqual({ content: "大风起了" });
  expect(replaced("aaa", ["aa", "b"])).toEqual({ content: "ba" });
  expect(replaced("雨和雪", ["雨", "雪"], ["雪", "霜"])).toEqual({
    refusal: "未修改：原文片段出现多次，请提供更长且唯一的上下文：雪",
  });
});

const VERSE = "天亮了。啦啦啦。她走了。";

test.each([
  ["a refrain that stood there before the run", VERSE, [], "天亮了。", "天亮了。啦啦啦。"],
  [
    "the same refrain in another place",
    VERSE,
    ["天亮了。她走了。"],
    "她走了。",
    "她走了。啦啦啦。",
  ],
  [
    "a refrain behind the run's own",
    VERSE,
    ["天亮了。她走了。"],
    "亮了。啦啦啦。",
    "亮了。啦啦啦。啦啦啦。",
  ],
  ["a paragraph before its like", "甲。\n乙。", [], "乙。", "甲。\n乙。"],
  [
    "a refrain behind each new verse",
    "一。啦。二。啦。三。（完）",
    [
      "一。（完）",
      "一。啦。（完）",
      "一。啦。二。（完）",
      "一。啦。二。啦。（完）",
      "一。啦。二。啦。三。（完）",
    ],
    "（完）",
    "啦。（完）",
  ],
  ["a word that the run has taken out", "雨停", ["大雨停", "雨停"], "雨", "大雨"],
])("an author gets %s", (_, text, earlier, quote, replacement) => {
  expect(replacedAfter(earlier, text, [quote, replacement])).toHaveProperty("content");
});

test.each([
  ["again", VERSE, ["天亮了。她走了。"], "天亮了。", "天亮了。啦啦啦。"],
  [
    "with a longer quotation",
    `雨停了。${VERSE}`,
    ["雨停了。天亮了。她走了。"],
    "停了。天亮了。",
    "停了。天亮了。啦啦啦。",
  ],
  ["before the quotation", VERSE, ["天亮了。她走了。"], "她走了。", "啦啦啦。她走了。"],
  ["on both sides", "「雨」停", ["雨停"], "雨", "「雨」"],
  [
    "after a refrain that stood there",
    "天亮了。啦。啦。",
    ["天亮了。啦。"],
    "天亮了。",
    "天亮了。啦。",
  ],
  [
    "in turn with another sentence",
    "甲。丙。乙。丙。乙。",
    ["甲。", "甲。乙。", "甲。丙。乙。", "甲。乙。丙。乙。", "甲。丙。乙。丙。乙。"],
    "甲。",
    "甲。乙。",
  ],
  [
    "in turn with another sentence and a new word elsewhere",
    "新。甲。丙。乙。丙。乙。",
    [
      "甲。",
      "甲。乙。",
      "甲。丙。乙。",
      "甲。乙。丙。乙。",
      "甲。丙。乙。丙。乙。",
      "新。甲。丙。乙。丙。乙。",
    ],
    "甲。",
    "甲。乙。",
  ],
  ["to and fro", "雨停", ["雪停", "雨停", "雪停", "雨停"], "雨", "雪"],
])("what a run has added is not added %s", (_, text, earlier, quote, replacement) => {
  expect(replacedAfter(earlier, text, [quote, replacement])).toEqual({
    refusal: expect.stringMatching(/^无需修改：本轮已经做过这项修改/),
  });
});

test("a refusal quotes the start of the missing text without splitting a character", () => {
  const start = "雨".repeat(79);
  expect(replaced("晴", [`${start}𠮷田`, ""])).toEqual({
    refusal: expect.stringMatching(`^未修改：没有找到原文片段：${start}\n请照抄 read`),
  });
});

test("in a text with CR LF, several lines are found and written as the model writes them", () => {
  expect(replaced("雨。\r\n风。\r\n", ["雨。\n风。", "雨。\n雪。\n风。"])).toEqual({
    content: "雨。\r\n雪。\r\n风。\r\n",
  });
});

test("a text that would be replaced is refused with how to go on writing it", () => {
  const target = { workspaceType: "long", kind: "chapter", id: "chapter_1" } as const;
  const rewrite = {
    change: { mode: "rewrite", content: "又续一句。" },
    allowOverwrite: false,
    earlierTexts: [],
  } as const;
  const edit = (text: string, status: "read" | "unread") =>
    editText(unsavedText({ ...target, document: "body" }, "第一章 雨", text, []), status, rewrite);
  expect(edit("雨停了。", "read")).toEqual({
    refusal: expect.stringMatching(/^未修改：.*现有 4 字，本次传入 5 字.*续写.*改用 replacements/),
  });
  expect(edit("# 第一章\n\n", "unread")).toEqual({ content: "又续一句。" });
});

test("who read a character's latest history is told to read that of the chapter", () => {
  const target = {
    workspaceType: "long",
    kind: "character",
    id: "character_lin",
    document: "history",
    chapterId: "chapter_2",
  } as const;
  const change = { mode: "rewrite", content: "文" } as const;
  const edit = { change, allowOverwrite: true, earlierTexts: [] };
  expect(
    editText(unsavedText(target, "林晚 · 历史轨迹", "她入了城。", []), "unread", edit),
  ).toEqual({
    refusal: "未修改：请先用 read 完整读取「林晚 · 历史轨迹」（带上同一个 chapter_id）。",
  });
});
