import { useState } from "react";
import { isQuestionBusy, isRunActive } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import type { AppState } from "@/application/state";
import type { AgentQuestion } from "@/domain/agent/questions/questions";
import {
  pendingAgentQuestionForProject,
  pendingAgentQuestionForRun,
} from "@/domain/agent/questions/state";
import { currentState, useAppStore } from "@/ui/app-store";
import { COMPOSER_MAX_LENGTH } from "@/ui/chat/composer/references/rules";
import { addToWorkDraft } from "@/ui/chat/use-draft";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import {
  type AgentQuestionSubmission,
  describeAnswer,
  describeTypedAnswers,
  EMPTY_QUESTION_FORM,
} from "./answers";
import { AgentQuestionCard } from "./card";

const RUN_GONE = "运行已中断，智能体没有收到回答。";

/**
 * The question that the agent waits on, and its card. The card is gone while an answer is being
 * stored; what was entered is kept here, so that it comes back with the card if storing fails.
 */
export function usePendingQuestion() {
  const { showError, showInfo, showWarning } = useAppToast();
  const question = useAppStore(pendingQuestion);
  const inFlight = useAppStore((app) => question !== null && isQuestionBusy(app, question.id));
  const [entered, setEntered] = useState({ questionSetId: "", form: EMPTY_QUESTION_FORM });
  const form = entered.questionSetId === question?.id ? entered.form : EMPTY_QUESTION_FORM;

  const answer = async (submission: AgentQuestionSubmission) => {
    if (!isRunActive(currentState())) return keepForNextPrompt(submission);
    const outcome = await currentState().submitAgentQuestionAnswer(submission);
    if (outcome.status !== "done") showError(failureMessage(outcome, "回答未能提交。"));
  };
  /** After a crash the question is still there, but not the run that asked it. */
  const keepForNextPrompt = async (submission: AgentQuestionSubmission) => {
    if (!question) return;
    const text = describeAnswer(question, submission);
    if (text.length > COMPOSER_MAX_LENGTH) {
      // The card stays, as it may hold the only copy.
      return showWarning(`${RUN_GONE}内容太长，放不进输入框，请先复制，再点“停止”。`);
    }
    if (!(await cancel(question.id, "stopped"))) return;
    if (text !== "") addToWorkDraft(text);
    showWarning(text === "" ? RUN_GONE : `${RUN_GONE}回答已放进输入框，可以直接发送。`);
  };
  const cancel = async (id: string, reason: "user-cancelled" | "stopped") => {
    const outcome = await currentState().cancelAgentQuestionRequest(id, reason);
    if (outcome.status !== "done") showError(failureMessage(outcome, "问题未能取消。"));
    return outcome.status === "done";
  };
  const stop = async (id: string) => {
    const typed = question ? describeTypedAnswers(question, form) : "";
    if (isRunActive(currentState())) currentState().stopRun();
    else if (!(await cancel(id, "stopped"))) return;
    if (typed === "") return;
    addToWorkDraft(typed);
    showInfo("已停止，你写的回答已放进输入框。");
  };

  const questionPanel = question && !inFlight && (
    <AgentQuestionCard
      key={question.id}
      model={question}
      form={form}
      onChangeForm={(form) => setEntered({ questionSetId: question.id, form })}
      onAnswer={answer}
      onCancel={(id) => cancel(id, "user-cancelled")}
      onStop={stop}
    />
  );
  return { question, questionPanel };
}

function pendingQuestion(app: AppState): AgentQuestion | null {
  const { activeRunId, activeDocument, agentQuestionState } = app;
  const request =
    activeRunId === null
      ? activeDocument &&
        pendingAgentQuestionForProject(agentQuestionState, activeDocument.projectId)
      : pendingAgentQuestionForRun(agentQuestionState, activeRunId);
  return request?.question ?? null;
}
