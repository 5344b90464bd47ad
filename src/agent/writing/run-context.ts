import type { LibraryDelegation } from "@/agent/library/delegation-port";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { AgentRunSettings, ContextCompactionRun } from "@/domain/agent/run-request";
import type { WritingAgentRuntimeContext } from "@/domain/agent/runtime-context";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ResolvedAgentTeam } from "@/domain/teams/resolved-team";
import type { WritingAgentToolExecutor } from "./gateway/tool-executor";

/** One run, ready for the session: prompts rendered, settings resolved, tools chosen. */
export interface WritingAgentRunContext {
  readonly schemaVersion: 1;
  readonly runId: string;
  readonly sessionId: string;
  /** Null, like the three members after it, in a run outside any work. */
  readonly projectId: string | null;
  readonly workspaceType: WorkspaceType | null;
  readonly activeTarget: WritingAgentTarget | null;
  readonly runtimeContext: WritingAgentRuntimeContext | null;
  readonly model: CustomModelConfig;
  readonly runSettings: AgentRunSettings;
  readonly webSearchEnabled?: true;
  readonly history: readonly ChatMessage[];
  readonly contextCompaction?: ContextCompactionRun;
  readonly attachments: readonly PromptAttachment[];
  /** What the author typed; `userMessage` has the work's texts around it. */
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly userMessage: string;
  readonly toolNames: readonly WritingAgentToolName[];
  readonly toolExecutor: WritingAgentToolExecutor | null;
  readonly diagnostics: readonly string[];
  readonly team?: ResolvedAgentTeam;
  readonly libraryManagement?: LibraryDelegation;
}

/** Runs the model on a run context. */
export interface WritingAgentSessionPort {
  /**
   * Lazy. Either it fails before its first event, or it goes from one "run-start" to one "run-end".
   * A consumer that stops reading ends the run, and so does the signal.
   */
  run(context: WritingAgentRunContext, signal: AbortSignal): AsyncIterable<WritingAgentEvent>;
}
