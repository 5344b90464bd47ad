import { onAbort } from "@/agent/transport/http/abort";
import { validateQuestionResult } from "@/domain/agent/questions/fitting-answers";
import {
  type AgentQuestion,
  type AgentQuestionAnswer,
  agentQuestionAnswerSchema,
  agentQuestionSchema,
} from "@/domain/agent/questions/questions";
import { parse } from "@/domain/core/schema";

interface Waiter {
  readonly question: AgentQuestion;
  finish(answer: AgentQuestionAnswer | null): void;
}

/** Where tool calls wait for the author's answer, without a time limit. It stores nothing. */
export class AgentQuestionBrokerV1 {
  private readonly waiters = new Map<string, Waiter>();

  /** The waiter is registered before this returns. Null means that the question was cancelled. */
  wait(asked: AgentQuestion, signal?: AbortSignal): Promise<AgentQuestionAnswer | null> {
    const question = parse(agentQuestionSchema, asked);
    if (signal?.aborted) return Promise.resolve(null);
    if (this.waiters.has(question.id)) {
      throw new Error("The question is already waiting for an answer.");
    }
    return new Promise((resolve) => {
      const stopListening = onAbort(signal, () => this.cancel(question.runId, question.id));
      this.waiters.set(question.id, {
        question,
        finish: (answer) => {
          this.waiters.delete(question.id);
          stopListening();
          resolve(answer);
        },
      });
    });
  }

  /** An answer that doesn't fit its question leaves the waiter waiting. */
  answer(runId: string, given: AgentQuestionAnswer): boolean {
    const answer = parse(agentQuestionAnswerSchema, given);
    const waiter = this.waiters.get(answer.questionSetId);
    if (waiter?.question.runId !== runId || !validateQuestionResult(waiter.question, answer)) {
      return false;
    }
    waiter.finish(answer);
    return true;
  }

  cancel(runId: string, questionId: string): boolean {
    const waiter = this.waiters.get(questionId);
    if (waiter?.question.runId !== runId) return false;
    waiter.finish(null);
    return true;
  }

  cancelAll(runId: string): void {
    for (const questionId of [...this.waiters.keys()]) this.cancel(runId, questionId);
  }
}
