import { expect, test } from "vitest";
import { editText } from "./edit-text";
import { unsavedText } from "./unsaved-text";

function replaced(text: string, ...pairs: readonly (readonly [string, string])[]) {
  const target = { workspaceType: "short", kind: "plot_stage", id: "stage_plot" } as const;
  const replacements = pairs.map(([originalText, replacementText]) => ({
    originalText,
    replacementText,
  }));
  return editText(unsavedText(target, "剧情", text, []), "read", {
    change: { mode: "replace", replacements },
    allowOverwrite: false,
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
  } as const;
  const edit = (text: string, status: "read" | "unread") =>
    editText(unsavedText({ ...target, document: "body" }, "第一章 雨", text, []), status, rewrite);
  expect(edit("雨停了。", "read")).toEqual({
    refusal: expect.stringMatching(/^未修改：.*现有 4 字，本次传入 5 字.*续写.*改用 replacements/),
  });
  expect(edit("# 第一章\n\n", "unread")).toEqual({ content: "又续一句。" });
});
