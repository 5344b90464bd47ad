/*
 * Types scripted steps into a small simulated field and compares what undo and redo give back. The
 * simulation carries its own text, caret, history and clock, so pauses are tested without waiting.
 * Marked strings show text and caret together, and one comparison covers both. The last tests call
 * the history and the text difference directly.
 */
import { describe, expect, test } from "vitest";
import { textDifference } from "@/ui/editor/text-difference";
import {
  emptyTextHistory,
  recordTextEdit,
  restoreTextHistory,
  TEXT_EDIT_MERGE_WINDOW_MS,
  TEXT_HISTORY_CHARACTER_LIMIT,
  TEXT_HISTORY_LIMIT,
} from "./text-history";

/** Simulates typing: `|` marks the caret, and `pause` is the time since the last change. */
function writing(from: string) {
  let { text, caret } = marked(from);
  let history = emptyTextHistory();
  let time = 0;
  const show = () => `${text.slice(0, caret)}|${text.slice(caret)}`;
  return {
    type(to: string, pause = 100) {
      const next = marked(to);
      time += pause;
      const before = { start: caret, end: caret };
      const after = { start: next.caret, end: next.caret };
      // The clock has already moved on by `pause`, so the history sees exactly that gap since the
      // previous step.
      history = recordTextEdit(history, text, next.text, before, after, true, time);
      ({ text, caret } = next);
    },
    restore(direction: "undo" | "redo") {
      const restored = restoreTextHistory(history, text, direction);
      if (!restored) return null;
      ({ content: text, history } = restored);
      // The start is enough, as each selection recorded here is a caret.
      caret = restored.selection.start;
      return show();
    },
    entries: () => history.undo.length,
  };
}

function marked(shown: string) {
  return { text: shown.replace("|", ""), caret: shown.indexOf("|") };
}

describe("undo groups related edits", () => {
  // A pause of exactly the window still merges; one millisecond more starts a new entry.
  const late = TEXT_EDIT_MERGE_WINDOW_MS + 1;
  test.each<[what: string, steps: readonly (readonly [string, number?])[], undone: string[]]>([
    ["a run of letters", [["夜|"], ["夜a|"], ["夜a𠮷|"]], ["|"]],
    [
      "letters after a pause",
      [["a|"], ["ab|", TEXT_EDIT_MERGE_WINDOW_MS], ["abc|", late]],
      ["ab|", "|"],
    ],
    ["letters while the clock goes back", [["a|"], ["ab|", -1]], ["a|", "|"]],
    [
      "a word of several characters",
      [["他|"], ["他推开门|"], ["他推开门。|"]],
      ["他推开门|", "他|", "|"],
    ],
    ["a new line", [["a|"], ["a\n|"], ["a\nb|"]], ["a\n|", "a|", "|"]],
    ["repeated characters", [["哈|"], ["哈哈|"], ["哈哈哈|"]], ["|"]],
    ["letters in two places", [["ab|"], ["a|b"], ["xa|b"]], ["a|b", "|"]],
  ])("%s", (_, steps, undone) => {
    const author = writing("|");
    for (const [shown, pause] of steps) author.type(shown, pause);
    // Each row must list every undo step, newest first, since one further undo has to find
    // nothing.
    expect(undone.map(() => author.restore("undo"))).toEqual(undone);
    expect(author.restore("undo")).toBeNull();
  });

  test("backspaces, and letters deleted after the caret, each as one run", () => {
    const author = writing("他推开|门");
    // Three backspaces, then one forward delete: the change of kind splits them into two entries.
    for (const shown of ["他推|门", "他|门", "|门", "|"]) author.type(shown);
    expect([author.restore("undo"), author.restore("undo")]).toEqual(["|门", "他推开|门"]);
    expect([author.restore("redo"), author.restore("redo")]).toEqual(["|门", "|"]);
  });
});

test("typing after an undo clears the redo stack", () => {
  const author = writing("|");
  author.type("a|");
  author.restore("undo");
  author.type("b|");
  expect(author.restore("redo")).toBeNull();
  expect(author.restore("undo")).toBe("|");
});

test("the history drops the oldest edits, and an edit over its size limit", () => {
  const author = writing("|");
  // A new line never merges, so each step adds an entry, one more than the limit allows.
  for (let line = 1; line <= TEXT_HISTORY_LIMIT + 1; line += 1)
    author.type(`${"\n".repeat(line)}|`);
  expect(author.entries()).toBe(TEXT_HISTORY_LIMIT);
  // This single edit exceeds the character limit, so it is dropped together with all the older
  // ones.
  author.type(`${"长".repeat(TEXT_HISTORY_CHARACTER_LIMIT + 200)}|`);
  expect(author.entries()).toBe(0);
});

test("an edit that no longer matches the text is not undone", () => {
  const caret = { start: 0, end: 0 };
  const history = recordTextEdit(emptyTextHistory(), "", "门", caret, caret);
  expect(restoreTextHistory(history, "窗", "undo")).toBeNull();
});

// The two faces share their first surrogate half, so the common start of 2 steps back to 1. In the
// row after it the second halves are equal, and the common end shrinks instead. The long texts
// exceed the chunk length, so both chunked and single-unit comparison run.
test.each([
  ["哈哈", "哈", { start: 1, removed: "哈", inserted: "" }],
  ["他推门", "他推开门", { start: 2, removed: "", inserted: "开" }],
  ["a😀b", "a😁b", { start: 1, removed: "😀", inserted: "😁" }],
  ["a😀b", "a🈀b", { start: 1, removed: "😀", inserted: "🈀" }],
  ["😀", "", { start: 0, removed: "😀", inserted: "" }],
  [
    `${"夜".repeat(5000)}a${"雨".repeat(5000)}`,
    `${"夜".repeat(5000)}${"雨".repeat(5000)}`,
    { start: 5000, removed: "a", inserted: "" },
  ],
])("the difference of two texts never cuts a character (%#)", (before, after, difference) => {
  expect(textDifference(before, after)).toEqual(difference);
});
