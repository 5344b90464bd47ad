/*
 * Checks how answers fit an ordinary set without a draw, made of one single-choice and one
 * multi-select question that share the same two options. Each case starts from the two fitting
 * selections and changes one thing, so a failure points at one rule.
 */
import { expect, test } from "vitest";
import { validateQuestionResult } from "./fitting-answers";
import type { AgentQuestion, AgentQuestionSelection } from "./questions";

const NOW = "2026-12-17T16:00:31.123Z";
const options = ["a", "b"].map((id) => ({ id: `option_${id}`, label: id, description: "" }));
const set: AgentQuestion = {
  schemaVersion: 1,
  id: "question_set",
  runId: "run",
  projectId: "book_1",
  workspaceType: "short",
  questions: [
    { id: "question_one", prompt: "谁？", options },
    { id: "question_several", prompt: "哪些？", options, multiSelect: true },
  ],
  status: "pending",
  createdAt: NOW,
  answeredAt: null,
};

const one = { questionId: "question_one", optionId: "option_a", text: null };
/**
 * A multi-select answer may carry a text beside its options, which the single-choice one may not.
 */
const several = {
  questionId: "question_several",
  optionId: null,
  text: "都好",
  optionIds: ["option_a", "option_b"],
};

// The first case lists the selections in reverse order, since they are matched by question id and
// not by position.
test.each<[string, readonly AgentQuestionSelection[], boolean]>([
  ["one selection for each question", [several, one], true],
  ["a free answer", [{ ...one, optionId: null, text: "林舟" }, several], true],
  ["a question left out", [one], false],
  ["one question answered twice", [one, one], false],
  ["an option and a text", [{ ...one, text: "林舟" }, several], false],
  ["a blank text", [{ ...one, optionId: null, text: " " }, several], false],
  ["an unknown option", [{ ...one, optionId: "option_c" }, several], false],
  [
    "several options where one is asked for",
    [{ ...several, questionId: "question_one" }, several],
    false,
  ],
  ["an unknown question", [{ ...one, questionId: "question_x" }, several], false],
])("%s", (_, selections, fits) => {
  const answer = { questionSetId: "question_set", selections, answeredAt: NOW };
  expect(validateQuestionResult(set, answer)).toBe(fits);
  // Even the fitting answers must fail once they name another set.
  expect(validateQuestionResult(set, { ...answer, questionSetId: "question_x" })).toBe(false);
});
