import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";

type Execute = WritingAgentToolExecutor["execute"];

/** The same executor, but its tool calls and those of its forks go through `intercept`. */
export function interceptedExecutor(
  executor: WritingAgentToolExecutor,
  intercept: (next: Execute) => Execute,
): WritingAgentToolExecutor {
  return {
    execute: intercept((toolCallId, params, signal) =>
      executor.execute(toolCallId, params, signal),
    ),
    fork: () => interceptedExecutor(executor.fork(), intercept),
    consumeProposal: (toolCallId) => executor.consumeProposal(toolCallId),
    stageQuestion: (question, signal) => executor.stageQuestion(question, signal),
    waitForAnswer: (question, signal) => executor.waitForAnswer(question, signal),
    answerQuestion: (runId, answer) => executor.answerQuestion(runId, answer),
    cancelQuestion: (runId, id, reason) => executor.cancelQuestion(runId, id, reason),
    cancelQuestions: (runId, reason) => executor.cancelQuestions(runId, reason),
  };
}
