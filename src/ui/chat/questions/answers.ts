import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionItem,
  AgentQuestionSelection,
} from "@/domain/agent/questions/questions";

/** The row for an answer in the author's own words. Its id is never sent. */
export const OWN_ANSWER = { id: "__custom__", label: "输入自己的回答", description: "" } as const;

export type AgentQuestionSubmission = Pick<AgentQuestionAnswer, "questionSetId" | "selections">;

/** What the author has entered so far; each record is keyed by the item's id. */
export interface QuestionFormState {
  /** The item that is shown. */
  readonly index: number;
  /** The chosen option of a single choice, or the own answer's row. */
  readonly optionIds: Readonly<Record<string, string>>;
  readonly texts: Readonly<Record<string, string>>;
  /** In the order in which they were chosen. */
  readonly multipleOptionIds: Readonly<Record<string, readonly string[]>>;
}

export const EMPTY_QUESTION_FORM: QuestionFormState = {
  index: 0,
  optionIds: {},
  texts: {},
  multipleOptionIds: {},
};

export function createAgentQuestionCardAnswer(
  { id, questions }: Pick<AgentQuestion, "id" | "questions">,
  form: QuestionFormState,
):
  | { readonly ok: true; readonly submission: AgentQuestionSubmission }
  | { readonly ok: false; readonly missingQuestionIds: readonly string[] } {
  const missing = questions.filter((item) => selectionOf(item, form) === null);
  if (missing.length > 0) return { ok: false, missingQuestionIds: missing.map((item) => item.id) };
  const selections = questions.flatMap((item) => selectionOf(item, form) ?? []);
  return { ok: true, submission: { questionSetId: id, selections } };
}

/** Null while the item is unanswered. */
export function selectionOf(
  item: AgentQuestionItem,
  form: QuestionFormState,
): AgentQuestionSelection | null {
  const questionId = item.id;
  const isOption = (id: string) => item.options.some((option) => option.id === id);
  const text = (wantsOwnAnswer(item, form) && form.texts[questionId]?.trim()) || null;
  const optionIds = form.multipleOptionIds[questionId] ?? [];
  if (item.multiSelect && optionIds.length > 0 && optionIds.every(isOption)) {
    return { questionId, optionId: null, text, optionIds: [...optionIds] };
  }
  if (text !== null) return { questionId, optionId: null, text };
  const optionId = form.optionIds[questionId] ?? "";
  return isOption(optionId) ? { questionId, optionId, text: null } : null;
}

export function wantsOwnAnswer(item: AgentQuestionItem, form: QuestionFormState): boolean {
  return item.options.length === 0 || form.optionIds[item.id] === OWN_ANSWER.id;
}

/** The form after a tap on an option's row. */
export function withOptionTapped(
  form: QuestionFormState,
  item: AgentQuestionItem,
  optionId: string,
): QuestionFormState {
  if (!item.multiSelect || optionId === OWN_ANSWER.id) {
    return { ...form, optionIds: { ...form.optionIds, [item.id]: optionId } };
  }
  const chosen = form.multipleOptionIds[item.id] ?? [];
  const toggled = chosen.includes(optionId)
    ? chosen.filter((id) => id !== optionId)
    : [...chosen, optionId];
  return { ...form, multipleOptionIds: { ...form.multipleOptionIds, [item.id]: toggled } };
}
