// Retries for single model calls. An agent's turns have their own rules, in `agent/loop/retry`.
import { sleepForAgentTurnRetry } from "@/agent/loop/retry/policy";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { matchesAny, NON_RETRYABLE_PATTERNS, RETRYABLE_PATTERNS } from "./error-patterns";

export interface CallRetryPolicy {
  readonly enabled: boolean;
  readonly maxRetries: number;
  /** Doubled for each further retry, up to `maxAgentDelayMs`. */
  readonly baseDelayMs: number;
  readonly maxAgentDelayMs?: number;
}

/** Each is awaited. */
export interface RetryHooks {
  onRetryScheduled?(attempt: number, maxRetries: number, delayMs: number, error: string): unknown;
  onRetryAttemptStart?(): unknown;
  /** Only after a retry was scheduled. */
  onRetryFinished?(success: boolean, attempt: number, error?: string): unknown;
}

export const DEFAULT_MAX_AGENT_RETRY_DELAY_MS = 60_000;

/** Returns the last reply. What the call throws is not retried. */
export async function retryAssistantCall(
  call: () => Promise<AssistantMessage>,
  policy?: CallRetryPolicy,
  signal?: AbortSignal,
  hooks: RetryHooks = {},
): Promise<AssistantMessage> {
  let attempt = 0;
  let reply = await call();
  while (policy?.enabled && attempt < policy.maxRetries && isRetryableAssistantError(reply)) {
    attempt += 1;
    const { errorMessage = "Unknown error", ...withoutError } = reply;
    const delayMs = retryDelayMs(policy, attempt);
    await hooks.onRetryScheduled?.(attempt, policy.maxRetries, delayMs, errorMessage);
    try {
      await sleepForAgentTurnRetry(delayMs, signal);
    } catch (failure) {
      await hooks.onRetryFinished?.(false, attempt, errorMessage);
      if (!signal?.aborted) throw failure;
      return { ...withoutError, stopReason: "aborted" };
    }
    await hooks.onRetryAttemptStart?.();
    reply = await call();
  }
  if (attempt === 0) return reply;
  if (reply.stopReason === "error") {
    await hooks.onRetryFinished?.(false, attempt, reply.errorMessage);
  } else {
    await hooks.onRetryFinished?.(reply.stopReason !== "aborted", attempt);
  }
  return reply;
}

export function retryDelayMs(
  { baseDelayMs, maxAgentDelayMs = DEFAULT_MAX_AGENT_RETRY_DELAY_MS }: CallRetryPolicy,
  attempt: number,
): number {
  const delayMs = baseDelayMs * 2 ** (Math.max(1, attempt) - 1);
  return Math.min(delayMs, Number.MAX_SAFE_INTEGER, maxAgentDelayMs);
}

export function isRetryableAssistantError({ stopReason, errorMessage }: AssistantMessage): boolean {
  if (stopReason !== "error" || !errorMessage) return false;
  return (
    !matchesAny(NON_RETRYABLE_PATTERNS, errorMessage) &&
    matchesAny(RETRYABLE_PATTERNS, errorMessage)
  );
}
