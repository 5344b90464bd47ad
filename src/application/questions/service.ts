import type { WritingAgentServiceV1 } from "@/agent/writing/service";
import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import type { AgentStatePort, QuestionCancelReason } from "@/domain/agent/state-port";
import { QuillmereError } from "@/domain/core/app-error";

/** Stores what the author did with a question, and then tells the run that asked it. */
export class AgentQuestionService {
  constructor(
    private readonly agentState: Pick<AgentStatePort, "answerQuestion" | "cancelQuestion">,
    private readonly agent: Pick<WritingAgentServiceV1, "answerQuestion" | "cancelQuestion">,
  ) {}

  async answerAgentQuestion(answer: AgentQuestionAnswer): Promise<AgentQuestion> {
    const question = await this.agentState.answerQuestion(answer);
    if (this.agent.answerQuestion(question.runId, answer)) return question;
    await this.agentState.cancelQuestion(question.id, "unrecoverable").catch((cause) => {
      throw new QuillmereError("storage", "问题状态恢复失败，请刷新工作区。", { cause });
    });
    throw new QuillmereError("busy", "该问题对应的运行已结束。");
  }

  async cancelAgentQuestion(id: string, reason: QuestionCancelReason): Promise<AgentQuestion> {
    const question = await this.agentState.cancelQuestion(id, reason);
    this.agent.cancelQuestion(question.runId, question.id, reason);
    return question;
  }
}
