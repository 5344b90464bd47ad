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

test("shows the changed lines alone, however many lie between them", () => {
  const lines = Array.from({ length: 6_000 }, (_, line) => (line % 2 ? "" : `line ${line}`));
  const changed = lines.with(10, "new 10").with(5_990, "new 5990");
  const texts: readonly (readonly [before: readonly string[], after: readonly string[]])[] = [
    [lines, changed],
    // No line stands only once here.
    [
      lines.map((_, at) => `${at % 7}`),
      changed.map((line, at) => (line.startsWith("new") ? line : `${at % 7}`)),
    ],
  ];
  for (const [before, after] of texts) {
    const { rows, additions, deletions } = agentLineDiff(before.join("\n"), after.join("\n"));
    expect([additions, deletions]).toEqual([2, 2]);
    const added = rows.filter(({ kind }) => kind === "added");
    expect(added.map(({ text, afterLine }) => [text, afterLine])).toEqual([
      ["new 10", 11],
      ["new 5990", 5_991],
    ]);
  }
});

test("a long text that was written anew keeps the lines that were left", () => {
  const lines = (name: string) =>
    Array.from({ length: 600 }, (_, line) => (line === 300 ? "left" : `${name} ${line}`)).join(
      "\n",
    );
  expect(agentLineDiff(lines("old"), lines("new"))).toMatchObject({
    additions: 599,
    deletions: 599,
  });
});
