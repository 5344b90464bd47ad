import { onAbort } from "@/agent/transport/http/abort";
import { assertRunning, whileRunning } from "@/agent/writing/gateway/assert-running";
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import type { AgentQuestionState, QuestionCancelReason } from "@/domain/agent/state-port";
import { QuillmereError } from "@/domain/core/app-error";

/** Shows a question, and waits for its answer. Null when it was cancelled. */
export type AskAuthor = (
  question: AgentQuestion,
  signal: AbortSignal,
) => Promise<AgentQuestionAnswer | null>;

/** Where agents ask and the author answers. Each step is stored before the other side hears of it. */
export class AgentQuestionBrokerV1 {
  /** What takes the answer to each open question, by the question's id. */
  private readonly waiting = new Map<string, (answer: AgentQuestionAnswer | null) => void>();

  constructor(private readonly stored: AgentQuestionState) {}

  /** Waits without a time limit. Null when the question was cancelled, or the run stopped. */
  async ask(
    asked: AgentQuestion,
    signal: AbortSignal,
    show: (question: AgentQuestion) => void,
  ): Promise<AgentQuestionAnswer | null> {
    assertRunning(signal);
    const question = await whileRunning(signal, this.stored.stageQuestion(asked));
    const answer = new Promise<AgentQuestionAnswer | null>((resolve) => {
      this.waiting.set(question.id, resolve);
    });
    const stopListening = onAbort(signal, () => this.settle(question.id, null));
    show(question);
    return answer.finally(stopListening);
  }

  /** Fails when the run that asked has ended. */
  async answer(answer: AgentQuestionAnswer): Promise<AgentQuestion> {
    const question = await this.stored.answerQuestion(answer);
    if (this.settle(question.id, answer)) return question;
    await this.stored.cancelQuestion(question.id, "unrecoverable").catch((cause) => {
      throw new QuillmereError("storage", "问题状态恢复失败，请刷新工作区。", { cause });
    });
    throw new QuillmereError("busy", "该问题对应的运行已结束。");
  }

  async cancel(id: string, reason: QuestionCancelReason): Promise<AgentQuestion> {
    const question = await this.stored.cancelQuestion(id, reason);
    this.settle(id, null);
    return question;
  }

  /** Whether the question was still open. */
  private settle(id: string, answer: AgentQuestionAnswer | null): boolean {
    const take = this.waiting.get(id);
    this.waiting.delete(id);
    take?.(answer);
    return take !== undefined;
  }
}
