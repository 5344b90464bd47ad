import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import type { AgentProposal } from "@/domain/proposals/proposal";

/** What the tools of one run call to read the work and to propose a change. */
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
  /** The model's next reply begins: it has seen what it asked for in the one before. */
  startReply(): void;
  /** The proposal that a tool call staged, once. */
  consumeProposal(toolCallId: string): AgentProposal | null;
  /** What this agent was told is being saved, and could not be: each once. */
  failedSaves(): Promise<readonly AgentProposal[]>;
}
