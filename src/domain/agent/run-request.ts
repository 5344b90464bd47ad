import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { AgentMessageTarget, ChatMessage } from "@/domain/conversation/chat-message";
import type { ContextCompactionSettings } from "@/domain/conversation/compaction/context-compaction";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ProposalSettlementReport } from "@/domain/proposals/settlements";

/** One prompt of the author, with all that the store knows of its conversation and work. */
export interface WritingAgentRunRequest {
  readonly runId: string;
  readonly sessionId: string;
  readonly agentTeamMode: "normal" | "team";
  readonly webSearchEnabled: boolean;
  readonly model: CustomModelConfig;
  /** The earlier messages chosen for this run. */
  readonly history: readonly ChatMessage[];
  readonly contextCompaction?: ContextCompactionRun;
  /** Trimmed; empty when only attachments are sent. */
  readonly prompt: string;
  readonly attachments: readonly PromptAttachment[];
  readonly document: DocumentSnapshot;
  /** What the model does not offer is replaced by its defaults. */
  readonly runSettings?: Partial<AgentRunSettings>;
  readonly proposalSettlements?: ProposalSettlementReport;
  /** The open work and document; absent in a run outside any work. */
  readonly workspace?: AgentMessageTarget;
  /** The work's AGENTS.md, when the caller holds it already. */
  readonly workspaceContext?: string;
}

export type AgentApprovalMode = "request-approval" | "auto";

export interface AgentRunSettings {
  readonly approvalMode: AgentApprovalMode;
  /** "off", or one of the model's thinking levels. */
  readonly thinkingLevel: string;
  readonly temperature: number;
}

/** The open document's text, shortened when it is long. */
export interface DocumentSnapshot {
  readonly content: string;
  readonly originalLength: number;
  readonly truncated: boolean;
}

/** What a run needs to summarise its conversation before the first request. */
export interface ContextCompactionRun {
  readonly settings: ContextCompactionSettings;
  /** All messages of the conversation before the new prompt. */
  readonly sourceMessages: readonly ChatMessage[];
  readonly summaryModel?: CustomModelConfig;
  /** The model chosen for summaries is gone, and the run's own stands in. */
  readonly summaryModelFallback?: true;
}
