import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionItem,
  AgentQuestionSelection,
} from "@/domain/agent/questions/questions";

/** The row for an answer in the author's own words. Its id is never sent. */
export const OWN_ANSWER = { id: "__custom__", label: "输入自己的回答", description: "" } as const;

/** Tells the agent that the author passed over an item; an answer needs a text for each of them. */
const SKIPPED = "（用户跳过了这个问题）";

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

/** The items without an answer count as skipped, unless there is none at all. */
export function createAgentQuestionCardAnswer(
  { id, questions }: Pick<AgentQuestion, "id" | "questions">,
  form: QuestionFormState,
):
  | { readonly ok: true; readonly submission: AgentQuestionSubmission }
  | { readonly ok: false; readonly missingQuestionIds: readonly string[] } {
  if (questions.every((item) => selectionOf(item, form) === null)) {
    return { ok: false, missingQuestionIds: questions.map((item) => item.id) };
  }
  const selections = questions.map(
    (item) => selectionOf(item, form) ?? { questionId: item.id, optionId: null, text: SKIPPED },
  );
  return { ok: true, submission: { questionSetId: id, selections } };
}

/** The answer in words, with the text of an adopted candidate: no later run knows the question. */
export function describeAnswer(
  { questions, draw }: Pick<AgentQuestion, "questions" | "draw">,
  { selections }: AgentQuestionSubmission,
): string {
  const answers = selections.flatMap(({ questionId, optionId, optionIds = [], text }) => {
    const isChosen = (id: string) => id === optionId || optionIds.includes(id);
    if (draw) {
      const adopted = draw.candidates.find((candidate) => isChosen(candidate.optionId));
      return [...(adopted ? [`采用这份结果：\n${adopted.text}`] : []), text ?? []].flat();
    }
    const item = questions.find(({ id }) => id === questionId);
    if (!item || text === SKIPPED) return [];
    const chosen = item.options.filter(({ id }) => isChosen(id)).map(({ label }) => label);
    return `${item.prompt} ${[...chosen, text ?? []].flat().join("、")}`;
  });
  return answers.join("\n");
}

/** The answers in the author's own words, which a stop must not throw away. */
export function describeTypedAnswers(question: AgentQuestion, form: QuestionFormState): string {
  const { id, questions, draw } = question;
  if (draw) return Object.values(form.texts).join("\n").trim();
  const answers = questions.flatMap((item) => selectionOf(item, form) ?? []);
  const selections = answers.filter(({ text }) => text !== null);
  return describeAnswer(question, { questionSetId: id, selections });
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

/** The form without an answer to this item. */
export function withItemSkipped(form: QuestionFormState, { id }: AgentQuestionItem) {
  return {
    ...form,
    optionIds: { ...form.optionIds, [id]: "" },
    texts: { ...form.texts, [id]: "" },
    multipleOptionIds: { ...form.multipleOptionIds, [id]: [] },
  };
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
