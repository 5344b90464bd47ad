import type { AgentMessage } from "@/agent/loop/messages";
import type { RetryPolicy } from "@/agent/loop/retry/policy";
import type { AgentTool } from "@/agent/loop/tool";
import type { AttachmentImageReader } from "@/agent/toolkit/attachment-messages";
import type { StagedLibraryProposal } from "@/agent/toolkit/event-mapper";
import type { TransportDiagnosticSink } from "@/agent/transport/runtime/transport-diagnostics";
import type { WebSearchSession } from "@/agent/web-search/session";
import type { AgentQuestionBrokerV1, AskAuthor } from "@/agent/writing/questions/broker";
import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { BookToolState } from "@/agent/writing/tools/book/state";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import type { ModelUsageRecorder } from "@/domain/models/usage-records";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { Platform } from "@/platform/platform";

export interface ApiKeySource {
  getApiKey(configId: string): Promise<string | null>;
}

export interface SessionOptions {
  readonly platform: Pick<Platform, "fetch" | "random" | "clock">;
  readonly usage: ModelUsageRecorder;
  readonly attachments: AttachmentImageReader;
  readonly webSearch: WebSearchPort;
  readonly questions: Pick<AgentQuestionBrokerV1, "ask">;
  /** It gives no tool for a run that has nobody to delegate to. */
  readonly createSpawnSubagentTool: (
    spec: WritingAgentRunContext,
    secrets: ApiKeySource,
    parent: ParentRun,
  ) => AgentTool | undefined;
  /** By default the console. */
  readonly onTransportDiagnostic?: TransportDiagnosticSink;
  /** Replaces both the wait for a reply's first content and that for its next. */
  readonly idleTimeoutMs?: number;
  readonly retryPolicy?: RetryPolicy;
}

export interface SessionServices extends SessionOptions {
  readonly secrets: ApiKeySource;
  readonly onTransportDiagnostic: TransportDiagnosticSink;
}

export interface WebSearchPort {
  openRunWebSearch(
    run: Pick<WritingAgentRunContext, "team" | "webSearchEnabled"> & {
      readonly authorTexts: readonly string[];
      /** Ends all searches. */
      readonly signal: AbortSignal;
    },
  ): Promise<RunWebSearchHandle>;
}

/** The web search of one run, which its subagents share. */
export interface RunWebSearchHandle {
  /** For the members whose own mode lets them search. */
  readonly session?: WebSearchSession | undefined;
  /** The same session, if the main agent may search. */
  readonly mainSession?: WebSearchSession | undefined;
}

/** How the tools of a run report to it. */
export interface RunReports {
  readonly proposal: (proposal: AgentProposal) => void;
  readonly ask: AskAuthor;
  readonly libraryProposal: (proposal: StagedLibraryProposal) => void;
  readonly process: (event: AgentProcessEvent, idPrefix: string, label: string) => void;
  readonly transportDiagnostic: TransportDiagnosticSink;
}

/** What subagents share with the run that they work for. */
export interface ParentRun extends RunReports {
  readonly bookState: BookToolState;
  readonly platform: SessionOptions["platform"];
  readonly usage: ModelUsageRecorder;
  /** Open also when only a member may search. */
  readonly webSearchSession: WebSearchSession | undefined;
  readonly getParentMessages: () => readonly AgentMessage[];
}
