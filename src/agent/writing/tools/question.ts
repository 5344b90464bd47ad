import { type Static, Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { kilnStrictToolSampling, strictObject, textParameter } from "@/agent/toolkit/parameters";
import { provisionalId } from "@/agent/toolkit/stable-token";
import { ASK_USER_QUESTION_TOOL_DESCRIPTION } from "@/agent/writing/prompts/tool-texts";
import { questionResult } from "@/agent/writing/questions/result";
import {
  AGENT_QUESTION_MAX_OPTIONS,
  type AgentQuestion,
  agentQuestionSchema,
} from "@/domain/agent/questions/questions";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse } from "@/domain/core/schema";
import type { Clock } from "@/platform/platform";
import {
  executableTool,
  type ToolHandler,
  type ToolRunContext,
  type WritingToolHost,
} from "./execution";
import { refuse, trimmedOrRefuse } from "./refusal";

type QuestionRun = Pick<ToolRunContext, "runId" | "projectId" | "workspaceType">;
type QuestionHost = Pick<WritingToolHost, "ask" | "clock">;

const optionParameter = strictObject({
  id: textParameter(1, 80, "Stable option id echoed in the user's answer."),
  label: textParameter(1, 120),
  description: Type.Optional(textParameter(1, 500)),
});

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
  if (!areDistinct(options.map(({ id }) => id))) refuse("选项 id 不能重复。");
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
