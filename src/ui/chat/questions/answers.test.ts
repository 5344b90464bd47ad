import { expect, test } from "vitest";
import {
  createAgentQuestionCardAnswer,
  EMPTY_QUESTION_FORM,
  OWN_ANSWER,
  withOptionTapped,
} from "./answers";

const options = ["a", "b", "c"].map((id) => ({ id, label: id, description: "" }));
const ITEMS = {
  single: { id: "q", prompt: "？", options },
  multiple: { id: "q", prompt: "？", options, multiSelect: true },
  free: { id: "q", prompt: "？", options: [] },
};
const OWN = OWN_ANSWER.id;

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
