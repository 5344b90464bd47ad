import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionItem,
  AgentQuestionOption,
} from "@/domain/agent/questions/questions";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";

interface AnsweredItem {
  readonly item: AgentQuestionItem;
  readonly options: readonly Pick<AgentQuestionOption, "id" | "publicId" | "label">[];
  readonly text: string;
}

export function questionResult(
  question: AgentQuestion,
  answer: AgentQuestionAnswer | null,
): WritingAgentToolResult {
  const outcome = answer ? "answered" : "cancelled";
  return {
    content: answer ? renderQuestionAnswer(question, answer) : "用户取消了本次问题。",
    details: { schemaVersion: 1, kind: "question", questionId: question.id, outcome },
  };
}

/** The author's answer for the model: as JSON under the model's own ids, where it gave any. */
export function renderQuestionAnswer(question: AgentQuestion, answer: AgentQuestionAnswer): string {
  const items = question.questions.map((item) => answeredItem(item, answer));
  if (question.questions.every(({ publicId }) => publicId === undefined)) {
    return items.map(answerLine).join("\n");
  }
  const answers = items.map(({ item, options, text }) => ({
    id: item.publicId ?? item.id,
    ...(options.length > 0 && { selectedOptionIds: options.map((o) => o.publicId ?? o.id) }),
    ...(text !== "" && { text }),
  }));
  return `用户已回答：\n${JSON.stringify({ answers }, null, 2)}`;
}

function answeredItem(item: AgentQuestionItem, { selections }: AgentQuestionAnswer): AnsweredItem {
  const selection = selections.find(({ questionId }) => questionId === item.id);
  const optionIds = selection?.optionIds ?? (selection?.optionId ? [selection.optionId] : []);
  const options = optionIds.map(
    (id) => item.options.find((option) => option.id === id) ?? { id, label: id },
  );
  return { item, options, text: selection?.text ?? "" };
}

function answerLine({ item, options, text }: AnsweredItem): string {
  const parts = [...options.map(({ label }) => label), text].filter(Boolean);
  return `${item.prompt}：${parts.join("、") || "未回答"}`;
}
