import type { AgentQuestion } from "@/domain/agent/questions/questions";
import type { AgentQuestionSubmission } from "@/ui/chat/questions/answers";

export type DrawQuestion = Pick<AgentQuestion, "id" | "questions" | "status" | "draw">;

/** As long as the text of an answer may be. */
export const DRAW_NOTE_MAX_LENGTH = 2000;

/** The one option that belongs to no candidate. */
export function drawAdoptNoneOptionId({ draw, questions }: DrawQuestion): string | null {
  if (!draw) return null;
  const adopting = new Set(draw.candidates.map(({ optionId }) => optionId));
  return questions[0]?.options.find(({ id }) => !adopting.has(id))?.id ?? null;
}

/** The choice goes into `optionIds`, since an answer with `optionId` may carry no text. */
export function drawPickerSubmission(
  { id, questions: [item] }: DrawQuestion,
  optionId: string,
  note: string,
): AgentQuestionSubmission | null {
  if (!item?.options.some((option) => option.id === optionId)) return null;
  const text = note.trim() || null;
  return {
    questionSetId: id,
    selections: [{ questionId: item.id, optionId: null, text, optionIds: [optionId] }],
  };
}
