/*
 * Builds one draw question from a fixture and checks it from both ends: that the question passes
 * the schema, and that answers to it are read as a pick, a rejection or nothing. The fixture
 * stands for five started results of which positions 0, 2 and 4 finished, so numbering with gaps
 * is covered. Each answer case runs through the reader and the general validator together, which
 * keeps the two in agreement.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { createSubagentDrawQuestion, drawCandidateOptionId, readSubagentDrawAnswer } from "./draws";
import { validateQuestionResult } from "./fitting-answers";
import { type AgentQuestionSelection, agentQuestionSchema } from "./questions";

const NOW = "2026-12-17T16:00:31.123Z";
const draw = {
  parentToolCallId: "t",
  memberId: "m",
  name: "润色",
  task: "润色第一节",
  count: 5,
  candidates: [0, 2, 4].map((index) => ({
    optionId: drawCandidateOptionId("run1", index),
    index,
    childId: `child-${index}`,
    text: "雪夜",
  })),
};
const set = createSubagentDrawQuestion("run1", "run-1", "book_1", "short", draw, NOW);

test("asks for one of the results that finished, under their own numbers", () => {
  // Equality after parsing shows that the builder meets the cross-field draw rules too, such as
  // having exactly one option more than candidates.
  expect(parse(agentQuestionSchema, set)).toEqual(set);
  expect(set.questions[0]?.prompt).toBe("「润色」完成了 3 份候选结果，请选择交给主智能体的一份。");
  // Numbers come from a candidate's position, not its place in the list: index 2 is second here,
  // yet stays `c3` and 候选 3.
  expect(set.questions[0]?.options.map(({ id, label }) => [id, label])).toEqual([
    ["option_run1_c1", "候选 1"],
    ["option_run1_c3", "候选 3"],
    ["option_run1_c5", "候选 5"],
    ["option_run1_reject", "都不采用"],
  ]);
});

test("a token that makes no id is refused", () => {
  // The set id is the first one built from the token, hence `Run_set` in the message.
  expect(() => createSubagentDrawQuestion("Run", "run-1", "book_1", "short", draw)).toThrow(
    'Invalid workspace id token: "Run_set"',
  );
});

const picked = (
  selection: Partial<AgentQuestionSelection>,
  questionSetId = "question_run1_set",
) => ({
  questionSetId,
  selections: [{ questionId: "question_run1_q", optionId: null, text: null, ...selection }],
  answeredAt: NOW,
});

test.each([
  [
    "a candidate",
    picked({ optionId: "option_run1_c3" }),
    { kind: "selected", candidate: draw.candidates[1] },
  ],
  [
    "a candidate picked from a list",
    picked({ optionIds: ["option_run1_c1"], text: "开头好 " }),
    { kind: "selected", candidate: draw.candidates[0], note: "开头好" },
  ],
  [
    "no candidate, with the reason",
    picked({ optionId: "option_run1_reject", text: " 太短 " }),
    { kind: "rejected", note: "太短" },
  ],
  ["two picks", picked({ optionIds: ["option_run1_c1", "option_run1_c3"] }), undefined],
  ["an unknown option", picked({ optionId: "option_run1_c2" }), undefined],
  ["a word alone", picked({ text: "好" }), undefined],
  ["a blank remark", picked({ optionId: "option_run1_c3", text: " " }), undefined],
  ["the answer to another set", picked({ optionId: "option_run1_c3" }, "question_x"), undefined],
])("reads %s", (_, answer, choice) => {
  expect(readSubagentDrawAnswer(set, answer)).toEqual(choice);
  // An answer must validate exactly when it can be read.
  expect(validateQuestionResult(set, answer)).toBe(choice !== undefined);
});
