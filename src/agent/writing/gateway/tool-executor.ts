import type { AgentQuestion, AgentQuestionAnswer } from "@/domain/agent/questions/questions";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import type { AgentProposal } from "@/domain/proposals/proposal";

/** What the tools of one run call to read the work, to propose a change and to ask the author. */
export interface WritingAgentToolExecutor {
  /**
   * Runs one tool intent. A mistake that the model can correct comes back as a result of kind
   * "none"; everything else that goes wrong is thrown.
   */
  execute(
    toolCallId: string,
    params: unknown,
    signal: AbortSignal,
  ): Promise<WritingAgentToolResult>;
  /** For a subagent: it sees the run's staged changes, but must read for itself before editing. */
  fork(): WritingAgentToolExecutor;
  /** The proposal that a tool call staged, once. */
  consumeProposal(toolCallId: string): AgentProposal | null;
  /** Stores a question. Report it, then call `execute` or `waitForAnswer` without an await between. */
  stageQuestion(question: AgentQuestion, signal: AbortSignal): Promise<AgentQuestion>;
  /** Null when the question was cancelled. */
  waitForAnswer(question: AgentQuestion, signal: AbortSignal): Promise<AgentQuestionAnswer | null>;
  /** Whether a waiting tool call took the answer. */
  answerQuestion(runId: string, answer: AgentQuestionAnswer): boolean;
  cancelQuestion(runId: string, questionId: string, reason: string): boolean;
  cancelQuestions(runId: string, reason: string): void;
}
