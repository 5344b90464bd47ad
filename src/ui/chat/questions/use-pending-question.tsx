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
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { type AgentQuestionSubmission, EMPTY_QUESTION_FORM } from "./answers";
import { AgentQuestionCard } from "./card";

/**
 * The question that the agent waits on, and its card. The card is gone while an answer is being
 * stored; what was entered is kept here, so that it comes back with the card if storing fails.
 */
export function usePendingQuestion() {
  const { showError } = useAppToast();
  const question = useAppStore(pendingQuestion);
  const inFlight = useAppStore((app) => question !== null && isQuestionBusy(app, question.id));
  const [entered, setEntered] = useState({ questionSetId: "", form: EMPTY_QUESTION_FORM });

  const answer = async (submission: AgentQuestionSubmission) => {
    const outcome = await currentState().submitAgentQuestionAnswer(submission);
    if (outcome.status !== "done") showError(failureMessage(outcome, "回答未能提交。"));
  };
  const cancel = async (id: string, reason: "user-cancelled" | "stopped") => {
    const outcome = await currentState().cancelAgentQuestionRequest(id, reason);
    if (outcome.status !== "done") showError(failureMessage(outcome, "问题未能取消。"));
  };
  const stop = (id: string) => {
    if (isRunActive(currentState())) currentState().stopRun();
    else void cancel(id, "stopped");
  };

  const questionPanel = question && !inFlight && (
    <AgentQuestionCard
      key={question.id}
      model={question}
      form={entered.questionSetId === question.id ? entered.form : EMPTY_QUESTION_FORM}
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
