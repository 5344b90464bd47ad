/*
 * Checks which texts pass as a screenplay body, which faults are reported and in what order, and
 * that missing scene marks only warn. The last test guards the patterns against slow input.
 */
import { expect, test } from "vitest";
import { validateScriptBodyContent } from "./script-check";

const TABLE = "剧本正文不能包含 Markdown 表格。";
const HEADING = "剧本正文不能包含分析、格式教程或工具记录标题。";
/**
 * Holds both a scene heading and an action line, so the rows built on it can expect no warnings.
 */
const SCENE = "1. 内景 咖啡馆 - 夜\n\n△ 林舟推门而入。";

// Where both errors occur, the table comes first. The row with a bar in its last line covers a
// missing next line.
test.each([
  ["an empty text", "", []],
  ["a scene", SCENE, []],
  ["a table", `${SCENE}\n| 镜头 | 画面 |\r\n| --- | --- |`, [TABLE]],
  ["a table without outer bars", `${SCENE}\n镜头|画面\n  :---|---`, [TABLE]],
  ["a last line with a bar", `${SCENE}\n黑屏 | 字幕`, []],
  ["a heading of the agent's own notes", `${SCENE}\n## 分析`, [HEADING]],
  ["both", `###创作思路\n${SCENE}\na|b\n---|---`, [TABLE, HEADING]],
  ["seven marks, which make no heading", `${SCENE}\n####### 分析`, []],
])("%s", (_, text, errors) => {
  expect(validateScriptBodyContent(text)).toEqual({
    valid: errors.length === 0,
    errors,
    warnings: [],
  });
});

test("a body without scene headings and actions is taken, with a word on both", () => {
  const { valid, warnings } = validateScriptBodyContent("林舟：你来了。");
  expect(valid).toBe(true);
  expect(warnings).toEqual([
    "未发现“序号. 内景/外景 地点 - 时间”格式的场景标题；若这是完整场景，请补齐。",
    "未发现以 △ 开头的动作或画面描述；若这是完整场景，请补齐。",
  ]);
});

// The break after "12." is allowed within a scene heading, and a lone `\r` also begins a new line
// for `m`.
test("marks are found behind an indent and blank lines", () => {
  const { warnings } = validateScriptBodyContent("\n\n \t12.\n外景 江边 - 晨\r　△ 雾散。");
  expect(warnings).toEqual([]);
});

// Nothing is asserted about the results; only the time taken matters. The second text puts the run
// right behind a bar.
test("long runs of blank lines, spaces or marks don't hold the app up", () => {
  for (const run of ["\n", "\r\n", " ", "　", "#\n", "|\n", "1.\n", "9"]) {
    validateScriptBodyContent(`林舟：\n${run.repeat(100_000)}完`);
    validateScriptBodyContent(`|\n|${run.repeat(100_000)}`);
  }
});
