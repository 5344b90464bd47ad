/*
 * Decides whether an answer belongs to a question set and answers all of it. Draw sets are left to
 * the draw reader, so both share one set of rules; other sets are matched selection by selection.
 */
import { areDistinct } from "@/domain/core/lists/distinct";
import { readSubagentDrawAnswer } from "./draws";
import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionItem,
  AgentQuestionSelection,
} from "./questions";

/** Whether an answer fits its question set: one fitting selection for each question. */
export function validateQuestionResult(set: AgentQuestion, answer: AgentQuestionAnswer): boolean {
  if (answer.questionSetId !== set.id) return false;
  if (set.draw) return readSubagentDrawAnswer(set, answer) !== undefined;

  const { selections } = answer;
  const questionById = new Map(set.questions.map((question) => [question.id, question]));
  // Equal counts, distinct ids and a known question for each selection together mean that no
  // question is left out or answered twice.
  return (
    selections.length === questionById.size &&
    areDistinct(selections.map(({ questionId }) => questionId)) &&
    selections.every((selection) =>
      selectionFits(questionById.get(selection.questionId), selection),
    )
  );
}

function selectionFits(
  question: AgentQuestionItem | undefined,
  { optionId, optionIds, text }: AgentQuestionSelection,
): boolean {
  if (!question) return false;
  const offered = new Set(question.options.map(({ id }) => id));
  const blank = text !== null && text.trim() === "";
  // A list is accepted only for multi-select questions, where the text is an optional remark.
  if (optionIds) {
    return (
      question.multiSelect === true &&
      optionId === null &&
      !blank &&
      optionIds.length > 0 &&
      areDistinct(optionIds) &&
      optionIds.every((id) => offered.has(id))
    );
  }
  // Without a list, an option and a text exclude each other, and a free text is accepted even when
  // options were offered.
  if (optionId !== null) return text === null && offered.has(optionId);
  return text !== null && !blank;
}
