import type { AgentMessage } from "@/agent/loop/messages";
import type { WebSearchSession } from "@/agent/web-search/session";
import type { ApiKeySource, SessionOptions } from "@/agent/writing/session/services";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";

export interface LibraryAgentSessionOptions
  extends Pick<
    SessionOptions,
    "platform" | "usage" | "onTransportDiagnostic" | "idleTimeoutMs" | "retryPolicy"
  > {
  /** A manager has neither: it takes its messages and its search session from the parent run. */
  readonly attachments?: SessionOptions["attachments"];
  readonly webSearch?: SessionOptions["webSearch"];
  /** In place of the run's history. */
  readonly initialMessages?: readonly AgentMessage[] | undefined;
  /** A parent run's, in place of one of the run's own. */
  readonly webSearchSession?: WebSearchSession | undefined;
  /** Gets the token counts of each reply. */
  readonly activity?: (usage: SubagentActivity) => void;
}

export interface LibrarySessionServices extends LibraryAgentSessionOptions {
  readonly secrets: ApiKeySource;
}
