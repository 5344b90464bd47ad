// The only place where a failed turn is tried again: the transport never does.
import type { Agent, AgentListener } from "@/agent/loop/agent";
import type { Awaitable } from "@/agent/loop/config";
import { type AgentEvent, endedReply } from "@/agent/loop/events";
import type { AgentMessage } from "@/agent/loop/messages";
import { onAbort } from "@/agent/transport/http/abort";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { textStart } from "@/domain/core/text/cut-text";
import {
  defaultFailureClassifier,
  type FailureClassifier,
  isUpstreamTimeout,
} from "./classification";
import {
  jitterAgentTurnRetryDelay,
  type RetryPolicy,
  resolveRetryPolicy,
  retryAbortError,
} from "./policy";

export interface TurnState {
  readonly turnId: string;
  /** From 1. */
  readonly attempt: number;
  readonly maxAttempts: number;
}

export interface RetrySchedule {
  readonly turnId: string;
  readonly failedAttempt: number;
  readonly nextAttempt: number;
  readonly maxAttempts: number;
  readonly delayMs: number;
  readonly retryAt: string;
  readonly reason: string;
}

export interface TurnRetryOptions {
  readonly agent: Agent;
  readonly initialPrompt: AgentMessage;
  readonly runId: string;
  /** Aborts the agent, and cuts a wait short. */
  readonly signal?: AbortSignal | undefined;
  readonly retryPolicy?: RetryPolicy | undefined;
  readonly classifyFailure?: FailureClassifier | undefined;
  readonly onTurnStarted?: (turn: TurnState) => Awaitable<void>;
  /** Every event but the ends (of message, turn and run) of an attempt that will be repeated. */
  readonly onEvent?: AgentListener;
  /** Failed attempts included. */
  readonly onAssistantMessageEnded?: (
    message: AssistantMessage,
    turn: TurnState,
    signal: AbortSignal,
  ) => Awaitable<void>;
  /** The cue to drop what was shown of the failed attempt. */
  readonly onRetryRollback?: (turn: TurnState, failed: AssistantMessage) => Awaitable<void>;
  readonly onRetryScheduled?: (
    schedule: RetrySchedule,
    failed: AssistantMessage,
  ) => Awaitable<void>;
}

const MAX_REASON_LENGTH = 4000;
/** A provider may name the end of the day. No author waits for that without a word. */
const MAX_RETRY_AFTER_MS = 60_000;

/** Prompts the agent, and repeats each turn that fails for a passing reason. */
export async function runAgentWithTurnRetries(options: TurnRetryOptions): Promise<void> {
  const { agent, initialPrompt, signal } = options;
  // An idle agent ignores `abort`, so nothing may be awaited between this check and its prompt.
  if (signal?.aborted) return;
  const stopListening = onAbort(signal, () => agent.abort());
  const policy = resolveRetryPolicy(options.retryPolicy);
  const attempts = new TurnAttempts(options, policy);
  const unsubscribe = agent.subscribe((event, runSignal) => attempts.observe(event, runSignal));
  try {
    await agent.prompt(initialPrompt);
    for (let retry = attempts.takeRetry(); retry; retry = attempts.takeRetry()) {
      await policy.sleep(retry.delayMs, signal);
      if (signal?.aborted) throw retryAbortError();
      await agent.continue();
    }
  } finally {
    stopListening();
    unsubscribe();
  }
}

function removeFailedAssistantFromTranscript(
  { state }: Pick<Agent, "state">,
  message: AssistantMessage,
): boolean {
  const position = state.messages.lastIndexOf(message);
  if (position < 0) return false;
  state.messages = state.messages.filter((_, at) => at !== position);
  return true;
}

/** Counts the turns and their attempts from the agent's events, and decides on each retry. */
class TurnAttempts {
  private turnCount = 0;
  private turn: TurnState | undefined;
  private pendingRetry: RetrySchedule | undefined;
  private repeatsTurn = false;

  constructor(
    private readonly options: TurnRetryOptions,
    private readonly policy: Required<RetryPolicy>,
  ) {}

  async observe(event: AgentEvent, signal: AbortSignal): Promise<void> {
    const { onTurnStarted, onAssistantMessageEnded, onEvent } = this.options;
    if (event.type === "turn_start") {
      this.turn = this.nextAttempt();
      await onTurnStarted?.(this.turn);
    }
    const reply = endedReply(event);
    if (reply && this.turn) {
      await onAssistantMessageEnded?.(reply, this.turn, signal);
      if (await this.scheduleRetry(reply, this.turn)) return;
    }
    if (this.pendingRetry && (event.type === "turn_end" || event.type === "agent_end")) return;
    await onEvent?.(event, signal);
  }

  takeRetry(): RetrySchedule | undefined {
    const retry = this.pendingRetry;
    this.pendingRetry = undefined;
    this.repeatsTurn = retry !== undefined;
    return retry;
  }

  private nextAttempt(): TurnState {
    const { turn, repeatsTurn } = this;
    this.repeatsTurn = false;
    if (turn && repeatsTurn) return { ...turn, attempt: turn.attempt + 1 };
    this.turnCount += 1;
    const turnId = `${this.options.runId}:turn:${this.turnCount}`;
    return { turnId, attempt: 1, maxAttempts: this.policy.delaysMs.length + 1 };
  }

  private async scheduleRetry(failed: AssistantMessage, turn: TurnState): Promise<boolean> {
    const { agent, classifyFailure = defaultFailureClassifier } = this.options;
    const reason = turn.attempt < turn.maxAttempts ? classifyFailure(failed) : undefined;
    if (!reason || !removeFailedAssistantFromTranscript(agent, failed)) return false;

    // After the site's own time-out, the next attempt is the turn's last.
    const limited = isUpstreamTimeout(failed) ? { ...turn, maxAttempts: turn.attempt + 1 } : turn;
    const schedule = this.scheduleAfter(limited, reason, failed.retryAfterMs);
    this.turn = limited;
    this.pendingRetry = schedule;
    await this.options.onRetryRollback?.(limited, failed);
    await this.options.onRetryScheduled?.(schedule, failed);
    return true;
  }

  private scheduleAfter(
    { turnId, attempt, maxAttempts }: TurnState,
    reason: string,
    retryAfterMs = 0,
  ): RetrySchedule {
    const { delaysMs, random, now } = this.policy;
    const ownDelayMs = jitterAgentTurnRetryDelay(delaysMs[attempt - 1] ?? 0, random);
    const delayMs = Math.max(ownDelayMs, Math.min(retryAfterMs, MAX_RETRY_AFTER_MS));
    return {
      turnId,
      failedAttempt: attempt,
      nextAttempt: attempt + 1,
      maxAttempts,
      delayMs,
      retryAt: new Date(now() + delayMs).toISOString(),
      reason: textStart(reason, MAX_REASON_LENGTH),
    };
  }
}
