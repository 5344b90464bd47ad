import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { ApiKeySource, ParentRun } from "@/agent/writing/session/services";
import type { ConcurrencyLimiter } from "./limiter";
import type { SubagentWriteLock } from "./write-lock";

export interface SpawnToolOptions extends ParentRun {
  /** The deadline of one child run; by default an hour. */
  readonly timeoutMs?: number | undefined;
}

/** What all child runs of one `spawn_subagent` call share. */
export interface SubagentCallContext {
  /** The parent run's. */
  readonly spec: WritingAgentRunContext;
  readonly secrets: ApiKeySource;
  readonly options: SpawnToolOptions;
  readonly parentToolCallId: string;
  /** Aborts when the parent run stops. */
  readonly signal: AbortSignal;
  /** Whether the call has more than one task. */
  readonly batch: boolean;
  readonly parallel: boolean;
  readonly timeoutMs: number;
  readonly limiter: ConcurrencyLimiter;
  readonly writeLock: SubagentWriteLock;
  readonly now: () => string;
  readonly nextChildId: () => string;
}
