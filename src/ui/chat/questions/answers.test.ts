/*
 * Checks how taps and typed text turn into a submission. The form states come from the same
 * functions the card uses, starting from the empty form; just the texts are put in by hand. A
 * table covers a lone item of each kind, and a second test covers skipping within a set of two.
 */
import { expect, test } from "vitest";
import {
  createAgentQuestionCardAnswer,
  describeAnswer,
  EMPTY_QUESTION_FORM,
  OWN_ANSWER,
  withItemSkipped,
  withOptionTapped,
} from "./answers";

const options = ["a", "b", "c"].map((id) => ({ id, label: id, description: "" }));
/**
 * All three share the id "q", which is the key for the typed text below. The free item has no
 * options, so its text counts without a tap.
 */
const ITEMS = {
  single: { id: "q", prompt: "？", options },
  multiple: { id: "q", prompt: "？", options, multiSelect: true },
  free: { id: "q", prompt: "？", options: [] },
};
const OWN = OWN_ANSWER.id;

// Columns are the kind, the taps in order, the typed text and the expected selection, where null
// means unanswered. In the fifth row "c" is tapped twice and drops out, "b" and "a" stay in
// tapping order, and the text is left out because the own answer's row was not tapped.
test.each([
  ["single", ["a", "b"], "", { optionId: "b", text: null }],
  ["single", ["a", OWN], " 雪 ", { optionId: null, text: "雪" }],
  ["single", [OWN, "a"], "雪", { optionId: "a", text: null }],
  ["single", ["a", OWN], " ", null],
  ["multiple", ["b", "a", "c", "c"], "雪", { optionId: null, text: null, optionIds: ["b", "a"] }],
  ["multiple", [OWN, "a"], "雪", { optionId: null, text: "雪", optionIds: ["a"] }],
  ["multiple", [OWN], "雪", { optionId: null, text: "雪" }],
  ["multiple", ["a", "a"], "", null],
  ["free", [], "雪", { optionId: null, text: "雪" }],
] as const)("a %s item, tapped %j, with the text %j", (kind, taps, text, selection) => {
  const item = ITEMS[kind];
  let form = EMPTY_QUESTION_FORM;
  for (const tap of taps) form = withOptionTapped(form, item, tap);
  const answer = createAgentQuestionCardAnswer(
    { id: "set", questions: [item] },
    { ...form, texts: { q: text } },
  );
  const submission = { questionSetId: "set", selections: [{ questionId: "q", ...selection }] };
  expect(answer).toEqual(
    selection ? { ok: true, submission } : { ok: false, missingQuestionIds: ["q"] },
  );
});

test("a skipped item keeps the answers to the others", () => {
  const questions = ["who", "name"].map((id) => ({ ...ITEMS.single, id, prompt: `${id}？` }));
  const [who, name] = questions;
  if (!who || !name) throw new Error("There are two items.");
  // The own answer is chosen and half typed, so the skip has something to clear.
  const typed = { ...withOptionTapped(EMPTY_QUESTION_FORM, name, OWN), texts: { name: "半句" } };
  const form = withItemSkipped(withOptionTapped(typed, who, "b"), name);
  const answer = createAgentQuestionCardAnswer({ id: "set", questions }, form);
  if (!answer.ok) throw new Error("One item was answered.");
  const { selections } = answer.submission;
  expect(selections).toMatchObject([{ optionId: "b" }, { text: expect.stringContaining("跳过") }]);
  // The skipped item holds a marker text in the submission but is left out of the wording.
  expect(describeAnswer({ questions }, answer.submission)).toBe("who？ b");
  // With the other item skipped as well nothing is answered, and the set yields no submission.
  expect(
    createAgentQuestionCardAnswer({ id: "set", questions }, withItemSkipped(form, who)).ok,
  ).toBe(false);
});
