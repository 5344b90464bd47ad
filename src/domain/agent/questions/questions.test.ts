/*
 * Exercises the schemas for question sets and answers, first with values that must come back
 * unchanged and then with values that must be refused. The refusal cases spread a few changed
 * fields over a valid base and name the start of the expected message. Where only a path such as
 * `questions:` is given, the rest of the wording is left open.
 */
import { describe, expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { agentQuestionAnswerSchema, agentQuestionSchema } from "./questions";

const NOW = "2026-12-17T16:00:31.123Z";
/**
 * Ids run from `option_0` up to one below the count, so `options(2)` joined with `options(1)`
 * repeats `option_0`.
 */
const options = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ id: `option_${i}`, label: `${i}`, description: "" }));
const item = { id: "question_1", prompt: "谁先开口？", options: options(2) };
/**
 * Uses the same id scheme as `options`, so that candidates and options line up by index.
 */
const candidate = (index: number) => ({
  optionId: `option_${index}`,
  index,
  childId: `child-${index}`,
  text: "雪夜",
});
const set = {
  schemaVersion: 1,
  id: "question_set",
  runId: "run",
  projectId: "book_1",
  workspaceType: "short",
  questions: [item],
  status: "pending",
  createdAt: NOW,
  answeredAt: null,
};
const draw = {
  parentToolCallId: "t",
  memberId: "m",
  name: "润色",
  task: "润色第一节",
  count: 3,
  candidates: [candidate(0), candidate(1)],
};
/**
 * Two candidates need three options; the spare `option_2` is the one that rejects them.
 */
const drawSet = { ...set, questions: [{ ...item, options: options(3) }], draw };

describe("a question set", () => {
  // Five is the highest number of options outside a draw, and none at all means a free answer.
  test.each([
    ["a free question", { questions: [{ ...item, options: [] }] }],
    ["five options", { questions: [{ ...item, options: options(5) }] }],
    ["an answered set", { status: "answered", answeredAt: NOW }],
    ["a draw with one option more than candidates", drawSet],
  ])("takes %s", (_, fields) => {
    expect(parse(agentQuestionSchema, { ...set, ...fields })).toEqual({ ...set, ...fields });
  });

  const candidates = [candidate(0), candidate(1)];
  // The rules about answer time are tried in both directions: a time on a cancelled set, and an
  // answered set without one. Six options fail at `questions:` and not at `questions.0.options:`,
  // because that limit is checked for the whole set. The draw with a count of 2 and three
  // candidates also breaks the position rule, as index 2 is not below 2, so the message has to
  // begin with the count issue.
  test.each([
    ["questions:", { questions: [] }],
    [
      "questions:",
      { questions: ["a", "b", "c", "d"].map((id) => ({ ...item, id: `question_${id}` })) },
    ],
    ["questions.0.options:", { questions: [{ ...item, options: options(1) }] }],
    [
      "questions.0.options: Duplicate option id.",
      { questions: [{ ...item, options: [...options(2), ...options(1)] }] },
    ],
    ["questions: Too many options.", { questions: [{ ...item, options: options(6) }] }],
    ["projectId: Project/type mismatch.", { workspaceType: "script" }],
    ["questions: Question ids must be unique.", { id: "question_1" }],
    ["answeredAt: Answer timestamp mismatch.", { status: "cancelled", answeredAt: NOW }],
    ["answeredAt: Answer timestamp mismatch.", { status: "answered" }],
    [
      "questions: A draw question has one single-choice item.",
      { draw, questions: [{ ...item, options: options(3), multiSelect: true }] },
    ],
    [
      "questions.0.options: Options must be the candidates plus one reject option.",
      { draw, questions: [{ ...item, options: options(4) }] },
    ],
    [
      "draw.candidates: A draw cannot have more candidates than draws.",
      { ...drawSet, draw: { ...draw, count: 2, candidates: [...candidates, candidate(2)] } },
    ],
    [
      "draw.candidates: Draw candidates must be distinct positions of this draw.",
      { ...drawSet, draw: { ...draw, candidates: [candidate(0), { ...candidate(1), index: 0 }] } },
    ],
    [
      "draw.candidates: Draw candidates must be distinct positions of this draw.",
      { ...drawSet, draw: { ...draw, candidates: [candidate(0), { ...candidate(1), index: 3 }] } },
    ],
  ])("refuses: %s", (issue, fields) => {
    // The pattern is anchored at the start, so the named issue has to come first in the message.
    expect(() => parse(agentQuestionSchema, { ...set, ...fields })).toThrow(
      new RegExp(`^${issue}`),
    );
  });
});

describe("an answer", () => {
  const selection = { questionId: "question_1", optionId: null, text: null };
  const answer = (...selections: object[]) => ({
    questionSetId: "question_set",
    selections,
    answeredAt: NOW,
  });

  test("may pick several options and say a word on them", () => {
    // With a list of options the text is a remark, so having both is valid here, unlike with a
    // single `optionId`.
    const picks = answer({ ...selection, text: "都要", optionIds: ["option_1", "option_2"] });
    expect(parse(agentQuestionAnswerSchema, picks)).toEqual(picks);
  });

  // Both rules report on the selection as a whole, hence a path without a field name.
  const ONE = "selections.0: Choose exactly one option or provide one free-text answer.";
  const SEVERAL = "selections.0: Multi-select answers must contain unique options.";
  // The first two cases are the two ways to miss a single answer: neither option nor text, and
  // both at once.
  test.each([
    [ONE, [selection]],
    [ONE, [{ ...selection, optionId: "option_1", text: "好" }]],
    [SEVERAL, [{ ...selection, optionIds: ["option_1", "option_1"] }]],
    [SEVERAL, [{ ...selection, optionId: "option_1", optionIds: ["option_2"] }]],
    ["selections.0.text:", [{ ...selection, text: "  " }]],
    [
      "selections: Duplicate question answer.",
      [
        { ...selection, text: "好" },
        { ...selection, text: "不好" },
      ],
    ],
  ])("is refused: %s", (issue, selections) => {
    expect(() => parse(agentQuestionAnswerSchema, answer(...selections))).toThrow(
      new RegExp(`^${issue}`),
    );
  });
});
