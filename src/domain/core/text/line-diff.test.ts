import { expect, test } from "vitest";
import { agentLineDiff } from "./line-diff";

/** Rows as "-2: text": the mark, the numbers before and after, the line. */
const shown = (before: string, after: string) =>
  agentLineDiff(before, after).rows.map(({ kind, text, beforeLine, afterLine }) => {
    const mark = { context: " ", removed: "-", added: "+" }[kind];
    return `${mark}${[beforeLine, afterLine].filter((line) => line !== null).join("/")} ${text}`;
  });

test.each([
  ["nothing and nothing", "", "", []],
  ["a text where none was", "", "a\nb", ["+1 a", "+2 b"]],
  ["other line breaks only", "a\r\nb\r\n", "a\nb", [" 1/1 a", " 2/2 b"]],
  ["an empty last line", "a\n\n", "a", [" 1/1 a", "-2 "]],
  ["a replaced line", "a\nb\nc", "a\nx\nc", [" 1/1 a", "-2 b", "+2 x", " 3/3 c"]],
  ["two lines that changed places", "p\nq", "q\np", ["-1 p", " 2/1 q", "+2 p"]],
  ["a line that begins and ends the text", "a\nb\na", "a", [" 1/1 a", "-2 b", "-3 a"]],
])("shows %s", (_, before, after, rows) => {
  expect(shown(before, after)).toEqual(rows);
});

test("texts too large to compare line by line are replaced as a whole between their equal ends", () => {
  const lines = (count: number, name: (line: number) => string) =>
    ["first", ...Array.from({ length: count }, (_, line) => name(line)), "last"].join("\n");
  const rewritten = agentLineDiff(
    lines(600, (line) => `old ${line}`),
    lines(600, (line) => (line === 300 ? "old 300" : `new ${line}`)),
  );
  expect(rewritten).toMatchObject({ additions: 600, deletions: 600 });
  expect(rewritten.rows[601]).toMatchObject({ kind: "added", beforeLine: null, afterLine: 2 });

  const one = lines(1, () => "old 5");
  const many = (count: number) => lines(count, (line) => `old ${line}`);
  expect(agentLineDiff(one, many(9_999))).toMatchObject({ additions: 9_998, deletions: 0 });
  expect(agentLineDiff(one, many(10_000))).toMatchObject({ additions: 10_000, deletions: 1 });
});
