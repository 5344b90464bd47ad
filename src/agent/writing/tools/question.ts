/*
 * Lets the model put one to three questions to the author and waits for the reply. The handler
 * checks the arguments, turns them into an `AgentQuestion` with ids of its own, hands that to
 * `host.ask`, and renders the answer or a cancellation as the tool's result. The model's ids
 * travel along as `publicId`, so that the answer can be given back under them.
 */
import { type Static, Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { kilnStrictToolSampling, strictObject, textParameter } from "@/agent/toolkit/parameters";
import { provisionalId } from "@/agent/toolkit/stable-token";
import { ASK_USER_QUESTION_TOOL_DESCRIPTION } from "@/agent/writing/prompts/tool-texts";
import {
  AGENT_QUESTION_MAX_OPTIONS,
  type AgentQuestion,
  type AgentQuestionAnswer,
  type AgentQuestionItem,
  type AgentQuestionOption,
  agentQuestionSchema,
} from "@/domain/agent/questions/questions";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse } from "@/domain/core/schema";
import type { Clock } from "@/platform/platform";
import {
  executableTool,
  refuse,
  type ToolHandler,
  type ToolRunContext,
  trimmedOrRefuse,
  type WritingToolHost,
} from "./execution";

type QuestionRun = Pick<ToolRunContext, "runId" | "projectId" | "workspaceType">;
type QuestionHost = Pick<WritingToolHost, "ask" | "clock">;

const optionParameter = strictObject({
  id: textParameter(1, 80, "Stable option id echoed in the user's answer."),
  label: textParameter(1, 120),
  description: Type.Optional(textParameter(1, 500)),
});

/**
 * Without `options` a question takes free text only; with them it needs at least two, so a single
 * option is refused by the schema.
 */
const questionParameter = strictObject({
  id: textParameter(1, 80, "Stable question id echoed in the user's answer."),
  question: textParameter(1, 1000),
  header: Type.Optional(textParameter(1, 40)),
  options: Type.Optional(
    Type.Array(optionParameter, { minItems: 2, maxItems: AGENT_QUESTION_MAX_OPTIONS }),
  ),
  multi_select: Type.Optional(Type.Boolean()),
});

export const askUserQuestionParameters = strictObject({
  questions: Type.Array(questionParameter, { minItems: 1, maxItems: 3 }),
});
type QuestionArguments = Static<typeof askUserQuestionParameters>;

/** For a run whose writing tools don't include the question tool. */
export function createKilnQuestionTool(run: QuestionRun, host: QuestionHost): AgentTool {
  return executableTool(
    {
      name: "ask_user_question",
      label: "询问用户",
      description: ASK_USER_QUESTION_TOOL_DESCRIPTION,
      parameters: askUserQuestionParameters,
      ...kilnStrictToolSampling(askUserQuestionParameters),
      executionMode: "sequential",
    },
    questionHandler(run, host),
  );
}

export function questionHandler(
  run: QuestionRun,
  host: QuestionHost,
): ToolHandler<QuestionArguments> {
  return async (args, { id, signal }) => {
    // Comes before `ask`, so a refused question is never shown to the author.
    const question = normalizeWritingQuestion(args, run, id, host.clock);
    return questionResult(question, await host.ask(question, signal));
  };
}

function normalizeWritingQuestion(
  { questions }: QuestionArguments,
  { runId, projectId, workspaceType }: QuestionRun,
  toolCallId: string,
  clock: Clock,
): AgentQuestion {
  // The answers go back under these ids, and the model could not tell two answers with one id
  // apart.
  if (!areDistinct(questions.map(({ id }) => id))) refuse("问题 id 不能重复。");
  return parse(agentQuestionSchema, {
    schemaVersion: 1,
    id: provisionalId("question", runId, `${toolCallId}:set`),
    runId,
    projectId,
    workspaceType,
    questions: questions.map((item, at) => questionItem(item, runId, `${toolCallId}:q:${at}`)),
    status: "pending",
    createdAt: new Date(clock.now()).toISOString(),
    answeredAt: null,
  });
}

function questionItem(item: Static<typeof questionParameter>, runId: string, key: string) {
  const { header, options = [] } = item;
  // Checked within one question only: two questions may both offer an option `yes`, as their keys
  // differ by the question's position.
  if (!areDistinct(options.map(({ id }) => id))) refuse("选项 id 不能重复。");
  // An absent `header` stays absent, while `multiSelect`, `options` and `description` get
  // defaults. The prompt and the labels are trimmed, and one that holds only blanks refuses the
  // whole call.
  return {
    id: provisionalId("question", runId, key),
    publicId: item.id,
    ...(header !== undefined && { header }),
    multiSelect: item.multi_select ?? false,
    prompt: trimmedOrRefuse(item.question, "question"),
    options: options.map(({ id, label, description = "" }, at) => ({
      id: provisionalId("option", runId, `${key}:o:${at}`),
      publicId: id,
      label: trimmedOrRefuse(label, "label"),
      description,
    })),
  };
}

function questionResult(
  question: AgentQuestion,
  answer: AgentQuestionAnswer | null,
): WritingAgentToolResult {
  // A null answer means that the author dismissed the question. That is an ordinary result with
  // its own outcome, not a failed call.
  const outcome = answer ? "answered" : "cancelled";
  return {
    content: answer ? renderQuestionAnswer(question, answer) : "用户取消了本次问题。",
    details: { schemaVersion: 1, kind: "question", questionId: question.id, outcome },
  };
}

/** The author's answer for the model: as JSON under the model's own ids, where it gave any. */
export function renderQuestionAnswer(question: AgentQuestion, answer: AgentQuestionAnswer): string {
  const items = question.questions.map((item) => answeredItem(item, answer));
  // One question with a `publicId` is enough for JSON; the plain lines are for a set in which no
  // question has one.
  if (question.questions.every(({ publicId }) => publicId === undefined)) {
    return items.map(answerLine).join("\n");
  }
  // Empty parts are left out, so a question that was passed over comes back with its `id` alone.
  const answers = items.map(({ item, options, text }) => ({
    id: item.publicId ?? item.id,
    ...(options.length > 0 && { selectedOptionIds: options.map((o) => o.publicId ?? o.id) }),
    ...(text !== "" && { text }),
  }));
  return `用户已回答：\n${JSON.stringify({ answers }, null, 2)}`;
}

interface AnsweredItem {
  readonly item: AgentQuestionItem;
  readonly options: readonly Pick<AgentQuestionOption, "id" | "publicId" | "label">[];
  readonly text: string;
}

function answeredItem(item: AgentQuestionItem, { selections }: AgentQuestionAnswer): AnsweredItem {
  const selection = selections.find(({ questionId }) => questionId === item.id);
  // `optionIds` wins whenever it is present, even if it is empty; the single `optionId` counts
  // only without it.
  const optionIds = selection?.optionIds ?? (selection?.optionId ? [selection.optionId] : []);
  // An id that matches no option is kept, with itself as the label, so that the choice is not
  // lost.
  const options = optionIds.map(
    (id) => item.options.find((option) => option.id === id) ?? { id, label: id },
  );
  return { item, options, text: selection?.text ?? "" };
}

function answerLine({ item, options, text }: AnsweredItem): string {
  // Labels 要 and 不要 with the text 再说 give "要、不要、再说" after the prompt. The filter drops an empty
  // text, which would otherwise leave a trailing "、".
  const parts = [...options.map(({ label }) => label), text].filter(Boolean);
  return `${item.prompt}：${parts.join("、") || "未回答"}`;
}
